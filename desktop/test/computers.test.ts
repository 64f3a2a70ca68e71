/*
 * Runs whole desktop programs side by side, as separate computers that share one cloud relay, and
 * checks that no written word is lost when some of them are killed. The program is built once;
 * each test starts its own computers, which are removed afterwards together with their displays.
 * The tests steer the pages by scripts that call a user object, and the first test also uses a
 * simulated hand on displays of its own. Because changes travel between processes, nearly every
 * expectation is polled until all computers agree.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { handAt } from "@vantorel/testing/hand";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { buildProgram } from "./support/buildProgram.js";
import { Computer, type Program } from "./support/computer.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let program: Program;
const computers: Computer[] = [];
const displays: Display[] = [];

const until = (condition: () => unknown) => expect.poll(condition, { interval: 50 });

beforeAll(async () => {
  folder = await temporaryFolder();
  program = await buildProgram(folder.path);
});
afterAll(() => folder.remove());
afterEach(async () => {
  // Emptying the list while reading it leaves the next test with none of these computers, even if
  // a removal fails.
  await Promise.all(computers.splice(0).map((computer) => computer.remove()));
  await Promise.all(displays.splice(0).map((display) => display.close()));
});

/** Started computers; all use the first one's cloud relay. */
async function startComputers(count: number, displayNames: readonly string[] = []): Promise<Computer[]> {
  const start = async (index: number, first?: Computer) => {
    // Joined to the list before it starts, so a computer whose start fails is removed as well.
    const computer = await Computer.create(program, first, displayNames[index]);
    computers.push(computer);
    await computer.start();
    return computer;
  };
  // The first has to be up before the rest are created, since they are given it for its relay; the
  // others then start at the same time. With a count of 5 these are numbers 1 to 4.
  const first = await start(0);
  return [first, ...(await Promise.all(Array.from({ length: count - 1 }, (_, at) => start(at + 1, first))))];
}

const each = <Value>(all: readonly Computer[], script: string) =>
  Promise.all(all.map((computer) => computer.run<Value>(script)));
/**
 * Each computer must count all of them: with three computers the answer has to be 3, 3, 3.
 */
const areTogether = (all: readonly Computer[]) =>
  until(() => each(all, "user.countMembers()")).toEqual(all.map(() => all.length));

/** The others come to the first one by its link. */
async function connect([first, ...others]: readonly Computer[]): Promise<void> {
  // They join one at a time, each by a fresh link, and the next waits until everybody so far sees
  // the newcomer. After the second of four others, for instance, three computers must each count
  // three.
  for (const [index, other] of others.entries()) {
    const { link } = await first!.run<{ link: string }>("user.invite()");
    await other.run(`user.join(${JSON.stringify(link)})`);
    await areTogether([first!, ...others.slice(0, index + 1)]);
  }
}

/** Who was writing a moment ago may still be in the note that somebody else has saved. */
const showNextNote = (all: readonly Computer[]) =>
  until(() => each(all, "user.findButton('Return home')?.click(); user.text()")).toEqual(all.map(() => ""));

/** The words of the live note as all show it, in alphabetical order. */
async function sharedWords(all: readonly Computer[]): Promise<string[] | string> {
  // The set has a single entry only if all texts are equal to the letter. A difference is returned
  // as a sentence, which can't match a list of words and shows up in the failed poll.
  const texts = new Set(await each<string>(all, "user.text()"));
  const [text = ""] = texts;
  return texts.size === 1 ? text.trim().split(/\s+/).toSorted() : `They differ: ${[...texts].join(" | ")}`;
}

/**
 * A computer without a saved document yields undefined in its place, so the comparison fails until
 * every one has stored its pins.
 */
const savedPins = (all: readonly Computer[]) =>
  Promise.all(all.map(async (computer) => (await computer.readDocument())?.pins.map(({ text }) => text)));

/** What the timer and people have cleared, as the relay has stored it. */
async function readHistory({ folder }: Computer): Promise<string[]> {
  const { rooms } = JSON.parse(await readFile(join(folder, "data/relay-state.json"), "utf8"));
  return rooms[0].autoDeletedNotes.map(({ note }: { note: { text: string } }) => note.text);
}

test("a second computer comes by six digits; killed at any moment, both keep every word; the one that is left goes on", async () => {
  displays.push(...(await Promise.all([openDisplay("700x800x24"), openDisplay("700x800x24")])));
  const all = await startComputers(
    2,
    displays.map(({ name }) => name),
  );
  const [one, two] = all as [Computer, Computer];
  /** What a hand does at one of them, in its only window. */
  const hand = (at: 0 | 1, ...actions: (string | number)[]) =>
    handAt(displays[at]!.name).do("Vantorel", ...actions);
  // The page tells where the button is and the hand goes there, so the press takes the way of real
  // input instead of a call inside the page.
  const click = async (at: 0 | 1, button: string) => {
    const [x, y] = await all[at]!.run<[number, number]>(`user.locate("${button}")`);
    await hand(at, "mousemove", x, y, "click", 1);
  };

  const { code } = await one.run<{ code: string }>("user.invite()");
  await two.run("user.invite()");
  await click(1, "Enter another device’s code");
  // Keys go to whatever has the focus, so typing before the field has it would lose digits.
  await until(() => two.run("document.activeElement.tagName")).toBe("INPUT");
  await hand(1, "type", code);
  await hand(1, "key", "Return");
  await click(0, "Approve");
  await areTogether(all);
  await one.run("user.write('Milk')");
  await until(() => sharedWords(all)).toEqual(["Milk"]);
  await click(1, "Save pin");
  await until(() => savedPins(all)).toEqual([["Milk"], ["Milk"]]);
  await showNextNote(all);

  const words: string[] = [];
  const write = (computer: Computer) => {
    // Counting from 10 keeps two digits, so the alphabetical order of the shared words is the
    // order of writing; "word9" would sort after "word10". The word is chosen before anything is
    // awaited, so two calls made together get different ones.
    words.push(`word${words.length + 10}`);
    return computer.run(`user.write("${words.at(-1)} ")`);
  };
  // Both take a turn at being killed. A round writes six words, so the first yields word10 to
  // word15 and the second word16 to word21.
  for (const [killed, other] of [all, all.toReversed()] as [Computer, Computer][]) {
    await Promise.all([write(killed), write(other)]);
    await setTimeout(Math.random() * 300);
    // Nothing is awaited between this word and the kill, so it must already be kept when the write
    // returns.
    await write(killed);
    await killed.kill();
    await write(other);
    await killed.start();
    await Promise.all([write(killed), write(other)]);
    await until(() => sharedWords(all)).toEqual(words);
  }

  await click(0, "Open connected devices");
  // Takes the second of the matching buttons, and the click waits until it has appeared.
  const options = `document.querySelectorAll('[aria-label^="Options for"]')[1]`;
  await one.run(`user.appear(() => ${options}).then((button) => button.click())`);
  await click(0, "Remove");
  await click(0, "Remove device");
  await until(() => one.run("user.countMembers()")).toBe(1);
  await until(() => two.run("user.countMembers()")).toBe(1);
  await until(() => two.run("user.findButton('Open connected devices')?.textContent")).toBe("Connect");
  await one.run("user.press('Use without pairing')");
  await write(one);
  await one.kill();
  await one.start();
  await until(() => sharedWords([one])).toEqual(words);
  // The last word was written after the removal, so the removed computer must have all but that
  // one.
  expect(await sharedWords([two])).toEqual(words.slice(0, -1));
  expect(await savedPins(all)).toEqual([["Milk"], ["Milk"]]);
});

test("five computers write at once and keep every word, though each is killed at some moment; all open one's picture, and clear it once", async () => {
  const all = await startComputers(5);
  await connect(all);
  // Computer 1 writes word10 to word14, and so on; flattened, the list is already in alphabetical
  // order and can be compared with the shared words.
  const words = all.map((_, at) => Array.from({ length: 5 }, (_, index) => `word${at}${index}`));
  await Promise.all(
    all.map(async (computer, at) => {
      // The number of lists, 5, is also the number of words in each, so the result is a position
      // from 0 to 4 and every computer is killed exactly once.
      const written = Math.floor(Math.random() * words.length);
      for (const [index, word] of words[at]!.entries()) {
        await computer.run(`user.write("${word} ")`);
        if (index !== written) continue;
        await setTimeout(Math.random() * 300);
        await computer.kill();
        await computer.start();
      }
    }),
  );
  await until(() => sharedWords(all)).toEqual(words.flat());
  await all[4]!.run("user.press('Save pin')");
  // The note is saved on one computer and must arrive as one pin on each.
  await until(() => savedPins(all).then((pins) => pins.map((own) => own?.length))).toEqual([1, 1, 1, 1, 1]);
  await showNextNote(all);

  await all[1]!.run("user.pastePicture()");
  await until(() => each(all, "user.pictureWidth()")).toEqual([320, 320, 320, 320, 320]);
  await all[2]!.run("user.press('Auto-delete off')");
  await until(() => each(all, "!!user.findButton('Auto-delete 15s')")).not.toContain(false);
  // One computer is down while the time for deleting may be running, and it must still end up with
  // the same cleared note.
  await all[3]!.kill();
  await all[3]!.start();
  await expect.poll(() => each(all, "user.pictureWidth()")).toEqual([0, 0, 0, 0, 0]);
  // Exactly one entry on each shows that five timers did not clear the note five times. The
  // picture stands in the text as the object replacement character.
  await until(() => Promise.all(all.map(readHistory))).toEqual(all.map(() => ["\uFFFC"]));
});
