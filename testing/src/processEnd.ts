import type { ChildProcess } from "node:child_process";

/** Resolves when the process has ended. Its event alone would never come if it already has. */
export const processEnd = async (child: ChildProcess): Promise<void> => {
  if (child.exitCode === null && child.signalCode === null)
    await new Promise((done) => child.once("exit", done));
};
