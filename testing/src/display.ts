import { spawn } from "node:child_process";
import { processEnd } from "./processEnd.js";

export interface Display {
  /** What programs of this display find in `DISPLAY`. */
  readonly name: string;
  close(): Promise<void>;
}

/** A virtual display with a window manager, for tests with real windows. */
export async function openDisplay(size = "1600x1000x24"): Promise<Display> {
  // The server picks a free number itself and writes it to descriptor 3 when it is ready.
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", size, "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const name = await new Promise<string>((done, fail) => {
    server.once("error", fail);
    server.once("exit", () => fail(new Error("The virtual display did not start.")));
    server.stdio[3]!.once("data", (data: Buffer) => done(`:${data.toString().trim()}`));
  });
  const manager = spawn("openbox", [], { env: { ...process.env, DISPLAY: name }, stdio: "ignore" });
  manager.on("error", () => {});
  return {
    name,
    async close() {
      manager.kill();
      await processEnd(manager);
      server.kill();
      await processEnd(server);
    },
  };
}
