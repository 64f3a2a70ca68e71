import { createHash, randomUUID } from "node:crypto";
import { link, mkdir, open, readdir, rm } from "node:fs/promises";
import { createConnection, createServer, type Server } from "node:net";
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { errorCode } from "@vantorel/files";
import { describeStorageFailure } from "./diskSpace.js";

const KNOCK = "second-start";
/** The owner may be ending just now: then its place is free a moment later. */
const ATTEMPTS = 20;
const RETRY_MS = 50;
/** A busy owner answers within a second; one that hangs never does. */
const ANSWER_MS = 3_000;

const HANGING = "It is already running but doesn't answer: end it, then start again.";

export interface InstanceLock {
  release(): void;
}

/**
 * Makes this process the only one for the folder. Null: another one is, and has been told of this start.
 * Fails with a text for the user when the owner neither answers nor ends, or the folder takes no files.
 */
export async function claimInstance(folder: string, secondStart: () => void): Promise<InstanceLock | null> {
  const claim = process.platform === "win32" ? claimPipe : claimSocket;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const outcome = await claim(folder, secondStart).catch((error) => {
      throw errorCode(error) === undefined ? error : describeStorageFailure(folder, error);
    });
    if (outcome === "taken") return null;
    if (outcome) return { release: () => outcome.close() };
    await wait(RETRY_MS);
  }
  throw new Error(HANGING);
}

/** The lock, "taken" when another process has it, or null when that isn't decided yet. */
type Claim = (folder: string, secondStart: () => void) => Promise<Server | "taken" | null>;

/**
 * The owner listens on the socket with the highest number in a folder that only the user can enter. One whose owner has
 * gone is never removed before there is a higher one: of two that both find it dead, only one can make the next.
 */
const claimSocket: Claim = async (userData, secondStart) => {
  const folder = join(userData, "instance");
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const handle = await open(folder, "r");
  try {
    await handle.chmod(0o700);
    // The path of a socket may have a hundred characters, which the folder's own may exceed.
    const pathOf = (name: string | number) =>
      process.platform === "linux" ? `/proc/self/fd/${handle.fd}/${name}` : join(folder, String(name));
    const numbers = async () => (await readdir(folder)).filter((name) => /^\d+$/.test(name)).map(Number);

    const last = Math.max(0, ...(await numbers()));
    const reply = last > 0 ? await knock(pathOf(last)) : "gone";
    if (reply !== "gone") return reply === "answered" ? "taken" : null;

    const [draft, own] = [`draft-${randomUUID()}`, String(last + 1)];
    const server = await listen(pathOf(draft), secondStart);
    try {
      await link(join(folder, draft), join(folder, own));
      if (Math.max(...(await numbers())) === last + 1) {
        const others = (await readdir(folder)).filter((name) => name !== own);
        await Promise.all(others.map((name) => rm(join(folder, name), { force: true })));
        return server;
      }
      await rm(join(folder, own), { force: true }); // whoever was faster has come and gone, and others are on their way
    } catch (error) {
      server?.close();
      // Another process has made it, or has tidied up as the new owner.
      if (errorCode(error) === "EEXIST" || errorCode(error) === "ENOENT") return null;
      throw error;
    }
    server?.close();
    return null;
  } finally {
    await handle.close();
  }
};

const claimPipe: Claim = async (folder, secondStart) => {
  const hash = createHash("sha256").update(folder).digest("hex").slice(0, 16);
  const address = `\\\\.\\pipe\\vantorel-${userInfo().username}-${hash}`;
  return (await listen(address, secondStart)) ?? ((await knock(address)) === "answered" ? "taken" : null);
};

/** Null when the address is taken. */
function listen(address: string, secondStart: () => void): Promise<Server | null> {
  return new Promise((done, fail) => {
    const server = createServer((socket) => {
      socket.on("error", () => {});
      socket.once("data", (data) => {
        if (data.toString() === KNOCK) secondStart();
        socket.end("yes");
      });
    });
    // It stays: a later start that can't be answered must not end this process.
    server.on("error", (error) => (errorCode(error) === "EADDRINUSE" ? done(null) : fail(error)));
    server.listen(address, () => {
      server.unref(); // the lock alone keeps no process alive
      done(server);
    });
  });
}

/** Fails when the owner hangs; one that is "closing" may still be at work. */
function knock(address: string): Promise<"answered" | "closing" | "gone"> {
  return new Promise((done, fail) => {
    const socket = createConnection(address, () => socket.write(KNOCK));
    socket.setTimeout(ANSWER_MS, () => {
      socket.destroy();
      fail(new Error(HANGING));
    });
    socket.once("data", () => {
      socket.end();
      done("answered");
    });
    socket.once("error", (error) => done(errorCode(error) === "ECONNREFUSED" ? "gone" : "closing"));
    socket.once("close", () => done("closing"));
  });
}
