import { errorCode } from "@vantorel/files";

const LOST_OUTPUT = new Set<unknown>(["ENOSPC", "EDQUOT", "EPIPE"]); // full disk, exhausted quota, closed pipe

/** Keeps a log that can't be written from ending the application; every other error of the stream stays one. */
export function protectDiagnosticOutput(stream: {
  on?(event: "error", listener: (error: Error) => void): unknown;
}): void {
  stream.on?.("error", (error) => {
    if (!LOST_OUTPUT.has(errorCode(error))) throw error;
  });
}
