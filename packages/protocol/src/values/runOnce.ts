/** What runs, under its key. */
export type RunningTasks<Result> = Map<string, Promise<Result>>;

/** The task that runs under that key already, or this one. */
export function runOnce<Result>(
  tasks: RunningTasks<Result>,
  key: string,
  task: () => Promise<Result>,
): Promise<Result> {
  const running = tasks.get(key);
  if (running !== undefined) return running;
  const started = task().finally(() => tasks.delete(key));
  tasks.set(key, started);
  return started;
}
