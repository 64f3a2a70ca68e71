/*
 * Checks that undo takes back a person's own change after somebody else has edited the same note.
 * Each simulated window edits its document at once, while messages pass through its line only when
 * hear() pumps them, so a test decides who knows what at each edit. The undo history is fed from
 * two sides: own edits in write() and changes noticed in hear(). All tests share one relay state
 * and one clock, but each works in a room of its own.
 */
import { caretAt } from "@vantorel/protocol";
import {
  EMPTY_HISTORY,
  recordChange,
  recordOthersChange,
  undoChange,
} from "@vantorel/renderer/screens/undo/noteHistory";
import { temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { RelayState } from "../../src/relayState.js";
import { changeRoom } from "../../src/rooms/changeRoom.js";
import { addRoom, createTestState } from "../support/context.js";
import { Line } from "../support/line.js";
import { WindowClient } from "../support/windowClient.js";
import { createWrittenDocument } from "../support/writer.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
/**
 * Relay and windows read this one counter. Only write() advances it, so a later edit carries a
 * higher updatedAt whoever makes it, and no test depends on real time.
 */
let now = 1;
beforeAll(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path, now: () => now });
});
afterAll(() => folder.remove());

/** A window with what its user can take back. */
class Person {
  readonly line: Line<WindowClient>;
  #history = EMPTY_HISTORY;
  /**
   * The note as the history last knew it. Both write() and hear() must update it, or an own edit
   * would later be recorded as somebody else's change.
   */
  #shown;

  constructor(room: ReturnType<typeof addRoom>, name: string) {
    this.line = new Line(relay, room, name, new WindowClient(name, () => now));
    this.#shown = this.note;
  }

  get note() {
    return this.line.window.document.live;
  }

  /** The caret is where "|" stands. */
  write(marked: string): void {
    // For "milk a|ab" the text becomes "milk aab" and the caret is recorded at 6, just behind the
    // typed letter.
    const before = this.note;
    const live = { ...before, text: marked.replace("|", ""), updatedAt: now++ };
    this.line.window.edit((document) => ({ ...document, active: live, live }));
    const record = { kind: "editing", selectionAfter: caretAt(marked.indexOf("|")) } as const;
    this.#history = recordChange(this.#history, { before, localAfter: live }, record);
    this.#shown = live;
  }

  /** Everything arrives, one message after the other. */
  async hear(): Promise<void> {
    while (!this.line.isQuiet) {
      await this.line.send();
      this.line.receive();
      const [before, localAfter] = [this.#shown, this.note];
      // Compares references, not texts: a message that left the note object in place has nothing
      // to record.
      if (before === localAfter) continue;
      const kept = this.line.window.keptTexts.get(localAfter.id);
      this.#history = recordOthersChange(this.#history, { before, localAfter }, kept);
      this.#shown = localAfter;
    }
  }

  undo(): string | undefined {
    // Only computes the text that undo would give. Neither the history nor the window's document
    // changes, and undefined means there is nothing to take back.
    return undoChange(this.#history, this.note)?.note.text;
  }
}

/** Two who write in a note that somebody else has begun. */
function meet(text: string): [me: Person, other: Person] {
  const room = addRoom(relay);
  const { version } = room.document;
  // The text is swapped in before either window is created, and the room's own version number is
  // kept.
  changeRoom(relay, room, { document: { ...createWrittenDocument(text), version } });
  return [new Person(room, "me"), new Person(room, "other")];
}

/** The connection breaks, or is there again. */
const [CUT, BACK] = ["cut", "back"];

// Brackets mark the word that "me" deletes. Texts in "before" are written by the other while "me"
// hasn't heard of them, those in "after" once both know of the deletion.
test.each([
  {
    name: "and the window sees all of it at once",
    start: "ab0ba [milk] ba2ab b3b aa4aa",
    before: [" [milk] ba2ab b3b aa4aa", " [milk] Z b3b aa4aa", " [milk] Za b3b aa4aa", " [milk] Za X aa4aa"],
    after: [],
  },
  {
    name: "and the connection was lost meanwhile",
    start: "b3b [aa4aa] milk5",
    before: ["b3b [aa4aa] ", CUT, "b3b [aa4aa] Z", "[aa4aa] Z", "X [aa4aa] Z", BACK, "Xa [aa4aa] Z"],
    after: [],
  },
  {
    name: "beginning with a blank among others",
    start: "aa [milk] aa",
    before: [],
    after: ["aab [milk] aa", "aab  [milk] aa", "aab  m [milk] aa"],
  },
  {
    name: "while a word beside it was deleted",
    start: "aa [milk] aa4aa b",
    before: [],
    after: ["aa Z[milk] aa4aa b", "aa Z[milk]  b", "aa Z [milk]  b", "aa Z m[milk]  b"],
  },
])("a deleted word comes back in its place though others have written there, $name", async (story) => {
  const write = (text: string) => text.replace(/[[\]]/g, "");
  // In "after" the other no longer has the word, so "aa Z m[milk]  b" is written as "aa Z m  b",
  // and undo must then give "aa Z mmilk  b".
  const deleteWord = (text: string, caret = "") => text.replace(/\[.*\]/, caret);
  const [me, other] = meet(write(story.start));
  me.write(deleteWord(story.start, "|"));
  for (const text of story.before) {
    if (text === CUT) me.line.disconnect(true);
    else if (text === BACK) me.line.connect();
    else {
      // Here the other still sees the word, so only the brackets go. Just the other's line is
      // pumped, which leaves "me" behind until the loop ends.
      other.write(write(text));
      await other.hear();
    }
  }
  await me.hear();
  await other.hear();
  for (const text of story.after) {
    other.write(deleteWord(text));
    await other.hear();
    await me.hear();
  }
  expect(me.undo()).toBe(write([story.start, ...story.before, ...story.after].at(-1)!));
});

test("a letter typed in front of an equal one is taken back also when others have deleted that", async () => {
  const [me, other] = meet("milk ab");
  me.write("milk a|ab");
  await me.hear();
  await other.hear();
  other.write("milk a");
  await other.hear();
  await me.hear();
  // The "a" that remains could be either of the two equal letters. It has to count as the typed
  // one, so undo removes it.
  expect(me.undo()).toBe("milk ");
});
