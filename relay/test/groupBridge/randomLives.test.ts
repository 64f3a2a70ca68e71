/*
 * Plays random lives of three computers that share a room and checks that the words they took in
 * are there at the end, and only once. The seed drives the choices, so a life can be played again
 * by its number, though not its timing. Words that must survive gather in said, which the three
 * fill side by side.
 */
import { createRandom, pick, type Random } from "@vantorel/testing";
import { expect, test, vi } from "vitest";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

/** Everything that people can still find in a room. */
const textOf = ({ room }: Desktop): string =>
  [room.document.live, ...room.document.pins, ...room.autoDeletedNotes.map(({ note }) => note)]
    .map(({ text }) => text)
    .join(" ");

async function act(desktop: Desktop, random: Random, word: string, said: string[]): Promise<void> {
  const isKilled = random() < 0.2;
  // Armed before the edit begins, so that the edit's first write already counts. Without a kill
  // this never settles, and the race is left to the edit.
  const killed = isKilled
    ? desktop.disk.killAfter(1 + Math.floor(random() * 3))
    : new Promise<never>(() => {});
  const edit = random() < 0.5 ? desktop.type(`${word} `) : desktop.pin(word);
  const end = await Promise.race([killed, edit]);
  // A word whose edit died halfway may be there or not, so it isn't demanded later.
  if (end !== "killed") said.push(word);
  // Also when the edit was done before the planned write came: a start disarms the kill.
  if (isKilled) return desktop.start();
  if (random() < 0.8) return;
  await desktop.startRelay();
  // Phones may be back before the desktop's window, whose hello opens the group.
  for (let count = Math.floor(random() * 3); count > 0; count--) {
    await desktop.type(`${word}-${count} `);
    said.push(`${word}-${count}`);
    if (random() < 0.3) await desktop.startRelay();
  }
  await desktop.openGroup();
}

const HOUR = 3_600_000;

/**
 * Three computers whose people write at once, pair meanwhile, and are killed now and then. In some lives, one goes on with files from
 * a backup, and writes before the others are there.
 */
async function live(seed: number): Promise<void> {
  const random = createRandom(seed);
  const network = new Network();
  const desktops = [0, 1, 2].map((index) => new Desktop(index, network));
  const said: string[] = [];
  let count = 0;
  try {
    for (const desktop of desktops) await desktop.start();
    const [host, ...others] = desktops as [Desktop, ...Desktop[]];
    for (const other of others) {
      const { pairingCode } = await host.bridge.mesh.host("654321");
      const writing = desktops.map((desktop) => desktop.type(`w${++count} `).then(() => desktop));
      // The count has already moved on by three, so the first time this gives w3, w2 and w1.
      said.push(...writing.map((_, index) => `w${count - index}`));
      await other.bridge.mesh.join({ pairingCode });
      await Promise.all(writing);
    }
    const restore = seed % 4 === 0 && (await host.backUp());
    for (let round = 0; round < 6; round++)
      await Promise.all(
        desktops.flatMap((desktop) => (random() < 0.7 ? [act(desktop, random, `w${++count}`, said)] : [])),
      );
    const meet = () =>
      vi.waitFor(() => {
        for (const desktop of desktops) expect(textOf(desktop)).toBe(textOf(host));
      }, 5000);
    if (restore) {
      await meet();
      // The host has to write on its old files before it can catch up with the others.
      for (const { deviceId } of others) network.setOnline(deviceId, false);
      for (const desktop of desktops) desktop.now = () => Date.now() + HOUR;
      await restore();
      const write = async (desktop: Desktop) => {
        if (random() < 0.5) return;
        const word = `w${++count}`;
        await (random() < 0.5 ? desktop.type(`${word} `) : desktop.pin(word));
        said.push(word);
      };
      for (let round = 0; round < 3; round++) {
        await Promise.all(desktops.map(write));
        if (random() < 0.3) await host.start();
      }
      for (const { deviceId } of others) network.setOnline(deviceId, true);
      await Promise.all(desktops.map(write));
    }
    await pick(random, desktops).type("end ");
    await vi.waitFor(() => expect(textOf(host)).toContain("end"), 5000);
    await meet();
    const words = textOf(host).split(/\s+/);
    // Compares whole words, as w1 would otherwise be found in w12.
    expect(said.filter((word) => !words.includes(word))).toEqual([]);
    expect(words.filter((word, index) => word !== "" && words.indexOf(word) !== index)).toEqual([]);
  } finally {
    for (const desktop of desktops) await desktop.stop();
  }
}

const first = Number(process.env.SEED ?? 1);
/**
 * SEED=8 and RUNS=2 give the lives 8 and 9. By default they are 1 to 5, of which only 4 goes
 * through the backup.
 */
const seeds = Array.from({ length: Number(process.env.RUNS ?? 5) }, (_, index) => first + index);
test.each(seeds)("nothing that was taken in is lost or there twice (seed %i)", live);
