/*
 * Checks that protecting a stream swallows its error events for a full disk, an exceeded quota or
 * a closed pipe, while another error such as EIO still throws.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { protectDiagnosticOutput } from "../../src/start/diagnosticOutput.js";

test("a log that can't be written is ignored, other failures of the stream are not", () => {
  const stream = new EventEmitter();
  protectDiagnosticOutput(stream);
  protectDiagnosticOutput({});
  const fail = (code: string) => stream.emit("error", Object.assign(new Error(code), { code }));
  // `emit` gives true when a listener took the event.
  for (const code of ["ENOSPC", "EDQUOT", "EPIPE"]) expect(fail(code)).toBe(true);
  expect(() => fail("EIO")).toThrow("EIO");
});
