import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";

export interface ApplicationProcess {
  readonly child: ChildProcessWithoutNullStreams;
  /** Everything that it says to people. */
  readonly said: readonly string[];
  /** Runs a script in the page of its live note. */
  run<Value = unknown>(script: string): Promise<Value>;
}

/** Starts `drivenApplication.ts`, which was bundled into the program's folder under this name. */
export function launchApplication(
  program: string,
  folder: string,
  port: number,
  environment: NodeJS.ProcessEnv = {},
  name = "application",
): ApplicationProcess {
  const child = spawn(process.execPath, [join(program, `${name}.mjs`), program, folder, String(port)], {
    env: { ...process.env, DISPLAY: "", ...environment },
  });
  child.stdin.on("error", () => {}); // it was killed
  const said: string[] = [];
  child.stderr.on("data", (data: Buffer) => said.push(data.toString()));
  const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  return {
    child,
    said,
    async run(script) {
      child.stdin.write(`${JSON.stringify(script)}\n`);
      const { value: line, done } = await answers.next();
      if (done) throw new Error(`The application has ended. ${said.join("")}`);
      const { value, error } = JSON.parse(line);
      if (error) throw new Error(error);
      return value;
    },
  };
}
