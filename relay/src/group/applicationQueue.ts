import type { GroupBinding } from "../context.js";

/** Runs the work when all work queued before it has ended, whatever became of that. */
export function runInApplicationQueue<Result>(
  group: GroupBinding,
  work: () => Promise<Result>,
): Promise<Result> {
  const result = group.applicationQueue.then(work);
  group.applicationQueue = result.then(
    () => {},
    () => {},
  );
  return result;
}
