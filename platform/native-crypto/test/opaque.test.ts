/*
 * Runs both ends of the OPAQUE login in memory with the same secret and transcript, and checks
 * that the keys agree and that resized messages are refused.
 */
import { beforeAll, expect, test } from "vitest";
import { ClientLogin, Invitation, opaqueReady } from "../src/opaque.js";

// Returning the promise makes the runner wait until the library can be used.
beforeAll(() => opaqueReady);

/** Runs the exchange with one of its three messages changed on its way. */
function exchange(changed?: number, change = (message: Uint8Array) => message) {
  const deliver = (index: number, message: Uint8Array) => (index === changed ? change(message) : message);
  const client = new ClientLogin("secret", "transcript");
  const invitation = new Invitation("secret", "invitation", "desktop");
  const { login, response } = invitation.beginLogin(deliver(0, client.request), "transcript");
  const { keys, finalization } = client.finish(deliver(1, response));
  return [keys, login.finish(deliver(2, finalization))];
}

test("both ends get the same keys, but not from a message with a byte too many or too few", () => {
  const [own, theirs] = exchange();
  expect(own).toEqual(theirs);
  // Each message has one permitted length: a request of 97 or 95 bytes instead of 96 fails before
  // the library sees it.
  for (const message of [0, 1, 2]) {
    expect(() => exchange(message, (bytes) => new Uint8Array([...bytes, 0]))).toThrow("opaque_failed");
    expect(() => exchange(message, (bytes) => bytes.subarray(1))).toThrow("opaque_failed");
  }
});
