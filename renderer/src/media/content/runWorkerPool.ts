/** Runs the task for every item in turn, so many at a time. A failure of one changes nothing for the others. */
export async function runWorkerPool<Item>(
  items: readonly Item[],
  concurrency: number,
  task: (item: Item) => Promise<unknown>,
): Promise<void> {
  if (!Number.isSafeInteger(concurrency) || concurrency < 1)
    throw new RangeError("Worker-pool concurrency must be a positive integer.");
  const rest = items.values();
  const work = async () => {
    for (const item of rest) await task(item).catch(() => {});
  };
  await Promise.all(Array.from({ length: Math.min(concurrency, items.length) }, work));
}
