// Waits for the end of its input, and so of the process that has started it, however that ends. Then it ends the
// processes whose temporary folder is the first one, and removes all folders that it was given.
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

/** For an application that stores what it has; a halted one needs more than a word. */
const GRACE_MS = 5_000;

const folders = process.argv.slice(2);

function isLeftover(id) {
  try {
    return readFileSync(`/proc/${id}/environ`, "latin1").split("\0").includes(`TMPDIR=${folders[0]}`);
  } catch {
    return false; // it has ended, or belongs to somebody else
  }
}

/** Gives whether there was any. */
function tellLeftovers(signal) {
  const found = existsSync("/proc") ? readdirSync("/proc").filter(isLeftover) : [];
  for (const id of found)
    try {
      process.kill(Number(id), signal);
    } catch {
      // it has ended
    }
  return found.length > 0;
}

process.stdin.resume().on("end", async () => {
  const graceEnds = Date.now() + GRACE_MS;
  while (tellLeftovers(Date.now() < graceEnds ? "SIGTERM" : "SIGKILL")) await wait(50);
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
