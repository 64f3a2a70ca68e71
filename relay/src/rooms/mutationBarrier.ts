/** Room code to the end of the consolidation that holds it. */
type Barriers = Map<string, Promise<void>>;

/**
 * Holds back the messages, departures and asset requests of all these rooms until the returned release is
 * called. Throws, and takes nothing, when one of them is held already.
 */
export function acquireRoomMutationBarrier(barriers: Barriers, roomCodes: readonly string[]): () => void {
  if (roomCodes.some((code) => barriers.has(code)))
    throw new Error("A room consolidation is already in progress.");
  let complete = () => {};
  const barrier = new Promise<void>((resolve) => {
    complete = resolve;
  });
  for (const code of roomCodes) barriers.set(code, barrier);
  return () => {
    for (const code of roomCodes) if (barriers.get(code) === barrier) barriers.delete(code);
    complete();
  };
}
