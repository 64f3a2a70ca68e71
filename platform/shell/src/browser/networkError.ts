/*
 * Turns the reason the browser gives for a failed request into the numeric code and text that a
 * window's load failure carries, by one lookup in a fixed table.
 */
import { ABORTED } from "../types.js";

/** The browser's reasons for a failed request, with the codes and texts by which callers tell them apart. */
const ERRORS: Record<string, [code: number, text: string]> = {
  Failed: [-2, "ERR_FAILED"],
  Aborted: [ABORTED, "ERR_ABORTED"],
  TimedOut: [-7, "ERR_TIMED_OUT"],
  AccessDenied: [-10, "ERR_ACCESS_DENIED"],
  BlockedByClient: [-20, "ERR_BLOCKED_BY_CLIENT"],
  BlockedByResponse: [-27, "ERR_BLOCKED_BY_RESPONSE"],
  ConnectionClosed: [-100, "ERR_CONNECTION_CLOSED"],
  ConnectionReset: [-101, "ERR_CONNECTION_RESET"],
  ConnectionRefused: [-102, "ERR_CONNECTION_REFUSED"],
  ConnectionAborted: [-103, "ERR_CONNECTION_ABORTED"],
  ConnectionFailed: [-104, "ERR_CONNECTION_FAILED"],
  NameNotResolved: [-105, "ERR_NAME_NOT_RESOLVED"],
  InternetDisconnected: [-106, "ERR_INTERNET_DISCONNECTED"],
  AddressUnreachable: [-109, "ERR_ADDRESS_UNREACHABLE"],
};

/**
 * Never throws for a reason the table lacks: that one is reported like "Failed", as -2 with
 * "ERR_FAILED", while "TimedOut" gives -7 with "ERR_TIMED_OUT".
 */
export function networkError(reason: string): { code: number; text: string } {
  const [code, text] = ERRORS[reason] ?? [-2, "ERR_FAILED"];
  return { code, text };
}
