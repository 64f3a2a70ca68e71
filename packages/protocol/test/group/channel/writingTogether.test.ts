/*
 * Puts one to four desktops on links in memory, lets them edit one document while they are linked,
 * apart, restarted or in another group, and compares what they show afterwards. A common course is
 * a shared start, a cut, edits on both sides, a new link and a long settle(), because edits that
 * were made apart meet only then. Where an edit must rest on an older view, a test calls
 * node.updateDocument itself with what was observed before. Other tests hand made-up texts or
 * whole documents straight to the joining functions, some of them to limit the time that these
 * take.
 */
import { ManualClock } from "@vantorel/testing";
import { expect, test } from "vitest";
import { createAutoDeleteEntryId } from "../../../src/document/autoClear.js";
import { createManualDeleteHistoryEntry } from "../../../src/document/history.js";
import { MAX_SYNC_PINS } from "../../../src/document/liveDocument.js";
import { IS_IN_HISTORY } from "../../../src/editing/gatherNotes.js";
import { setRichTextColor, setRichTextMarks } from "../../../src/editing/richText/selectionMarks.js";
import { setRichTextAlignment } from "../../../src/editing/richText/selectionParagraphs.js";
import { DocumentWriter } from "../../../src/group/channel/texts/documentWriter.js";
import { joinContent, joinVersions } from "../../../src/group/channel/texts/joinVersions.js";
import {
  continueClearedNote,
  joinContinuedNotes,
  joinSamePins,
  keepSavedNotes,
} from "../../../src/group/channel/texts/keepNotes.js";
import { keepOwnNotes } from "../../../src/group/channel/texts/keepOwnNotes.js";
import { joinWrittenTexts } from "../../../src/group/channel/texts/keepTexts.js";
import { noteOrigin } from "../../../src/group/document/identities.js";
import {
  createGroupDocumentReplica,
  forkGroupDocumentReplica,
  type GroupSyncState,
  groupSyncMember,
  importGroupDocumentReplicas,
  isGroupDocumentReplicaState,
  materializeGroupDocumentReplica,
  mergeGroupDocumentReplicas,
  mergeGroupSyncStates,
  prepareGroupSyncMerge,
  removeGroupControlMember,
  updateGroupDocumentReplica,
} from "../../../src/group/index.js";
import { MEDIA_PLACEHOLDER } from "../../../src/note/attachment.js";
import type { Attachment, NuvrelNote, RichText } from "../../../src/note/types.js";
import { newNoteIds } from "../../../src/room/newNoteIds.js";
import { findSeen, type Letters, readLetters, writeLetters } from "../../../src/texts/letters.js";
import { Runs } from "../../../src/texts/runs.js";
import { asset } from "../../note/samples.js";
import { Computer, documentOf, emptyNote, standaloneState } from "../support/computers.js";
import { createDesktops, createGroupStates, Desktop } from "./support/desktop.js";
import { settle } from "./support/links.js";

// After the first, third and fifth letters nobody waits for the link, so letters also meet while
// earlier ones are still being stored.
test("two people who type at once in one note have every letter of both, in one text, once", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  one.connect(two);
  await settle();
  for (let index = 0; index < 5; index++) {
    const both = [
      one.typeLive((text) => `${text}${"abcde"[index]}`),
      two.typeLive((text) => `${"vwxyz"[index]}${text}`),
    ];
    await Promise.all(both);
    if (index % 2) await settle();
  }
  await settle(10);
  expect(one.text).toBe(two.text);
  // Sorted, because the order between the two writers isn't fixed. A letter that is missing or
  // doubled still shows.
  expect([...one.text].sort().join("")).toBe([..."Milkabcdevwxyz"].sort().join(""));
});

test("who has often begun before the others were there goes on under the last of his names: a document takes 4096", async () => {
  const [state] = createGroupStates(2) as [GroupSyncState];
  const { document } = state;
  // The clock of the document starts with 1020 more names, each at 1, as if that many had written
  // before.
  const names = Object.fromEntries(Array.from({ length: 1020 }, (_, index) => [`name-${index}`, 1]));
  let now = 1;
  const one = new Desktop(
    0,
    { ...state, document: { ...document, clock: { ...document.clock, ...names } } },
    () => ++now,
  );
  const counts: number[] = [];
  for (let start = 0; start < 10; start++) {
    await one.typeLive((text) => text + start);
    counts.push(Object.keys(one.stored.document.clock).length);
    // Takes the node back to what is stored, so each digit is typed by a node that has just
    // started. The last start shows that the whole text was on the disk.
    one.start();
  }
  expect(one.text).toBe("0123456789");
  // The last five starts leave the number of names in the clock as it was: by then a new start
  // goes on under a name that is already there.
  expect(new Set(counts.slice(5)).size).toBe(1);
});

// The text that one goes back to, a single blank, is one that he had at the beginning. It must not
// count as the old state of the note, or the letters that came since would be dropped or put
// elsewhere.
test("who goes on in a text that he had before goes on behind the letters that are there now", async () => {
  const [one, two] = createDesktops(2) as [Desktop, Desktop];
  const [link] = one.connect(two);
  for (const letter of " ab,") await two.typeLive((text) => text + letter);
  await settle();
  link.close();
  // These are new letters, though they look like the two before the comma. The writer now has "
  // ab,ab".
  for (const letter of "ab") await two.typeLive((text) => text + letter);
  await one.typeLive(() => " ");
  one.connect(two);
  await settle();
  // One has erased the first "ab," and never saw the second "ab". From " ab,ab" that leaves " ab".
  expect([one.text, two.text]).toEqual([" ab", " ab"]);
  // The next letter shows that both computers agree not only on the text but also on where its
  // letters stand.
  await two.typeLive((text) => `${text}c`);
  await settle();
  expect([one.text, two.text]).toEqual([" abc", " abc"]);
});

// Played with either computer as the author, so that the result can't hang on whose id comes
// first.
test.each([0, 1])(
  "a word stays whole while computer %i corrects a typing error in it and the other one goes on behind it",
  async (writer) => {
    const desktops = createDesktops(2) as [Desktop, Desktop];
    const [one, two] = desktops;
    const [author, other] = [desktops[writer]!, desktops[1 - writer]!];
    const [link] = one.connect(two);
    for (const text of ["m", "mi"]) await author.typeLive(() => text);
    await settle();
    link.close();
    // The k is typed too early, taken back and typed again after the l. Meanwhile " Tea" is put in
    // the same place, right behind "mi". The late letters belong to the word, so "milk Tea" is
    // right, and "mi Tealk" would not be.
    for (const text of ["mik", "mi", "mil", "milk"]) await author.typeLive(() => text);
    await other.typeLive((text) => `${text} Tea`);
    one.connect(two);
    await settle(10);
    expect([one.text, two.text]).toEqual(["milk Tea", "milk Tea"]);
  },
);

test.each([0, 1])(
  "what one writes behind a word stays behind it while computer %i replaces the word",
  async (writer) => {
    const desktops = createDesktops(2, "hello world") as [Desktop, Desktop];
    const [one, two] = desktops;
    const [link] = one.connect(two);
    await settle();
    link.close();
    // The whole first word is exchanged, while the comma of the other one hangs on the end of the
    // word that goes. It must neither vanish with "hello" nor move in front of "goodbye".
    await desktops[writer]!.typeLive(() => "goodbye world");
    await desktops[1 - writer]!.typeLive(() => "hello, world");
    one.connect(two);
    await settle(10);
    expect([one.text, two.text]).toEqual(["goodbye, world", "goodbye, world"]);
  },
);

// Each row has the common start, the two texts made from it, and what the result may contain. Two
// orders are allowed where both put something in the same place. What both had stays there once:
// "Bread" isn't doubled when each adds to it, and "one two" without its "one" still takes in the
// "uno". The last row changes two different characters in a text without blanks.
test.each([
  ["at Thursday from 8", "at Tuesday from 8", "at Friday from 8", ["Tuesday Friday", "Friday Tuesday"]],
  ["1200", "1350", "1250", ["1350 1250", "1250 1350"]],
  ["", "milk", "eggs", ["milk eggs", "eggs milk"]],
  ["Bread", "Bread, milk", "Bread, eggs", ["Bread, milk, eggs", "Bread, eggs, milk"]],
  ["mlik", "milk", "mlik, tea", ["milk, tea"]],
  ["one two", "uno two", "two", ["uno two"]],
  ["一丁丂七", "一丑丂七", "一丁丂专", ["一丑丂专"]],
])("%j, made into %j and %j on two computers, has the words of both", async (start, ours, theirs, joined) => {
  const [one, two] = createDesktops(2, start) as [Desktop, Desktop];
  const [link] = one.connect(two);
  await settle();
  link.close();
  await one.typeLive(() => ours);
  await two.typeLive(() => theirs);
  one.connect(two);
  await settle(10);
  expect(one.text).toBe(two.text);
  // It is enough that one of the orders is part of the text, as in the first row, where "at" and
  // "from 8" stand around it. The second argument shows the text when the check fails.
  expect(
    joined.some((words) => one.text.includes(words)),
    one.text,
  ).toBe(true);
});

// The lists are what stands there after each keystroke or correction, not separate numbers. In the
// first two rows both end with a number of their own, and digits of the two must not be mixed:
// 1250 and 1350 stay side by side. The third row is a list with commas, to which one adds in front
// and the other behind, so it becomes one list.
test.each([
  ["1200 in all", ["100", "10", "130", "1350"], ["120", "1250"], "1250 1350 in all"],
  ["1,200 in all", ["1,20", "1,250"], ["1,00", "1,300"], "1,250 1,300 in all"],
  ["5,6 in all", ["5,6,", "5,6,7"], ["4,5,6"], "4,5,6,7 in all"],
])(
  "of %j, whose number two change digit by digit while they are apart, both soon have what each wrote",
  async (start, ours, theirs, separated) => {
    const clock = new ManualClock();
    const [one, two] = createDesktops(2, start, clock.now) as [Desktop, Desktop];
    for (const number of ours) await one.typeLive(() => `${number} in all`);
    for (const number of theirs) await two.typeLive(() => `${number} in all`);
    // The digits are six seconds old when the two meet, but the question mark is new.
    clock.advance(6000);
    // One of them is still writing there.
    await two.typeLive((text) => `${text}?`);
    one.connect(two);
    await settle(10);
    await two.typeLive((text) => `${text}!`);
    // Lets both nodes look at the text again after the last letter, and neither may change the
    // numbers any more.
    for (const { node } of [one, two]) node.refresh();
    await settle(10);
    expect([one.text, two.text]).toEqual([`${separated}?!`, `${separated}?!`]);
  },
);

// The counterpart of the numbers that were changed apart: here both are linked, and one adds a 3
// behind while the other puts a 4 in front. The result is the one number 412003, and the refresh
// afterwards must not take it apart.
test("a number in which two write at the same moment stays one, as they see each other's digits", async () => {
  const [one, two] = createDesktops(2, "1200") as [Desktop, Desktop];
  one.connect(two);
  await settle();
  await Promise.all([one.typeLive(() => "12003"), two.typeLive(() => "41200")]);
  await settle(10);
  for (const { node } of [one, two]) node.refresh();
  await settle(10);
  expect([one.text, two.text]).toEqual(["412003", "412003"]);
});

test.each([0, 1])(
  "who empties a note on computer %i finds there only what the other one was writing",
  async (index) => {
    const desktops = createDesktops(2, "Bread") as [Desktop, Desktop];
    const [one, two] = desktops;
    const [link] = one.connect(two);
    await settle();
    link.close();
    await desktops[index]!.typeLive(() => "");
    // This computer still sees "Bread" and writes behind it. The emptying takes away only the five
    // letters that the other one knew, so the comma, the blank and "milk" are left.
    await desktops[1 - index]!.typeLive((text) => `${text}, milk`);
    one.connect(two);
    await settle(10);
    expect([one.text, two.text]).toEqual([", milk", ", milk"]);
  },
);

test("two people who begin the empty live note at once have both beginnings", async () => {
  const [one, two] = createDesktops(2) as [Desktop, Desktop];
  one.connect(two);
  await one.delete("live");
  await settle();
  const { room, node } = one;
  // Taken before the other one writes. Handed in with the edit below, it says that "bread" was not
  // yet seen, although the node has it by then; otherwise the edit would look as if it had
  // replaced that word.
  const observed = node.observe();
  await two.typeLive(() => "bread");
  await settle();
  const live = { ...room.document.live, text: "Milk " };
  const after = { ...room.document, live, active: live };
  await node.updateDocument(room.document, after, room.history, room.deletedPinIds, observed);
  await settle(10);
  // One blank more than was typed: five letters of "bread", five of "Milk " with its own blank,
  // and one that parts the two.
  expect([...one.text].sort().join("")).toBe([..."bread Milk "].sort().join(""));
  expect(two.text).toBe(one.text);
});

// Equal letters aren't the same letters. Each of the two has typed a word of its own, so both
// stay, and no further edit is needed before they show.
test("two who type the same word at once see both words right away, not only with the next letter", async () => {
  const [one, two] = createDesktops(2) as [Desktop, Desktop];
  one.connect(two);
  await Promise.all([one, two].map((desktop) => desktop.typeLive(() => "Milk")));
  await settle(10);
  expect([one.text, two.text]).toEqual(["Milk Milk", "Milk Milk"]);
});

const WORD = { start: 0, end: 4 };
const NOTHING: Letters = { ground: "", runs: Runs.of([]), seen: new Map() };
/**
 * A text that one author puts at the very beginning. With letters given, these stay behind the new
 * ones, but the value holds only the new text, so a caller who passes letters of a text that isn't
 * empty has to set the value himself.
 */
const begin = (text: string, name: string, letters = NOTHING) => ({
  value: { text, attachments: [] },
  letters: writeLetters(letters, [{ start: 0, end: 0, nextStart: 0, nextEnd: text.length }], name),
  formatted: {},
});

test("what two begin in an empty note is one text, also when only one of them knew that it was there", () => {
  // The letters of an empty note that is already known. One text begins from these and the other
  // from nothing at all, and that difference must not show in the result.
  const empty = readLetters({ actor: "seed", counter: 1, value: { text: "" } }, "note");
  const known = begin("Milk", "1 one", empty);
  const unknown = begin("Eggs", "1 two");
  // Joined both ways round, as each computer holds its own text first. Two results would leave the
  // group with different texts.
  expect(joinVersions(known, unknown)?.value.text).toBe("Milk Eggs");
  expect(joinVersions(unknown, known)?.value.text).toBe("Milk Eggs");
});

test("letters that two computers have in another order come to one, whoever joins them", () => {
  const [one, two] = [begin("Milk", "1 one"), begin("Eggs", "1 two")];
  // Both computers have the same eight letters under the same names, one as "MilkEggs" and the
  // other as "EggsMilk".
  const stand = (first: typeof one, last: typeof one) => ({
    value: { text: first.value.text + last.value.text, attachments: [] },
    letters: {
      ground: "",
      runs: first.letters.runs.concat(last.letters.runs),
      seen: new Map([...one.letters.seen, ...two.letters.seen]),
    },
    formatted: {},
  });
  const [left, right] = [stand(one, two), stand(two, one)];
  // Which order wins is left open. What counts is that both sides of the join choose the same one.
  expect(joinVersions(left, right)?.value).toEqual(joinVersions(right, left)?.value);
});

test("of a text that has the same blank twice, as after others have moved a word, nothing is lost when two write on", () => {
  const write = (text: string, at: number, name: string) => {
    const run = (author: string, first: number, length: number) => ({ author, first, length });
    // Together the runs spell "Milk Eggs Rice". The blank with number 4 of "1 one+" stands there
    // twice, behind "Milk" and behind "Eggs", so a name alone doesn't tell the place of a letter
    // here.
    const runs = Runs.of([
      run("1 one", 0, 4),
      run("1 one+", 4, 1),
      run("1 one", 4, 4),
      run("1 one+", 4, 1),
      run("1 one", 8, 4),
    ]);
    // One letter is put in at the given place: the 2 at 5, in front of "Eggs", and the exclamation
    // mark at 14, behind the last letter.
    const change = { start: at, end: at, nextStart: at, nextEnd: at + 1 };
    const letters = writeLetters({ ground: "", runs, seen: findSeen(runs) }, [change], name);
    return { value: { text, attachments: [] }, letters, formatted: {} };
  };
  const one = write("Milk 2Eggs Rice", 5, "2 one");
  const two = write("Milk Eggs Rice!", 14, "2 two");
  expect(joinVersions(one, two)?.value.text).toBe("Milk 2Eggs Rice!");
  expect(joinVersions(two, one)?.value.text).toBe("Milk 2Eggs Rice!");
});

// The first half of the word is by "1 one" and the second half by "3 three". The third writer, "2
// two", comes between them by name, so an order by names alone would give "Mi", "Eggs", "lk".
test("a word that two have written together stays whole beside what a third one writes in the same place", () => {
  const end = begin("lk", "3 three");
  const word = begin("Mi", "1 one", end.letters);
  // The letters already cover both halves, as "Mi" was put in front of "lk". Only the text has to
  // be completed to match them.
  const whole = { ...word, value: { text: "Milk", attachments: [] } };
  const other = begin("Eggs", "2 two");
  expect(joinVersions(whole, other)?.value.text).toBe("Milk Eggs");
  expect(joinVersions(other, whole)?.value.text).toBe("Milk Eggs");
});

test("who goes on with a word under another name stays with it, though somebody else has written behind it", () => {
  const word = begin("T", "1 one");
  // The letters 1 and 2, "ea", are put in behind the T under a second name of the same person.
  const place = { start: 1, end: 1, nextStart: 1, nextEnd: 3 };
  const whole = {
    value: { text: "Tea", attachments: [] },
    letters: writeLetters(word.letters, [place], "3 one"),
    formatted: {},
  };
  // The other side knows only the T and has already joined "Eggs" to it. Both "ea" and " Eggs" now
  // follow the same letter, and the end of the word has to come first.
  const other = joinVersions(word, begin("Eggs", "2 two"))!;
  expect(other.value.text).toBe("T Eggs");
  expect(joinVersions(whole, other)?.value.text).toBe("Tea Eggs");
  expect(joinVersions(other, whole)?.value.text).toBe("Tea Eggs");
});

// The live note is empty when both go on, yet each types the old text again with something added.
// Desktop finds "Milk" among the earlier live texts and takes over the names of its letters, so
// both sides mean the same four letters and the join has them once.
test("two who write on in a live note that was cleared bring its text into the next one once", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  one.connect(two);
  await settle();
  await one.delete("live");
  await settle();
  await Promise.all([one.typeLive(() => "Milk, bread"), two.typeLive(() => "2 Milk")]);
  await settle(10);
  expect([one.text, two.text]).toEqual(["2 Milk, bread", "2 Milk, bread"]);
});

test("two who go on with it in live notes of their own have its text once as soon as they hear of each other", async () => {
  const desktops = createDesktops(2, "Milk") as [Desktop, Desktop];
  for (const [index, desktop] of desktops.entries()) {
    await desktop.delete("live");
    // The next live note gets an id of its own on each computer, so at the link two different
    // notes meet that share only the letters of "Milk".
    await desktop.edit((document) => {
      const text = ["Milk, bread", "2 Milk"][index]!;
      const live = { ...document.live, id: `next${index}`, text };
      return { ...document, live, active: live };
    });
  }
  const [one, two] = desktops;
  one.connect(two);
  // Letters that are typed in that moment stay with the others.
  await Promise.all([one.typeLive((text) => `${text}!`), two.typeLive((text) => text.replace("2", "3"))]);
  await settle(10);
  for (const { node } of desktops) {
    const { document, history } = node.view;
    // Everything is in the live note: the 3 that took the place of the 2, the common word once and
    // both endings. Neither of the two notes is left over as a pin or in the history.
    expect([document.live.text, document.pins, history]).toEqual(["3 Milk, bread!", [], []]);
  }
});

test.each([0, 1])(
  "where computer %i has saved the one it went on in, that has the text of both, and the live note is empty",
  async (saver) => {
    const desktops = createDesktops(3, "Milk") as [Desktop, Desktop, Desktop];
    // The third computer takes no part in this. It still has the first "Milk" when the links come,
    // and it is linked only to the second, so what the first one did reaches it through that one.
    for (const [index, desktop] of desktops.slice(0, 2).entries()) {
      await desktop.delete("live");
      await desktop.edit((document) => {
        const live = { ...document.live, id: `next${index}`, text: ["Milk, bread", "2 Milk"][index]! };
        return { ...document, live, active: live };
      });
    }
    // The note that he went on in becomes a pin under its own id, and an empty note takes its
    // place. The other one is still writing in his live note.
    await desktops[saver]!.edit((document) => {
      const live = emptyNote("empty");
      return { ...document, live, active: live, pins: [document.live] };
    });
    const [one, two, three] = desktops;
    one.connect(two);
    two.connect(three);
    // Letters that are typed in that moment aren't lost.
    await desktops[1 - saver]!.typeLive((text) => `${text}!`);
    await settle(10);
    for (const { node } of desktops) {
      const { document, history } = node.view;
      const texts = [document.live, ...document.pins].map(({ id, text }) => [id, text]);
      // The text of both gathers in the pin that was saved, and the live note stays empty. When
      // computer 0 has saved, the exclamation mark was typed right behind "2 Milk", and it still
      // ends up behind ", bread".
      expect([texts.slice(1), document.live.text, history]).toEqual([
        [[`next${saver}`, "2 Milk, bread!"]],
        "",
        [],
      ]);
    }
  },
);

test("where both have saved the ones they went on in, one pin stays, also with what is typed in that moment", async () => {
  const desktops = createDesktops(2, "Milk") as [Desktop, Desktop];
  for (const [index, desktop] of desktops.entries()) {
    await desktop.delete("live");
    const text = ["Milk, bread", "2 Milk"][index]!;
    // Here the text goes straight into a pin and the live note stays empty. Desktop gives new pins
    // the letters of the cleared text in the same way as live notes.
    await desktop.edit((document) => ({ ...document, pins: [emptyNote(`next${index}`, { text })] }));
  }
  const [one, two] = desktops;
  one.connect(two);
  // Nobody waits between the link and these edits, so each types in his own pin while the two pins
  // are being made into one.
  await Promise.all([one.type("next0", (text) => `${text}!`), two.type("next1", (text) => `1 or ${text}`)]);
  await settle(10);
  for (const { node } of desktops) {
    const { document, history } = node.view;
    // The pin "next0" stays on both computers. What was typed into "next1" has moved over to it,
    // so nothing is written into a pin that is gone.
    expect([document.pins.map(({ id, text }) => [id, text]), history]).toEqual([
      [["next0", "1 or 2 Milk, bread!"]],
      [],
    ]);
  }
});

test("two live notes in which earlier versions gave different letters one name stay two", async () => {
  const desktops = createDesktops(2) as [Desktop, Desktop];
  for (const [index, { node }] of desktops.entries()) {
    const { document } = node.view;
    const live = emptyNote(`next${index}`, { text: ["Milk", "Bread"][index]! });
    // Both notes use the author "1:window one" and count from 0: up to 3 for "Milk" and up to 4
    // for "Bread". By names the first four letters would be the same, though they are different
    // ones.
    const runs = Runs.of([{ author: "1:window one", first: 0, length: live.text.length }]);
    const letters = { ground: "", runs, seen: new Map([["1:window one", live.text.length - 1]]) };
    const after = { ...document, live, active: live };
    // Goes past Desktop.edit, which would have given the letters names with the fingerprint of
    // each computer.
    await node.updateDocument(document, after, [], [], node.observe(), new Map([[live.id, letters]]));
  }
  desktops[0].connect(desktops[1]);
  await settle(10);
  for (const { node } of desktops) {
    const { live, pins } = node.view.document;
    // Neither word takes in letters of the other. Sorted, as it doesn't matter which of the two
    // stays the live note.
    expect([live, ...pins].map(({ text }) => text).sort()).toEqual(["Bread", "Milk"]);
  }
});

test("the same when one of them was killed in between", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  const [link] = one.connect(two);
  await settle();
  await one.delete("live");
  await settle();
  link.close();
  // Only the node is made anew from the disk. The desktop still remembers the earlier live texts,
  // so it can name the letters of "Milk" as before.
  two.start();
  one.connect(two);
  await Promise.all([one.typeLive(() => "Milk, bread"), two.typeLive(() => "2 Milk")]);
  await settle(10);
  expect([one.text, two.text]).toEqual(["2 Milk, bread", "2 Milk, bread"]);
});

// Each row has what the first computer changes, what the second one changes, and what the second
// one types. Both change the same attachment at once, but different fields of it, and the end of
// the upload must not bring back the old width.
test.each<[string, Partial<Attachment>, Partial<Attachment>, string]>([
  ["its upload ends", { uploadingDeviceId: undefined }, { displayWidth: 0.2 }, ""],
  ["its upload ends, and somebody writes", { uploadingDeviceId: undefined, displayWidth: 0.2 }, {}, "x"],
])("a picture keeps its new size when at the same moment %s", async (_, ours, theirs, written) => {
  const [one, two] = createDesktops(2) as [Desktop, Desktop];
  const change = (desktop: Desktop, fields: Partial<Attachment>, more = "") =>
    desktop.edit((document) => {
      const { text, attachments } = document.live;
      const [attachment] = attachments;
      // Going through JSON drops a field that is undefined. The end of an upload thus leaves an
      // attachment without that field.
      const changed = JSON.parse(JSON.stringify({ ...(attachment ?? asset()), ...fields }));
      // The placeholder is what the text needs for the picture. It is put in once, with the first
      // edit, and later edits keep the text that is there.
      const live = { ...document.live, text: (text || MEDIA_PLACEHOLDER) + more, attachments: [changed] };
      return { ...document, live, active: live };
    });
  one.connect(two);
  await change(one, { displayWidth: 0.5, uploadingDeviceId: "pc0" });
  await settle();
  await Promise.all([change(one, ours), change(two, theirs, written)]);
  await settle(10);
  for (const { node } of [one, two])
    expect(node.view.document.live.attachments).toEqual([asset({ displayWidth: 0.2 })]);
});

test("a picture keeps its new size also in a text that several computers have joined", async () => {
  const [one, two] = createDesktops(2) as [Desktop, Desktop];
  const resize = (displayWidth: number) =>
    one.edit((document) => {
      const { text } = document.live;
      const live = {
        ...document.live,
        text: text || MEDIA_PLACEHOLDER,
        attachments: [asset({ displayWidth })],
      };
      return { ...document, live, active: live };
    });
  one.connect(two);
  await resize(0.5);
  await settle();
  // First makes the text one that has been joined from two writers. Only then is the picture
  // changed, by one computer alone and with nothing at the same moment.
  await Promise.all([one.typeLive((text) => `${text}a`), two.typeLive((text) => `${text}b`)]);
  await settle(10);
  await resize(0.2);
  await settle(10);
  // The width was 0.5 in both of the texts that were joined, and the later 0.2 has to win over
  // either.
  for (const { node } of [one, two])
    expect(node.view.document.live.attachments).toEqual([asset({ displayWidth: 0.2 })]);
});

// Two ways lead to the same end. In the first the group itself takes the cleared note up again and
// then joins the other group; in the second the groups are joined first and the writer comes
// later.
test("who writes on in a note that a timer has cleared has it once, whether his group joins another one before or after", () => {
  const begun = createGroupDocumentReplica("theirs", documentOf(emptyNote("live", { text: "Milk" })));
  const { document } = materializeGroupDocumentReplica(begun);
  const write = (live: NuvrelNote, autoClearDeadline: number | null) => ({
    ...document,
    active: live,
    live,
    autoClearSeconds: 15 as const,
    autoClearDeadline,
  });
  const typed = write({ ...document.live, text: "Milk tea" }, 30_000);
  // Both edits start from the same document: one adds " tea", the other empties the note by its
  // timer and puts "Milk" in the history. Neither has seen the other.
  const written = updateGroupDocumentReplica(begun, "writer", document, typed);
  const timer = { autoClearSeconds: 15, deletionReason: "timer" } as const;
  const entry = { ...createManualDeleteHistoryEntry(document.live, "default", 1), ...timer };
  const emptied = write(emptyNote("live"), null);
  const cleared = updateGroupDocumentReplica(begun, "timer", document, emptied, [entry], ["live"]);

  const others = createGroupDocumentReplica("ours", documentOf(emptyNote("other", { text: "Eggs" })));
  const join = (state: typeof begun) => importGroupDocumentReplicas("ours", [others, state]).state;
  // Carries the writing on in a merged document, given the side that wrote and the side that
  // cleared.
  const goOn = (joined: typeof begun, side: typeof begun, other: typeof begun) => {
    const writer = new DocumentWriter(joined, `computer of ${joined.groupId}`);
    continueClearedNote(writer, side, other, 1000, "theirs");
    return writer.document;
  };
  const before = join(goOn(mergeGroupDocumentReplicas(written, cleared), written, cleared));
  // The text of the late writer is first put over into the group "ours", as the documents that it
  // is compared with already belong to that one.
  const { state: late } = forkGroupDocumentReplica(written, "ours");
  const after = goOn(join(mergeGroupDocumentReplicas(written, cleared)), late, join(cleared));
  // The third state is the merge of both results. If the two ways had left the text under
  // different ids or letters, "Milk tea" would be there twice.
  for (const state of [before, after, mergeGroupDocumentReplicas(before, after)]) {
    const { live, pins } = materializeGroupDocumentReplica(state).document;
    expect([live, ...pins].map(({ text }) => text)).toEqual(["Eggs", "Milk tea"]);
  }
});

// Writes through the nodes, with no letters handed in, so the node has to name them itself. If it
// gave a name again that an older text already uses, two different letters would be taken for one
// when the last computer comes.
test("in a note that goes on after a clearing, a member without a room gives no name twice", async () => {
  const [phone, late, timer, writer] = createDesktops(4, "", () => 1000) as [Desktop, ...Desktop[]];
  const write = ({ node }: Desktop, text: string, autoClearDeadline: number) => {
    const { document } = node.view;
    const live = { ...document.live, text };
    const after = { ...document, active: live, live, autoClearSeconds: 15, autoClearDeadline } as const;
    return node.updateDocument(document, after, [], []);
  };
  // In the order writer, late, timer, so links[0] is the one to the writer.
  const links = [writer, late, timer].map((other) => phone.connect(other!)[0]);
  await write(phone, "a", 2000);
  await settle(10);
  // From here on the writer doesn't hear of the b. He knows "a", while the two others know "ab".
  links[0]!.close();
  await write(phone, "ab", 3000);
  await settle(10);
  for (const link of links) link.close();
  // Now everybody is apart: the writer puts an A in front of "a", the late one a c behind "ab",
  // and the timer clears the "ab" that it knows.
  await write(writer!, "Aa", 4000);
  await write(late!, "abc", 5000);
  const { document } = timer!.node.view;
  const reason = {
    id: createAutoDeleteEntryId("live", 1),
    autoClearSeconds: 15,
    deletionReason: "timer",
  } as const;
  const cleared = { ...createManualDeleteHistoryEntry(document.live, "default", 1), ...reason };
  const live = emptyNote("live");
  await timer!.node.updateDocument(document, { ...document, active: live, live }, [cleared], ["live"]);
  // The phone first hears of the clearing and then of the writer who goes on, and it types its y
  // into what comes of that. The late one, who knows nothing of either, comes last.
  for (const other of [timer, writer]) {
    phone.connect(other!);
    await settle(10);
  }
  await write(phone, `${phone.text}y`, 6000);
  phone.connect(late!);
  await settle(10);
  // Each of the five letters once, in any order. Sorting brings blanks that were put between words
  // to the front, where trim() takes them away.
  expect([...phone.text].sort().join("").trim()).toBe("Aabcy");
});

test("a note that one saves while the timer clears it is in the history when the board is full, also if that was emptied", () => {
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => emptyNote(`pin${index}`, { text: "Tea" }));
  const live = emptyNote("live", { text: "Milk", createdAt: 1 });
  // Without the first pin, so one place is free on the board.
  const begun = createGroupDocumentReplica("group", documentOf(live, pins.slice(1)));
  const { document } = materializeGroupDocumentReplica(begun);
  const next = emptyNote("next");
  // The one who saves puts the live note in the last free place.
  const saving = { ...document, active: next, live: next, pins: [...document.pins, document.live] };
  const saved = updateGroupDocumentReplica(begun, "writer", document, saving);
  const id = createAutoDeleteEntryId(live.id, 1);
  const timer = { id, autoClearSeconds: 15, deletionReason: "timer" } as const;
  const entry = { ...createManualDeleteHistoryEntry(document.live, "default", 1), ...timer };
  // The other side fills that same place with the first pin and clears the live note. Merged,
  // there is one note more than the board can hold.
  const clearing = { ...document, active: next, live: next, pins };
  const cleared = updateGroupDocumentReplica(begun, "timer", document, clearing, [entry], ["live"]);
  // The same with the history emptied afterwards. The entry of the timer is then no longer there
  // to be found, and the saved note still has to get into the history.
  const emptied = updateGroupDocumentReplica(cleared, "timer", clearing, clearing, [], ["live"]);
  for (const other of [cleared, emptied]) {
    const writer = new DocumentWriter(mergeGroupDocumentReplicas(saved, other), "computer");
    keepSavedNotes(writer, saved, other);
    const { history } = materializeGroupDocumentReplica(writer.document);
    expect(history.map(({ note }) => note.text)).toEqual(["Milk"]);
  }
});

test("a text that comes back after every clearing leaves no more behind each time", async () => {
  const [one] = createDesktops(1, "Milk") as [Desktop];
  let text = "Milk";
  const findAuthors = async (clearings: number) => {
    for (let count = 0; count < clearings; count++) {
      await one.delete(one.room.document.live.id);
      // The text moves on by one letter each time: "Milk", "ilkl", "lklm", "klmn". Most of it
      // comes back after the clearing, but never all of it.
      text = text.slice(1) + String.fromCharCode(text.charCodeAt(3) + 1);
      await one.typeLive(() => text);
    }
    const notes = Object.values(one.node.state!.document.notes);
    // The length of this text stands for how many author names the letters carry. Notes whose
    // letters aren't stored add next to nothing.
    return JSON.stringify(notes.flatMap(({ content }) => content.map(({ letters }) => letters?.authors)));
  };
  const few = await findAuthors(10);
  // Goes on where the first ten clearings ended, as the desktop and the text are the same. Twice
  // as many clearings may make the names at most a tenth longer; if each left a name behind, it
  // would be far more.
  const many = await findAuthors(10);
  expect(many.length).toBeLessThan(few.length * 1.1);
});

test("a member that claims to have read letters without end stops nobody from writing with others", async () => {
  const [one, forger] = createDesktops(2, "Milk") as [Desktop, Desktop];
  let [link] = one.connect(forger);
  await one.typeLive((text) => `${text}1`);
  await settle();
  link.close();
  // Raises the first number that is noted as seen to the largest whole number that counts exactly.
  // The rest of the stored state stays as it is, so only this claim is made up.
  const forged = JSON.stringify(forger.stored).replace(/"seen":\[\d+/, `"seen":[${Number.MAX_SAFE_INTEGER}`);
  forger.stored = JSON.parse(forged);
  // The node reads the disk when it starts, so the changed state has to be in place before.
  forger.start();
  [link] = one.connect(forger);
  await forger.typeLive((text) => `${text}2`);
  await settle();
  link.close();
  // Both write once more while apart. The letters 3 and 4 are new, though the claim says that far
  // more has been read already, so they must not be taken for letters that were seen and erased.
  await one.typeLive((text) => `${text}3`);
  await forger.typeLive((text) => `4${text}`);
  one.connect(forger);
  await settle(10);
  // One text with all four digits and no second note beside it.
  expect([one.text, one.node.view.document.pins]).toEqual(["4Milk123", []]);
});

test("a member that brings a full board of pins of one age holds nobody up", () => {
  // All pins have the same time, so their age can't tell them apart. Their texts are all
  // different.
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) =>
    emptyNote(`pin${index}`, { text: `${index}.`, createdAt: 1 }),
  );
  const create = (pins: NuvrelNote[]) =>
    createGroupDocumentReplica("group", documentOf(emptyNote("live"), pins));
  const [known, brought] = [create([]), create(pins)];
  const writer = new DocumentWriter(brought, "computer");
  const start = performance.now();
  joinSamePins(writer, [known, brought]);
  expect(performance.now() - start).toBeLessThan(3000);
  // No two pins are the same, so nothing is to be written. toBe checks that it is still the very
  // same object, not just an equal one.
  expect(writer.document).toBe(brought);
});

test("a member that claims that hundreds have typed in every pin holds nobody up who saves one", () => {
  const authors = Array.from({ length: 300 }, (_, index) => `a ${index}`);
  const letters = { ground: "", authors, seen: [0, -1, ...authors.map(() => 0)], runs: [0, 0, 1] };
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => emptyNote(`pin${index}`, { text: "x" }));
  const saved = createGroupDocumentReplica("group", documentOf(emptyNote("live"), pins));
  const notes = Object.entries(saved.notes).map(([id, note]) => {
    // Every note but the last pin gets letters with 300 authors, which are the same ones each
    // time. Together with the text "x", which all pins have, this makes each pin look like a
    // relative of the others.
    const content = note.content.map((version) => (id === "pin999" ? version : { ...version, letters }));
    return [id, { ...note, content }] as const;
  });
  // Leaves out the last pin. The first document is thus the board before it was saved, and the
  // second one the board with it.
  const { pin999: _, ...others } = Object.fromEntries(notes);
  const writer = new DocumentWriter({ ...saved, notes: Object.fromEntries(notes) }, "computer");
  const { document } = writer;
  const start = performance.now();
  joinSamePins(writer, [{ ...saved, notes: others }, document]);
  expect(performance.now() - start).toBeLessThan(3000);
  // However alike the pins look, none is joined and nothing is written.
  expect(writer.document).toBe(document);
});

test("nor does a member that claims that a thousand pins were live notes once, and that hundreds have typed in each", () => {
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => emptyNote(`pin${index}`, { text: "x" }));
  const saved = createGroupDocumentReplica("group", documentOf(emptyNote("live"), pins));
  const notes = Object.entries(saved.notes).map(([id, note], at) => {
    // The names have the id of the note in them, so here no two notes share an author. The claim
    // is as large as it can be without any common letter.
    const authors = Array.from({ length: 300 }, (_, index) => `${id} ${index}`);
    const letters = { ground: "", authors, seen: [0, -1, ...authors.map(() => 0)], runs: [0, 0, 1] };
    const content = note.content.map((version) => (id === "live" ? version : { ...version, letters }));
    // Every second note is a pin and the others aren't. The live note isn't one either.
    const pinned = note.pinned.map((version) => ({ ...version, value: id !== "live" && at % 2 === 0 }));
    return [id, { ...note, content, pinned }] as const;
  });
  // flatMap drops the empty arrays, so what is left are the ids of the notes that aren't pinned,
  // the live note among them.
  const importedPinIds = notes.flatMap(([id, { pinned }]) => (pinned[0]!.value ? [] : id));
  const document = { ...saved, notes: Object.fromEntries(notes), importedPinIds };
  const writer = new DocumentWriter(document, "computer");
  const start = performance.now();
  joinContinuedNotes(writer, [document]);
  expect(performance.now() - start).toBeLessThan(3000);
  expect(writer.document).toBe(document);
});

test("nor does one that claims that 300,000 computers have formatted a text", () => {
  const begun = createGroupDocumentReplica("group", documentOf(emptyNote("live", { text: "x" })));
  const live = begun.notes.live!;
  const formatted = Object.fromEntries(Array.from({ length: 300_000 }, (_, index) => [`bold ${index}`, 1]));
  const letters = { ground: "", authors: [], seen: [0, -1], runs: [0, 0, 1] };
  const claimed = { ...live.content[0]!, letters: { ...letters, formatted } };
  const notes = { live: { ...live, content: [claimed] } };
  // The claim passes the check for a valid document, so the join below really has to cope with it.
  expect(isGroupDocumentReplicaState({ ...begun, notes })).toBe(true);
  const typed = { actor: "pc", counter: 1, value: { text: "y", attachments: [] }, letters };
  const start = performance.now();
  // Two texts that were begun apart, joined with a blank. The formatting that is claimed has
  // nothing to do with the y, and going through it must not take longer than a second.
  expect(joinContent({ ...live, content: [claimed, typed] }).joined.value.text).toBe("y x");
  expect(performance.now() - start).toBeLessThan(1000);
});

test("nor does one that claims that others wrote in 500 notes while they were deleted", () => {
  const entries = Array.from({ length: 500 }, (_, index) =>
    createManualDeleteHistoryEntry(emptyNote(`note${index}`, { text: `${index}.` }), "default", 1),
  );
  const begun = createGroupDocumentReplica("group", documentOf(emptyNote("live")), entries);
  const history = Object.entries(begun.history).map(([id, [version]]) => {
    const { value } = version!;
    // Each entry of the history gets a second text by somebody else, which has nothing in common
    // with the first.
    const other = { actor: "zz", counter: 1, value: { ...value, note: { ...value.note, text: "Tea" } } };
    return [id, [version!, other]] as const;
  });
  // The clock has to know the writer "zz" too, so that the document is valid, as the next line
  // checks.
  const claimed = { ...begun, clock: { ...begun.clock, zz: 1 }, history: Object.fromEntries(history) };
  expect(isGroupDocumentReplicaState(claimed)).toBe(true);
  const writer = new DocumentWriter(claimed, "computer");
  const start = performance.now();
  writer.joinHistory();
  expect(performance.now() - start).toBeLessThan(3000);
  // Both texts of each entry are kept, in entries of their own: 500 times 2.
  expect(Object.keys(writer.document.history).length).toBe(1000);
});

test("nor does one that claims that 8 people wrote in each of 300 notes; what a full board has no place for is all in the history", () => {
  const pins = Array.from({ length: 300 }, (_, index) => emptyNote(`note${index}`, { text: "Tea" }));
  const begun = createGroupDocumentReplica("group", documentOf(emptyNote("live"), pins));
  // 300 notes with 8 texts each are 2400 texts, more than the board has places for. The brackets
  // keep them apart in the search below: "<aaaaaaaa 1>" isn't found in "<aaaaaaaa 10>".
  const texts = pins.map((_, index) => Array.from("abcdefgh", (letter) => `<${letter.repeat(8)} ${index}>`));
  const notes = pins.map(({ id }, index) => {
    // Eight texts stand side by side in one note, by one actor and without letters, so nothing
    // shows which parts of them belong together.
    const content = texts[index]!.map((text, at) => {
      return { actor: "zz", counter: at + 1, value: { text, attachments: [] } };
    });
    return [id, { ...begun.notes[id]!, content }] as const;
  });
  const writer = new DocumentWriter(
    { ...begun, notes: { ...begun.notes, ...Object.fromEntries(notes) } },
    "computer",
  );
  const start = performance.now();
  joinWrittenTexts(writer);
  expect(performance.now() - start).toBeLessThan(3000);
  const { document, history } = materializeGroupDocumentReplica(writer.document);
  expect(document.pins).toHaveLength(MAX_SYNC_PINS);
  const shown = [...document.pins, ...history.map(({ note }) => note)].map(({ text }) => text).join(" ");
  // Looks on the board and in the history at once. A text may be in either, but it must not be
  // missing in both.
  expect(texts.flat().filter((text) => !shown.includes(text))).toEqual([]);
});

test("nor does who takes in a removed computer again that has deleted a whole board: all pins are back", () => {
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) =>
    emptyNote(`note${index}`, { text: `Tea ${index}`, createdAt: index }),
  );
  const live = emptyNote("live");
  const former = createGroupDocumentReplica("group", documentOf(live, pins));
  const deletedPinIds = pins.map(({ id }) => id).sort();
  // The document of the group has nothing but the live note left, and it names all pins as
  // deleted. The former document of the removed computer still has them.
  const writer = new DocumentWriter(
    { ...former, notes: { live: former.notes.live! }, deletedPinIds },
    "computer",
  );
  const start = performance.now();
  keepOwnNotes(writer, former);
  expect(performance.now() - start).toBeLessThan(3000);
  const { document } = materializeGroupDocumentReplica(writer.document);
  // Compared in order, so the pins are back in the places that they had. The times of the pins
  // rise with the index.
  expect(document.pins.map(({ text }) => text)).toEqual(pins.map(({ text }) => text));
});

test("a pin that comes back under the id that another one had takes nothing from that", () => {
  const pins = [
    emptyNote("pin", { text: "Milk" }),
    emptyNote(newNoteIds("pin").next().value, { text: "Tea" }),
  ];
  const former = createGroupDocumentReplica("group", documentOf(emptyNote("live"), pins));
  const writer = new DocumentWriter({ ...former, notes: { live: former.notes.live! } }, "computer");
  keepOwnNotes(writer, former);
  const { document } = materializeGroupDocumentReplica(writer.document);
  // Both texts are there. Had the ids met, one of the pins would have taken the place of the
  // other.
  expect(document.pins.map(({ text }) => text).sort()).toEqual(["Milk", "Tea"]);
});

// The two rounds differ only in the counters: in the first "Tea" has the higher one, in the second
// "Milk". If the higher counter won, computers could take turns in bringing their own text back.
test("of two texts that can't be joined the same one stays, however often either was written: no computer writes its own again", () => {
  const begun = createGroupDocumentReplica("group", documentOf(emptyNote("live")));
  const texts = [
    [1, 2],
    [2, 1],
  ].map((counters) => {
    const content = ["Milk", "Tea"].map((text, index) => {
      return { actor: `pc${index}`, counter: counters[index]!, value: { text, attachments: [] } };
    });
    const notes = { live: { ...begun.notes.live!, content } };
    const writer = new DocumentWriter({ ...begun, notes }, "computer");
    joinWrittenTexts(writer);
    const { live, pins } = materializeGroupDocumentReplica(writer.document).document;
    return [live, ...pins].map(({ text }) => text);
  });
  // "Milk" stays in the live note both times, and "Tea" becomes a pin instead of being lost.
  expect(texts).toEqual([
    ["Milk", "Tea"],
    ["Milk", "Tea"],
  ]);
});

// Each row sets its format with true and takes it away with false. All three go through the same
// course below.
test.each<[string, (text: string, richText: RichText | undefined, isOn: boolean) => RichText]>([
  ["bold", (text, known, bold) => setRichTextMarks(text, known, WORD, { bold })],
  ["a colour", (text, known, isOn) => setRichTextColor(text, known, WORD, isOn ? "red" : null)],
  ["an alignment", (text, known, isOn) => setRichTextAlignment(text, known, WORD, isOn ? "center" : "left")],
])("%s that one takes away doesn't come back with what others were typing", async (_, format) => {
  const desktops = createDesktops(3, "Milk") as [Desktop, Desktop, Desktop];
  const [one, two, three] = desktops;
  const links = [one.connect(two)[0], one.connect(three)[0]];
  // The italic of the first letter is never touched again, so it shows that only the one format
  // goes.
  await one.format((text, known) => setRichTextMarks(text, known, { start: 0, end: 1 }, { italic: true }));
  await one.format((text, known) => format(text, known, true));
  await settle(10);
  for (const link of links) link.close();
  // Two and three type while the format is still on for them, and the first computer takes it away
  // without knowing of their letters.
  for (const letter of "ab") await two.typeLive((text) => text + letter);
  await three.typeLive((text) => `${text}c`);
  await one.format((text, known) => format(text, known, false));
  // These two meet first. They make a joined text that still has the format, and the first
  // computer, which has removed it, comes only after that.
  two.connect(three);
  await settle(10);
  one.connect(three);
  await settle(10);
  for (const { node } of desktops) {
    const { text, richText } = node.view.document.live;
    // Every letter once, and the blank that parts "ab" from "c".
    expect([...text].sort().join("")).toBe(" Milkabc".split("").sort().join(""));
    // Only the italic of the first letter is left. For the alignment, "left" leaves no paragraph
    // behind.
    expect(richText).toEqual({
      version: 1,
      ranges: [{ start: 0, end: 1, marks: { italic: true } }],
      paragraphs: [],
    });
  }
});

test("of two who format the same word at once, each changes only the settings that he has touched", async () => {
  const desktops = createDesktops(2, "Milk") as [Desktop, Desktop];
  const [one, two] = desktops;
  const link = one.connect(two)[0];
  await one.format((text, known) => setRichTextMarks(text, known, WORD, { bold: true, underline: true }));
  await settle(10);
  link.close();
  // Both start from a word that is bold and underlined. One takes away the bold; the other makes
  // it red and takes away the underline. Each still has the setting that the other one has
  // removed.
  await one.format((text, known) => setRichTextMarks(text, known, WORD, { bold: false }));
  await two.format((text, known) => setRichTextColor(text, known, WORD, "red"));
  await two.format((text, known) => setRichTextMarks(text, known, WORD, { underline: false }));
  one.connect(two);
  await settle(10);
  // Bold and underline are both gone and the red is there. If the formatting of one side were
  // taken as a whole, one of the removed settings would be back.
  for (const { node } of desktops)
    expect(node.view.document.live.richText?.ranges).toEqual([{ ...WORD, marks: { color: "red" } }]);
});

test("what was bold before there was a group, and one makes plain, stays plain while another types", async () => {
  const richText = setRichTextMarks("Milk", undefined, WORD, { bold: true });
  const document = documentOf(emptyNote("live", { text: "Milk", richText }));
  // The formatting is part of the document from which the group is made, so no edit within the
  // group has ever set it. Taking it away is the first thing that the group sees of it.
  const desktops = createGroupStates(2, document).map((state, index) => new Desktop(index, state));
  const [one, two] = desktops as [Desktop, Desktop];
  await one.format((text, known) => setRichTextMarks(text, known, WORD, { bold: false }));
  await two.typeLive((text) => `${text}!`);
  one.connect(two);
  await settle(10);
  for (const { node } of desktops) {
    const { text, richText } = node.view.document.live;
    // No formatting at all is left, not an empty list of it.
    expect([text, richText]).toEqual(["Milk!", undefined]);
  }
});

test("what one makes plain stays plain while another types also in a pin that has stayed under another id", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  const links = [one.connect(two)[0]];
  await one.format((text, known) => setRichTextMarks(text, known, WORD, { bold: true }));
  await settle(10);
  links[0]!.close();
  await one.delete("live");
  // The other one writes on in the live note without knowing that it has been deleted. When they
  // meet, his text stays as a pin, and that is the note with the other id.
  await two.typeLive((text) => `${text}, tea`);
  links.push(one.connect(two)[0]);
  await settle(10);
  links[1]!.close();
  // The id is read from the room, as the note has only got it in the join.
  const { id } = one.room.document.pins[0]!;
  // Takes the bold from the whole pin, with the part that the other one added, while he types one
  // more letter in it. He still has the bold text.
  await one.edit((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({
      ...pin,
      richText: setRichTextMarks(pin.text, pin.richText, { start: 0, end: pin.text.length }, { bold: false }),
    })),
  }));
  await two.type(id, (text) => `${text}!`);
  one.connect(two);
  await settle(10);
  // A pin without formatting and one with an empty list are both right here.
  for (const { node } of [one, two])
    expect(node.view.document.pins.map(({ text, richText }) => [text, richText?.ranges ?? []])).toEqual([
      ["Milk, tea!", []],
    ]);
});

test("a live note that somebody deletes without having seen what others wrote there stays as a pin", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  one.connect(two);
  await settle();
  const { room, node } = one;
  // Remembers what was known before ", bread" came. The deletion below is given this and not the
  // present state, so it can't cover letters that nobody here had seen.
  const observed = node.observe();
  await two.typeLive((text) => `${text}, bread`);
  await settle();
  const live = { ...room.document.live, id: "next", text: "" };
  const after = { ...room.document, live, active: live };
  // The node has the longer text by now, but the document that is handed in as the one before
  // still says "Milk".
  await node.updateDocument(room.document, after, room.history, [room.document.live.id], observed);
  await settle(10);
  for (const { document } of [one.node.view, two.node.view])
    expect(document.pins.map(({ text }) => text)).toEqual(["Milk, bread"]);
});

test("words that an earlier version has left behind the text that is shown are there after the next start", async () => {
  const desktops = createDesktops(2, "Milk") as [Desktop, Desktop];
  await Promise.all(desktops.map((desktop, index) => desktop.typeLive((text) => text + "ab"[index])));
  const [one, two] = desktops;
  // Puts both texts side by side in what is stored, without a join of their letters. The start
  // that follows has to do that.
  one.stored = mergeGroupSyncStates(one.stored, two.stored, two);
  one.start();
  await settle();
  // Others get only what is stored: the next version may join them otherwise.
  expect([one.text, one.stored]).toEqual(["Milka b", one.node.state]);
  one.connect(two);
  await settle(10);
  expect(two.node.state).toEqual(one.node.state);
});

/** Two who parted are one group again. `change` comes on the first one while the pairing is still under way. */
async function pairAgain(
  computers: readonly [Computer, Computer],
  change?: (desktop: Desktop) => Promise<void>,
): Promise<[Desktop, Desktop]> {
  const [one, two] = computers;
  const pairing = { localMember: one.member, remoteMember: two.member };
  // The proposal is made from the states as they are now. What change() does afterwards isn't in
  // it, and the commit must not lose that.
  const proposal = prepareGroupSyncMerge(one.state, two.state, pairing, 30_000);
  const [host, guest] = computers.map(({ index, state }) => new Desktop(index, state)) as [Desktop, Desktop];
  await change?.(host);
  // Each side gets the same proposal, the member that it pairs with and the clock that the other
  // one had when the proposal was made. The link comes only after both have taken it in.
  await host.node.commitPairing(
    proposal,
    groupSyncMember(proposal, guest.deviceId),
    two.state.document.clock,
  );
  await guest.node.commitPairing(
    proposal,
    groupSyncMember(proposal, host.deviceId),
    one.state.document.clock,
  );
  host.connect(guest);
  await settle(10);
  return [host, guest];
}

test("what somebody wrote in the live note before he was removed is a pin when he comes back", async () => {
  const [one, two] = [new Computer(0), new Computer(1)];
  one.pair(two, 1000);
  const { live } = one.view.document;
  const written = { ...live, text: "Milk" };
  // Nothing of this is sent: the first computer has no idea of "Milk" when the two part.
  two.edit((document) => ({ ...document, live: written, active: written }));
  // Both note the removal of the second computer for themselves, as there is no link between them
  // here.
  for (const computer of [one, two]) {
    const control = removeGroupControlMember(computer.state.control, computer.member, two.member, "removal");
    computer.state = { ...computer.state, control };
  }
  two.startAlone(2000);
  // The others go on with another live note.
  const next = emptyNote("next");
  // The old live note is named as deleted in the group, so the written text can't simply return to
  // its place.
  one.edit((document) => ({ ...document, live: next, active: next }), [live.id]);

  for (const { node } of await pairAgain([one, two]))
    expect(node.view.document.pins.map(({ text }) => text)).toEqual(["Milk"]);
});

test("of pins that others have deleted, those in which a removed computer has written are there when it is back", async () => {
  const [one, two] = [new Computer(0), new Computer(1)];
  one.pair(two, 1000);
  const pins = ["Milk", "Tea"].map((text, index) => emptyNote(`pin${index}`, { text, createdAt: 1 }));
  one.edit((document) => ({ ...document, pins }));
  // The second computer gets both pins before it is removed, so it knows them as they were in the
  // group.
  two.receive(one);
  for (const computer of [one, two]) {
    const control = removeGroupControlMember(computer.state.control, computer.member, two.member, "removal");
    computer.state = { ...computer.state, control };
  }
  two.startAlone(2000);
  // Only "Milk" is changed. "Tea" stays as it was when the group still had it.
  two.edit((document) => ({
    ...document,
    pins: document.pins.map((pin) => (pin.text === "Milk" ? { ...pin, text: "Milk, bread" } : pin)),
  }));
  // Nothing of them is to be left.
  one.edit((document) => ({ ...document, pins: [] }));

  for (const { node } of await pairAgain([one, two])) {
    // The pin with new words is back. "Tea", in which nothing was written, stays deleted, and
    // neither leaves an entry in the history.
    expect(node.view.document.pins.map(({ text }) => text)).toEqual(["Milk, bread"]);
    expect(node.view.history).toEqual([]);
  }
});

test.each(["", "c"])(
  "what two wrote in a note before they parted is in it as soon as they have paired again (typed meanwhile: %j)",
  async (typed) => {
    const former = createDesktops(2, "Milk") as [Desktop, Desktop];
    // Both type in the same place while they aren't linked, so what they wrote meets for the first
    // time in the pairing.
    await Promise.all(former.map((desktop, index) => desktop.typeLive((text) => text + "ab"[index])));
    const [, removed] = former.map(({ stored, deviceId }) => groupSyncMember(stored, deviceId));
    const computers = former.map(({ deviceId, index, stored }) => {
      const author = groupSyncMember(stored, deviceId);
      const control = removeGroupControlMember(stored.control, author, removed!, "removal");
      // The stored text goes over into a Computer as it is, with only the membership changed. Both
      // then start alone, each with its own letter.
      const computer = new Computer(index, { ...stored, control });
      computer.startAlone(20_000);
      return computer;
    }) as [Computer, Computer];

    // The letter, if there is one, is typed between the proposal and its commit.
    const [host, guest] = await pairAgain(computers, (desktop) => desktop.typeLive((text) => text + typed));
    expect([...host.text].sort()).toEqual([...`Milka b${typed}`].sort());
    expect(guest.text).toBe(host.text);
  },
);

test.each([
  ["delete", {}],
  ["clear by their timers", { autoClearSeconds: 15, deletionReason: "timer" }],
] as const)("a note that two %s at once is in the history once, with all that either had", async (_, way) => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  const [link] = one.connect(two);
  await settle();
  link.close();
  await two.typeLive((text) => `${text}, bread`);
  for (const [index, { room, node }] of [one, two].entries()) {
    const { live } = room.document;
    const after = { ...room.document, live: { ...live, text: "" }, active: { ...live, text: "" } };
    // The second one deletes later in this loop but has the earlier time: 999, against 1000. His
    // note has the longer text, so the entry with the newest time isn't the one that has
    // everything.
    const entry = { ...createManualDeleteHistoryEntry(live, "default", 1000 - index), ...way };
    await node.updateDocument(room.document, after, [entry], [live.id]);
  }
  one.connect(two);
  await settle(10);
  // One entry with the longer text. The shorter "Milk" is contained in it and doesn't get an entry
  // of its own.
  for (const { history } of [one.node.view, two.node.view])
    expect(history.map((entry) => entry.note.text)).toEqual(["Milk, bread"]);
});

test.each(["times", "ids"])(
  "nor is it gone when computers that choose between its entries know other %s of them",
  async (difference) => {
    const desktops = createDesktops(4, "Milk") as [Desktop, Desktop, Desktop, Desktop];
    // The ids that these get in another group have the opposite order.
    const deletions = [
      { id: "e", deletedAt: 1 },
      { id: "f", deletedAt: 2 },
      { id: "e", deletedAt: 3 },
      { id: "f", deletedAt: 2 },
    ];
    for (const [index, { room, node }] of desktops.entries()) {
      const { live } = room.document;
      const after = { ...room.document, live: { ...live, text: "" }, active: { ...live, text: "" } };
      const entry = { ...createManualDeleteHistoryEntry(live, "default"), ...deletions[index] };
      await node.updateDocument(room.document, after, [entry], [live.id]);
    }
    const [one, two, three, four] = desktops;
    if (difference === "ids") {
      // Of two groups, the one with the first id goes on.
      const first = JSON.stringify(standaloneState(4)).replaceAll("local:pc4", "first");
      const newcomer = new Computer(4, JSON.parse(first));
      const pairing = { localMember: groupSyncMember(three.stored, "pc2"), remoteMember: newcomer.member };
      const proposal = prepareGroupSyncMerge(three.stored, newcomer.state, pairing, 20_000);
      // Only the third computer takes in the new member. The others hear of the changed group when
      // they are linked to it.
      await three.node.commitPairing(proposal, groupSyncMember(proposal, "pc4"));
    }
    // The pairs settle for themselves first, so each has already made its choice when the second
    // and the third meet.
    one.connect(two);
    three.connect(four);
    await settle(10);
    two.connect(three);
    await settle(10);
    // Once, and not gone: two choices that exclude each other would leave either nothing or two
    // entries.
    for (const { node } of desktops) expect(node.view.history.map(({ note }) => note.text)).toEqual(["Milk"]);
  },
);

test("what is written in a live note while another computer puts a new one in its place is a pin", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  // The old live note is only replaced. No id is named as deleted, so this isn't the case of
  // somebody deleting what he has read.
  await one.edit((document) => {
    const live = { ...document.live, id: "next", text: "" };
    return { ...document, live, active: live };
  });
  await two.typeLive((text) => `${text}, bread`);
  one.connect(two);
  await settle(10);
  for (const { document } of [one.node.view, two.node.view])
    expect([document.live.id, ...document.pins.map(({ text }) => text)]).toEqual(["next", "Milk, bread"]);
});

// The newest letters have the deadline 22,000 and the timer that fires knows only 21,000. At
// 20,000 the time of the newest letters isn't over, so the note stays with all of them. At 30,000
// it is over, so the note is cleared after all, but what goes into the history is the newest text
// and not the old one.
test.each([
  ["while somebody is writing them", 20_000, "Milk, bread!", []],
  ["only before their own time is over", 30_000, "!", ["Milk, bread"]],
])("a timer that hadn't heard of the newest letters clears no note %s", async (_, now, text, archived) => {
  const timer = { autoClearSeconds: 15, deletionReason: "timer" } as const;
  const [one, two, three] = createDesktops(3, "Milk", () => now) as Desktop[] as [Desktop, Desktop, Desktop];
  const links = [one.connect(two)[0], one.connect(three)[0]];
  // Each write moves it on by 1000: "Milk, " gets 21,000 and "Milk, bread" gets 22,000.
  let deadline = 20_000;
  const write = (desktop: Desktop, text: string) =>
    desktop.edit((document) => {
      const live = { ...document.live, text };
      deadline += 1000;
      return { ...document, live, active: live, autoClearSeconds: 15, autoClearDeadline: deadline };
    });
  await write(one, "Milk, ");
  await settle(10);
  for (const link of links) link.close();
  // Written after the cut, so the two others still have "Milk, " and its earlier deadline.
  await write(one, "Milk, bread");
  // Its own timer has run out.
  const { document } = two.room;
  const entry = {
    id: `auto-delete:${document.live.id}:21000`,
    note: document.live,
    deletedAt: 21_000,
    ...timer,
  };
  const live = emptyNote(document.live.id);
  const cleared = { ...document, live, active: live, autoClearDeadline: null };
  // Clears the note as this computer knows it, with an entry that has only "Milk, ". On its own it
  // is right to do so, and the empty text shows that it did.
  await two.node.updateDocument(document, cleared, [entry], [live.id]);
  expect(two.text).toBe("");
  three.connect(two);
  one.connect(two);
  one.connect(three);
  await settle(10);
  // Typed after everything has met. It joins the text in the first row, and in the second it
  // begins the emptied note.
  await one.typeLive((text) => `${text}!`);
  await settle(10);
  for (const desktop of [one, two, three]) {
    const { node } = desktop;
    expect(desktop.text).toBe(text);
    expect(node.view.history.map(({ note }) => note.text)).toEqual(archived);
    expect(node.view.document.pins).toEqual([]);
    expect(node.view.document.autoClearDeadline).not.toBeNull();
  }
});

test("own words that only a computer which is off by now had joined stay in sight", async () => {
  const [one, two, three] = createDesktops(3) as [Desktop, Desktop, Desktop];
  const [link] = one.connect(two);
  await one.typeLive(() => "Milk");
  await settle(10);
  await two.typeLive((text) => `${text}!`);
  await settle(10);
  // The second computer is gone for good. What it made of the empty note and the word "Milk" is
  // now known only through the first one.
  link.close();
  // The third has typed alone from the start and knows neither "Milk" nor the exclamation mark.
  for (const letter of "Bread") await three.typeLive((text) => text + letter);
  one.connect(three);
  await settle(10);
  expect([one.text, three.text]).toEqual(["Bread Milk!", "Bread Milk!"]);
});

test("a pin that somebody brings back under another id is there once, also for who is writing in it", async () => {
  const own = emptyNote("own-id", { text: "Milk", createdAt: 1 });
  const [state, returned] = createGroupStates(2, documentOf(emptyNote("live"), [own]));
  const imported = `group-note:${noteOrigin(state!.document.groupId, "own-id")}`;
  const one = new Desktop(0, state!);
  // The second computer has the same state, but with the other id in every place where the first
  // one has "own-id". It stands for somebody who has brought the pin back from another group.
  const two = new Desktop(1, JSON.parse(JSON.stringify(returned).replaceAll("own-id", imported)));
  await one.type("own-id", (text) => `${text}, bread`);
  await two.type(imported, (text) => `Tea, ${text}`);
  const { document } = one.room;
  // Taken while the own id is still in use. The edit further down rests on it, as if the person
  // were still writing in the pin that he sees.
  const observed = one.node.observe();
  one.connect(two);
  await settle(10);
  const pins = document.pins.map((pin) => ({ ...pin, text: `${pin.text}!` }));
  // The document that is handed in still has "own-id" and the text without "Tea, ". The
  // exclamation mark has to find its way into the pin that has come of both.
  await one.node.updateDocument(document, { ...document, pins }, [], [], observed);
  await settle(10);
  for (const { node } of [one, two]) {
    const { document, history } = node.view;
    expect([document.pins.map(({ text }) => text), history]).toEqual([["Tea, Milk, bread!"], []]);
  }
});

// The first two columns are what each adds to "Milk", and the last one is what is on the board
// then. If only one has written, his text stands for both pins. If both have written in the same
// place, two pins stay.
test.each([
  ["", "", ["Milk"]],
  ["", ", bread", ["Milk, bread"]],
  [", tea", "", ["Milk, tea"]],
  [", tea", ", bread", ["Milk, tea", "Milk, bread"]],
])(
  "a pin that two bring back at once under ids of their own, writing %j and %j, is there as %j",
  async (...typed) => {
    // Takes the last column off, so that typed holds one text for each computer. The row of the
    // table isn't changed by this, as typed is an array of its own.
    const texts = typed.pop();
    const desktops = createDesktops(2) as [Desktop, Desktop];
    for (const [index, desktop] of desktops.entries()) {
      const pin = emptyNote(`own${index}`, { text: "Milk", createdAt: 1 });
      await desktop.edit((document) => ({ ...document, pins: [pin] }));
      if (typed[index]) await desktop.type(pin.id, (text) => text + typed[index]);
    }
    desktops[0].connect(desktops[1]);
    await settle(10);
    for (const { node } of desktops) {
      const { document, history } = node.view;
      expect([document.pins.map(({ text }) => text), history]).toEqual([texts, []]);
    }
  },
);

test.each([0, 1])(
  "it stays on the board when computer %i writes in its own one at that moment",
  async (typer) => {
    const desktops = createDesktops(2) as [Desktop, Desktop];
    for (const [index, desktop] of desktops.entries()) {
      const pin = emptyNote(`own${index}`, { text: "Milk", createdAt: 1 });
      await desktop.edit((document) => ({ ...document, pins: [pin] }));
    }
    desktops[0].connect(desktops[1]);
    // Typed without waiting for the link, so it falls into the moment in which one of the two
    // equal pins gives way. It may be the one that is being written in.
    await desktops[typer]!.type(`own${typer}`, (text) => `${text}!`);
    await settle(10);
    for (const { node } of desktops)
      expect(node.view.document.pins.map(({ text }) => text)).toEqual(["Milk!"]);
  },
);

// The pins come with their full texts, and nothing was typed into a "Milk" that was there before.
// The two that differ meet first, and the plain one comes last: it adds nothing and must not push
// out either of them.
test("of a pin that three bring back at once nothing is lost when two have written in it", async () => {
  const desktops = createDesktops(3) as [Desktop, Desktop, Desktop];
  for (const [index, text] of ["Milk", "Milk, tea", "Milk, rice"].entries()) {
    const pin = emptyNote(`own${index}`, { text, createdAt: 1 });
    await desktops[index]!.edit((document) => ({ ...document, pins: [pin] }));
  }
  desktops[1].connect(desktops[2]);
  await settle(10);
  desktops[0].connect(desktops[1]);
  await settle(10);
  for (const { node } of desktops)
    expect(node.view.document.pins.map(({ text }) => text).sort()).toEqual(["Milk, rice", "Milk, tea"]);
});

test("a pin that three bring back at once has its text once, also when two have written in it", async () => {
  const desktops = createDesktops(3) as [Desktop, Desktop, Desktop];
  for (const [index, text] of ["Milk", "2 Milk", "Milk, tea"].entries()) {
    const pin = emptyNote(`own${index}`, { text: "Milk", createdAt: 1 });
    await desktops[index]!.edit((document) => ({ ...document, pins: [pin] }));
    // Here every pin begins as "Milk" and is changed afterwards. For the first computer the text
    // stays the same. The others write in different places, one in front and one behind, so all of
    // it fits into one pin.
    await desktops[index]!.type(pin.id, () => text);
  }
  desktops[0].connect(desktops[1]);
  desktops[0].connect(desktops[2]);
  desktops[1].connect(desktops[2]);
  // Three pins have to become one over three links, so there is more to and fro than with two.
  await settle(20);
  for (const { node } of desktops)
    expect(node.view.document.pins.map(({ text }) => text)).toEqual(["2 Milk, tea"]);
});

test("letters keep their names while their author still has the note under his own id", async () => {
  const [state] = createGroupStates(1, documentOf(emptyNote("own-id", { text: "Milk" })));
  const imported = `group-note:${noteOrigin(state!.document.groupId, "own-id")}`;
  // The state knows the note only under the long id, while the edit below still calls it "own-id".
  const desktop = new Desktop(0, JSON.parse(JSON.stringify(state).replaceAll("own-id", imported)));
  const { node, room } = desktop;
  const live = { ...room.document.live, id: "own-id" };
  const before = { ...room.document, live, active: live };
  const written = { ...live, text: "Milk!" };
  const after = { ...before, live: written, active: written };
  const change = { start: 4, end: 4, nextStart: 4, nextEnd: 5 };
  const author = "1:window one";
  // The letters come from the note under its long id and get one more, the exclamation mark at
  // place 4, under the name of a window.
  const letters = writeLetters(node.readLetters().get(imported)!, [change], author);
  await node.updateDocument(before, after, [], [], node.observe(), new Map([["own-id", letters]]));
  expect(desktop.text).toBe("Milk!");
  // The name is found under the long id, although the letters were handed in under the short one.
  // Had the node named the letter anew, the window would no longer know it as its own.
  expect([...node.readLetters().get(imported)!.seen.keys()]).toContain(author);
});

test.each([2, 3])(
  "on a full board, words in deleted pins that nobody else has seen are all there when %i computers meet again",
  async (count) => {
    const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) =>
      emptyNote(`pin${index}`, { text: "Tea", createdAt: index + 1 }),
    );
    const desktops = createGroupStates(count, documentOf(emptyNote("live"), pins)).map(
      (state, index) => new Desktop(index, state),
    );
    const [one, ...others] = desktops as [Desktop, ...Desktop[]];
    // The first of the others writes in the pins 0 to 13, the second in 7 to 20. Where there are
    // three computers, two have therefore written in the pins 7 to 13.
    const written = others.flatMap((desktop, place) =>
      pins.slice(place * 7, place * 7 + 14).map(({ id }) => ({ desktop, id, word: `${id} of ${place}` })),
    );
    for (const { desktop, id, word } of written) await desktop.type(id, (text) => `${text}, ${word}`);
    const deleted = pins.slice(0, 28);
    // Deletes the first 28 pins and puts as many new ones in their place. The board stays full, so
    // the written pins that come back have no room.
    await one.edit(
      (document) => ({
        ...document,
        pins: [
          ...document.pins.slice(28),
          ...deleted.map((pin) => ({ ...pin, id: `new ${pin.id}`, text: "Rice" })),
        ],
      }),
      deleted.map(({ id }) => id),
    );
    for (const [index, desktop] of desktops.entries())
      for (const other of desktops.slice(index + 1)) desktop.connect(other);
    await settle(40);
    for (const { node, errors } of desktops) {
      const { document, history } = node.view;
      const texts = [...document.pins, ...history.map(({ note }) => note)].map(({ text }) => text).join("\n");
      // The computers say that something had to go to the history.
      expect(errors).toContain(IS_IN_HISTORY);
      // A word that is there once splits the text into two parts. More or fewer parts mean that it
      // is doubled or lost, over the board and the history together.
      expect(written.filter(({ word }) => texts.split(word).length !== 2).map(({ word }) => word)).toEqual(
        [],
      );
      expect(document.pins.length).toBe(MAX_SYNC_PINS);
      // The board is full on each computer, and they also agree on which notes had to leave it.
      expect(node.state).toEqual(one.node.state);
    }
  },
  60_000,
);

test("on a full board, what somebody writes in a pin that another has deleted just then stays there, too", async () => {
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) =>
    emptyNote(`pin${index}`, { text: "Tea", createdAt: index + 1 }),
  );
  const [state] = createGroupStates(1, documentOf(emptyNote("live"), pins));
  const { node, errors } = new Desktop(0, state!);
  const observed = node.observe();
  const { document: before } = node.view;
  const [first, ...others] = before.pins;
  const added = emptyNote("new", { text: "Rice", createdAt: MAX_SYNC_PINS + 1 });
  // The place of the deleted pin is taken at once, so the board is full again before the next edit
  // comes.
  await node.updateDocument(before, { ...before, pins: [...others, added] }, [], [first!.id]);
  const written = { ...before, pins: [{ ...first!, text: "Tea, milk" }, ...others] };
  // Comes from somebody who still has the board from before: his document has the deleted pin and
  // lacks the new one. What he observed says that he knew of neither change.
  await node.updateDocument(before, written, [], [], observed);
  const { document, history } = node.view;
  // The pin in which he wrote is back in its first place. The new pin, which is the youngest, goes
  // to the history for it, and that is reported once.
  expect([document.pins.length, document.pins[0]!.text]).toEqual([MAX_SYNC_PINS, "Tea, milk"]);
  expect(history.map(({ note }) => note.text)).toEqual(["Rice"]);
  expect(errors).toEqual([IS_IN_HISTORY]);
});

test.each(["Milk", ""])(
  "who last saw a live note with %j keeps what he begins in the next one, though another has cleared that meanwhile",
  async (seen) => {
    const [one] = createDesktops(1, "Milk") as [Desktop];
    const { node } = one;
    const look = () => ({ observed: node.observe(), before: node.view.document });
    const first = look();
    await one.delete("live");
    // What the writer last saw: either the note before its first clearing or the empty one after
    // it. It has to be taken here, before "Eggs" is typed, so that in both rows he knows nothing
    // of that.
    const { observed, before } = seen === "" ? look() : first;
    const next = node.view.document.live;
    await one.typeLive(() => "Eggs");
    await one.delete(next.id);
    const live = { ...next, text: "Tea" };
    // He begins with "Tea" in a note that has been filled and cleared again since he looked. The
    // clearing was meant for "Eggs", so it must not take his word, which is now a pin.
    await node.updateDocument(before, { ...before, active: live, live }, [], ["live"], observed);
    expect(node.view.document.pins.map(({ text }) => text)).toEqual(["Tea"]);
  },
);

test("what somebody wrote in a pin that another has deleted isn't lost where the group has no space for it", async () => {
  const createPin = (id: string, createdAt: number) =>
    emptyNote(id, { text: "x".repeat(999_000), createdAt });
  // Fifteen pins of 999,000 letters are 14,985,000 letters. If the changed pin came back beside
  // the new one, there would be sixteen, with 15,984,000.
  const pins = Array.from({ length: 15 }, (_, index) => createPin(`pin${index}`, index + 1));
  const states = createGroupStates(2, documentOf(emptyNote("live"), pins));
  const [one, two] = states.map((state, index) => new Desktop(index, state)) as [Desktop, Desktop];
  const added = createPin("new", 16);
  await one.edit((document) => ({ ...document, pins: [...document.pins.slice(1), added] }), ["pin0"]);
  await two.type("pin0", (text) => `${text}, bread`);
  one.connect(two);
  await settle(10);
  // The writer himself still has his words, and he is told that something went wrong.
  expect(two.node.view.document.pins.some(({ text }) => text.endsWith(", bread"))).toBe(true);
  expect(two.errors.length).toBeGreaterThan(0);
});
