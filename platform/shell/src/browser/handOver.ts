import { readlink } from "node:fs/promises";
import { createConnection } from "node:net";
import { join } from "node:path";
import { BrowserEnded } from "./devTools.js";

/** The browser answers within 50 ms; after this the window is looked for as if it had. */
const ANSWER_MS = 1_000;

/**
 * Hands a command line to the running browser of this profile, as a second start of its program would: through the
 * socket in the profile, but 50 ms sooner. The request ends with the sending, as newer browsers read to its end before
 * they answer. False when the browser knows no such way; fails when it has ended, where a second start would become a
 * browser that nobody controls.
 */
export async function handOver(profile: string, args: readonly string[]): Promise<boolean> {
  // The profile has a link; its own path may be too long for the address of a socket.
  const address = await readlink(join(profile, "SingletonSocket")).catch(() => null);
  if (address === null) return false;
  return new Promise((done, fail) => {
    const socket = createConnection(address, () => socket.end(["START", "/", "", ...args].join("\0")));
    socket.once("data", (answer) => {
      if (answer.toString() === "SHUTDOWN") fail(new BrowserEnded());
      else done(answer.toString() === "ACK");
      socket.destroy();
    });
    socket.setTimeout(ANSWER_MS, () => {
      done(true); // asked twice, it would open two windows
      socket.destroy();
    });
    for (const event of ["error", "close"]) socket.once(event, () => fail(new BrowserEnded()));
  });
}
