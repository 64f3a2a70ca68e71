import { setTimeout } from "node:timers/promises";
import { collectDurableAssetIds } from "../../assets/durableAssetIds.js";
import { findGroupRoom, type GroupAssets, isToComputer } from "./links.js";

/** The other computers ask for an attachment as soon as they hear of it, and for the next one as soon as they have that. */
const ASKED_WITHIN_MS = 1500;
/** 150 MB over a line of 8 Mbit/s. Nobody sees that the application is still there, and who starts it again has it at once. */
const HANDED_OVER_WITHIN_MS = 5 * 60_000;
const LOOK_INTERVAL_MS = 50;

/**
 * Resolves when no other computer loads anything from here any more: whoever inserts a picture and quits finds it
 * elsewhere, also when the others were off until now.
 */
export async function handOver(assets: GroupAssets): Promise<void> {
  const startedAt = Date.now();
  let lastAskedAt = startedAt;
  for (;;) {
    const now = Date.now();
    const room = findGroupRoom(assets);
    const computers = [...assets.links.values()].filter((link) => isToComputer(assets, link));
    if (computers.some(({ sender }) => sender.size > 0)) lastAskedAt = now;
    const mayBeAsked = computers.length > 0 && room && collectDurableAssetIds(room).size > 0;
    const isTooLate = now - lastAskedAt > ASKED_WITHIN_MS || now - startedAt > HANDED_OVER_WITHIN_MS;
    if (!mayBeAsked || isTooLate) return;
    await setTimeout(LOOK_INTERVAL_MS);
  }
}
