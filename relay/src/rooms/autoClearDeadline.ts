import { getAutoClearSeconds } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";

/**
 * When the room's live pin clears, by this machine's clock; null while nothing is due. The deadline may have been set
 * on another desktop, whose clock runs differently: then the group knows the moment that is meant, and both the timer
 * and what the windows show must go by that one.
 */
export function findAutoClearDeadline({ document, sharing }: RelayRoom): number | null {
  const { autoClearDeadline } = document;
  const seconds = getAutoClearSeconds(document);
  if (seconds === 0 || autoClearDeadline === null || !Number.isFinite(autoClearDeadline)) return null;
  const node = sharing?.bridge.node;
  const shared = node?.view.document;
  const isShared = shared?.autoClearDeadline === autoClearDeadline && getAutoClearSeconds(shared) === seconds;
  const presented = isShared ? node?.autoClearPresentationDeadline : null;
  return typeof presented === "number" && Number.isFinite(presented) ? presented : autoClearDeadline;
}

/** Milliseconds until the room's live pin clears, from 0; null when nothing is due. */
export function autoClearRemainingMs(room: RelayRoom, now: number): number | null {
  const deadline = findAutoClearDeadline(room);
  return deadline === null ? null : Math.max(0, deadline - now);
}
