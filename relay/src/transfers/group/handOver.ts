import { setTimeout } from "node:timers/promises";
import { collectDurableAssetIds } from "../../assets/durableAssetIds.js";
import { findGroupRoom, type GroupAssets, isToComputer } from "./links.js";

/** The other computers ask for an attachment as soon as its note says that it has been sent. */
const ASKED_WITHIN_MS = 1500;
/** 150 MB over a line of 8 Mbit/s. Nobody sees that the application is still there, and who starts it again has it at once. */
const HANDED_OVER_WITHIN_MS = 5 * 60_000;
const LOOK_INTERVAL_MS = 50;

/**
 * Resolves when another computer has what clients have brought to this one alone, or when nobody asks for it: whoever
 * inserts a picture and quits finds it elsewhere.
 */
export async function handOver(assets: GroupAssets): Promise<void> {
  const { links, onlyHere } = assets;
  const startedAt = Date.now();
  let lastAskedAt = startedAt;
  for (;;) {
    const now = Date.now();
    const room = findGroupRoom(assets);
    const computers = [...links.values()].filter((link) => isToComputer(assets, link));
    if (computers.some(({ sender }) => sender.size > 0)) lastAskedAt = now;
    // No computer asks another one for previews.
    const shown = room && collectDurableAssetIds(room);
    const isWanted = computers.length > 0 && [...onlyHere].some((id) => shown?.has(id));
    const isTooLate = now - lastAskedAt > ASKED_WITHIN_MS || now - startedAt > HANDED_OVER_WITHIN_MS;
    if (!isWanted || isTooLate) return;
    await setTimeout(LOOK_INTERVAL_MS);
  }
}
