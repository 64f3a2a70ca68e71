import { spawn } from "node:child_process";
import { once } from "node:events";
import { afterEach, expect, test } from "vitest";
import { type CloudRelay, createCloudRelay } from "../src/index.js";
import { Device, desktop, phone } from "./device.js";

let relay: CloudRelay;
afterEach(() => relay?.close());

/**
 * Holds connections that never ask for anything, as another account of this computer, until its input ends. Each comes from
 * an address of its own, of which every computer has millions. Resolves when one of them was too many.
 */
async function holdAsNobody(port: number, count: number) {
  const script = `for (let left = ${count}; left > 0; left--)
    require("node:net").connect({ port: ${port}, host: "127.0.0.1", localAddress: "127.0.0." + (left + 1) })
      .on("error", () => {}).on("close", () => console.log("refused"));
    process.stdin.on("end", () => process.exit()).resume();`;
  const holder = spawn(process.execPath, ["-e", script], { uid: 65_534, cwd: "/" });
  await expect.poll(() => holder.stdout.read()).not.toBeNull();
  return holder;
}

// Only root may act as somebody else.
test.runIf(process.getuid?.() === 0)(
  "what other accounts take leaves this one's devices their own",
  async () => {
    relay = await createCloudRelay({ port: 0, isPersonal: true, limits: { connectionsPerAddress: 4 } });
    const holder = await holdAsNobody(Number(new URL(relay.url).port), 5);
    const [listener, joiner] = [await Device.open(relay.url, desktop), await Device.open(relay.url, phone)];
    joiner.send("in spite of them");
    expect(await listener.received(1)).toEqual(["in spite of them"]);
    holder.stdin.end();
    await once(holder, "exit");
  },
);
