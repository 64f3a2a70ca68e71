import { setTimeout as wait } from "node:timers/promises";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Desktop } from "../support/desktop.js";

const TEXTS = ["written at home", "written at work"] as const;

let cloud: CloudRelay;
let devices: TestDevice[];

beforeAll(async () => {
  cloud = await createCloudRelay({ port: 0, limits: { upgradesPerMinute: 10_000 } });
  devices = await Promise.all(TEXTS.map(() => startTestDevice()));
});

afterAll(async () => {
  for (const device of devices) device.close();
  await cloud.close();
});

const createDesktops = () =>
  TEXTS.map((text, index) => new Desktop(index + 1, devices[index]!, cloud.url, text)) as [Desktop, Desktop];

const groupSize = ({ members }: Desktop) => members.length;

const textsOf = (desktop: Desktop) => TEXTS.filter((text) => desktop.shows(text));

/** Lets time go by until nothing is pending any more, or nothing will change. */
async function settle(host: Desktop, joiner: Desktop): Promise<void> {
  for (let ticks = 0; ticks < 60 && host.placesTaken + joiner.placesTaken > 0; ticks++) {
    // Only the host has prepared: that lasts until the next pairing.
    if (ticks > 5 && groupSize(host) === 1 && joiner.placesTaken === 0) return;
    for (const desktop of [host, joiner]) desktop.passTime();
    await wait(25);
  }
}

/**
 * Pairs two desktops, one of which is killed after so many writes and started again. Its user then waits, or scans a new
 * code at once. False when it survives.
 */
async function pairAndKill(victimIndex: 0 | 1, writes: number, scansAgain: boolean): Promise<boolean> {
  const [host, joiner] = createDesktops();
  await Promise.all([host.start(), joiner.start()]);
  const invitation = await host.invite();
  const victim = victimIndex === 0 ? host : joiner;
  const killed = victim.killAfter(writes).then(() => true);
  const joined = joiner.mesh.join(invitation).then(
    () => wait(100, false),
    // The other one has been killed; its end is under way.
    () => killed,
  );
  const isKilled = await Promise.race([killed, joined]);
  if (isKilled) await victim.start();
  if (isKilled && scansAgain) await joiner.mesh.join(await host.invite());
  await settle(host, joiner);

  const where = `${victimIndex === 0 ? "host" : "joiner"} killed after write ${writes}`;
  expect(groupSize(host), where).toBe(groupSize(joiner));
  if (groupSize(host) === 1) {
    expect([textsOf(host), textsOf(joiner)], where).toEqual([[TEXTS[0]], [TEXTS[1]]]);
    await joiner.mesh.join(await host.invite());
    await settle(host, joiner);
  }
  expect([groupSize(host), groupSize(joiner)], where).toEqual([2, 2]);
  expect([textsOf(host), textsOf(joiner)], where).toEqual([TEXTS, TEXTS]);
  expect([host.placesTaken, joiner.placesTaken], where).toEqual([0, 0]);
  for (const desktop of [host, joiner]) desktop.destroy();
  return isKilled;
}

test.each([
  ["host", "waits", 0],
  ["host", "scans again", 0],
  ["joiner", "waits", 1],
  ["joiner", "scans again", 1],
] as const)(
  "whatever write the %s is killed after, both end in one group or in their own when the user %s",
  async (_victim, user, victimIndex) => {
    let writes = 1;
    while (await pairAndKill(victimIndex, writes, user === "scans again")) writes++;
    expect(writes).toBeGreaterThan(4);
  },
);
