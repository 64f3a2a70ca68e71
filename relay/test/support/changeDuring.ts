import { cpSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { temporaryFolder } from "@vantorel/testing";
import { loadRooms } from "../../src/state/stateFile.js";

/**
 * Changes a room again and again until the work is done; `change` tells its version then. Returns the versions, and those that the
 * next process would find, had this one been killed right after each change.
 */
export async function changeDuring(
  work: Promise<unknown>,
  stateFile: string,
  roomCode: string,
  change: () => number,
): Promise<{ versions: number[]; found: (number | undefined)[] }> {
  const killed = await temporaryFolder();
  const versions: number[] = [];
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  work.then(end, end);
  while (!isOver) {
    versions.push(change());
    // What is half written may be put in place meanwhile.
    const filter = (name: string) => !name.endsWith(".tmp");
    cpSync(dirname(stateFile), join(killed.path, `${versions.at(-1)}`), { recursive: true, filter });
    await setImmediate();
  }
  const found = [];
  for (const version of versions) {
    const { rooms } = await loadRooms(join(killed.path, `${version}`, basename(stateFile)));
    found.push(rooms.get(roomCode)?.document.version);
  }
  await killed.remove();
  return { versions, found };
}
