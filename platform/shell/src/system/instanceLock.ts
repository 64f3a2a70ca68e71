import { createHash } from "node:crypto";
import { unlink } from "node:fs/promises";
import { createConnection, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

const KNOCK = "second-start";
/** The owner may be ending just now: then its place is free a moment later. */
const ATTEMPTS = 20;
const RETRY_MS = 50;
/** A busy owner answers within a second; one that hangs never does. */
const ANSWER_MS = 3_000;

/** A name that no other user's and no other folder's instance has. */
function lockAddress(folder: string): string {
  const hash = createHash("sha256").update(folder).digest("hex").slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\vantorel-${userInfo().username}-${hash}`;
  // Linux has names outside the file system, which vanish with their owner.
  if (process.platform === "linux") return `\0vantorel-${userInfo().uid}-${hash}`;
  return join(tmpdir(), `vantorel-${hash}.sock`);
}

const HANGING = "It is already running but doesn't answer: end it, then start again.";

export interface InstanceLock {
  release(): void;
}

/**
 * Makes this process the only one for the folder. Null: another one is, and has been told of this start.
 * Fails when the owner neither answers nor ends, with a text for the user.
 */
export async function claimInstance(folder: string, secondStart: () => void): Promise<InstanceLock | null> {
  const address = lockAddress(folder);
  for (let attempt = 1; ; attempt++) {
    const server = await listen(address, secondStart);
    if (server) return { release: () => server.close() };
    if (await knock(address)) return null;
    if (process.platform === "darwin") await unlink(address).catch(() => {}); // its owner was killed
    if (attempt === ATTEMPTS) throw new Error(HANGING);
    await new Promise((done) => setTimeout(done, RETRY_MS));
  }
}

function listen(address: string, secondStart: () => void): Promise<Server | null> {
  return new Promise((done, fail) => {
    const server = createServer((socket) => {
      socket.on("error", () => {});
      socket.once("data", (data) => {
        if (data.toString() === KNOCK) secondStart();
        socket.end("yes");
      });
    });
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? done(null) : fail(error),
    );
    server.listen(address, () => {
      server.unref(); // the lock alone keeps no process alive
      done(server);
    });
  });
}

/** False when the owner has just ended; fails when it hangs. */
function knock(address: string): Promise<boolean> {
  return new Promise((done, fail) => {
    const socket = createConnection(address, () => socket.write(KNOCK));
    socket.setTimeout(ANSWER_MS, () => {
      socket.destroy();
      fail(new Error(HANGING));
    });
    socket.once("data", () => {
      socket.end();
      done(true);
    });
    socket.once("error", () => done(false));
    socket.once("close", () => done(false));
  });
}
