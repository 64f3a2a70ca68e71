import { afterEach, expect, test, vi } from "vitest";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

const desktops: Desktop[] = [];
async function startDesktops(count: number): Promise<Desktop[]> {
  const network = new Network();
  const started = Array.from({ length: count }, (_, index) => new Desktop(index, network));
  desktops.push(...started);
  for (const desktop of started) await desktop.start();
  return started;
}
async function pair(host: Desktop, joiner: Desktop): Promise<void> {
  const { pairingCode } = await host.bridge.mesh.host("654321");
  await joiner.bridge.mesh.join(pairingCode);
  await vi.waitFor(() => expect(joiner.members).toEqual(host.members));
}
afterEach(async () => {
  for (const desktop of desktops.splice(0)) await desktop.stop();
});

test("a pin made on one computer appears on the other, from before and after they paired", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await one.pin("Milk");
  await two.pin("Bread");
  await pair(one, two);
  expect([one.pins, two.pins]).toEqual([
    ["Bread", "Milk"],
    ["Bread", "Milk"],
  ]);
  await Promise.all([one.pin("Eggs"), two.pin("Salt")]);
  await vi.waitFor(() => {
    expect(one.pins).toEqual(["Bread", "Eggs", "Milk", "Salt"]);
    expect(two.pins).toEqual(one.pins);
  });
  expect(two.bridge.onlinePeers.map(({ deviceId }) => deviceId)).toEqual(["pc0"]);
});
