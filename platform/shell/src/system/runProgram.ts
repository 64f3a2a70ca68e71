import { spawn } from "node:child_process";

export interface ProgramResult {
  /** Null when the program is not installed, was killed or printed too much. */
  code: number | null;
  output: Buffer;
}

export interface ProgramOptions {
  environment: NodeJS.ProcessEnv;
  input?: string | Uint8Array;
  /** For a program that leaves a child behind: that child would hold the output open and never let it end. */
  ignoreOutput?: boolean;
  /** Ends a program that hangs. */
  timeoutMs?: number;
  /** Ends a program that prints more: all of it is held in memory. */
  maxOutputBytes?: number;
  /** Ends the program when it is aborted. */
  signal?: AbortSignal;
  started?(processId: number): void;
}

/** Runs a program of the desktop to its end. Never fails: a missing program has the code null. */
export function runProgram(program: string, args: string[], options: ProgramOptions): Promise<ProgramResult> {
  const { maxOutputBytes = Infinity } = options;
  return new Promise((done) => {
    const child = spawn(program, args, {
      env: options.environment,
      stdio: ["pipe", options.ignoreOutput ? "ignore" : "pipe", "ignore"],
      windowsHide: true,
      timeout: options.timeoutMs,
      signal: options.signal,
    });
    if (child.pid !== undefined) options.started?.(child.pid);
    const pieces: Buffer[] = [];
    let printedBytes = 0;
    child.stdout?.on("data", (data: Buffer) => {
      printedBytes += data.length;
      if (printedBytes <= maxOutputBytes) pieces.push(data);
      // It may be a shell, whose programs go on until nobody reads what they print.
      else child.stdout?.destroy();
    });
    child.once("error", () => done({ code: null, output: Buffer.alloc(0) }));
    child.once("close", (code) =>
      done({ code: printedBytes > maxOutputBytes ? null : code, output: Buffer.concat(pieces) }),
    );
    child.stdin?.on("error", () => {}); // it may end without reading
    child.stdin?.end(options.input ?? "");
  });
}
