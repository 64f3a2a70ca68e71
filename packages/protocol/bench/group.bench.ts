/*
 * Measures what a growing group state costs: joining diverged states, finding the difference after
 * one letter, and viewing a document after many clears. Simulated computers make the states
 * through real edits, pairings and receipts, so the states carry the history that such use leaves.
 * Each result is compared with a baseline from the same run, such as parsing the same texts or a
 * first view.
 */
import { measure, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { HeldState } from "../src/group/channel/replica/heldState.js";
import { jsonBytes } from "../src/group/delta/json.js";
import { mergeGroupSyncStates } from "../src/group/index.js";
import type { NuvrelNote } from "../src/note/types.js";
import { Computer, documentOf, emptyNote, standaloneState } from "../test/group/support/computers.js";

/**
 * Each pin has 240 characters of text and its own times, so that no two pins are alike.
 */
const board = (pinCount: number): NuvrelNote[] =>
  Array.from({ length: pinCount }, (_, index) =>
    emptyNote(`pin-${index}`, {
      text: "Some words. ".repeat(20),
      createdAt: index + 1,
      updatedAt: index + 1,
    }),
  );

/** Five computers of one group with the same pins. */
function createGroup(pinCount: number): Computer[] {
  // Only computer 0 starts with a document. The others get the pins when they receive from it.
  const live = emptyNote("live", { text: "Milk", createdAt: 1, updatedAt: 1 });
  const computers = Array.from(
    { length: 5 },
    (_, index) =>
      new Computer(
        index,
        standaloneState(index, index === 0 ? documentOf(live, board(pinCount)) : undefined),
      ),
  );
  const [first, ...others] = computers as [Computer, ...Computer[]];
  // All pairings come before the first receipt, so what the others then take from the first
  // computer already reflects the whole group.
  for (const other of others) first.pair(other, 10_000);
  for (const computer of computers) if (computer !== first) computer.receive(first);
  return computers;
}

/**
 * Appends the computer's own id, so that edits by different computers differ. Pins that aren't
 * chosen are passed on as the same objects.
 */
const typeInto = (computer: Computer, isChanged: (pin: NuvrelNote, index: number) => boolean) =>
  computer.edit((document) => ({
    ...document,
    pins: document.pins.map((pin, index) =>
      isChanged(pin, index) ? { ...pin, text: `${pin.text}${computer.deviceId}` } : pin,
    ),
  }));

test("five states with 200 changed pins are joined in little more time than it takes to read them", async () => {
  const computers = createGroup(500);
  // Each computer changes 40 pins of its own: computer 2 takes 2, 7, 12 and so on up to 197. No
  // pin is changed twice, and 300 stay untouched.
  for (const computer of computers)
    typeInto(computer, (_, index) => index % 5 === computer.index && index < 200);
  const texts = computers.map((computer) => computer.text);
  // Parsing gives each state objects of its own, so joining can't gain from parts shared between
  // the computers.
  const states = texts.map((text) => JSON.parse(text));
  const [reading] = await measure(20, () => texts.map((text) => JSON.parse(text)));
  const [joining] = await measure(20, () =>
    states.reduce((joined, state, index) => mergeGroupSyncStates(joined, state, computers[index]!)),
  );
  expect(ratio("Joining 5 states against parsing them", joining!, reading!, 10)).toBeLessThanOrEqual(10);
});

test("a typed letter takes few bytes, and little time from a state with which it shares all else", async () => {
  const [computer] = createGroup(500) as [Computer];
  // The base has to be held before the edit, since the difference is sought from it to the state
  // that follows.
  const base = new HeldState(computer.state);
  typeInto(computer, (_, index) => index === 250);
  const next = computer.state;
  const { patch } = new HeldState(next).findDeltaFrom(base)!;
  const bytes = ratio("Bytes of a letter against those of 500 pins", jsonBytes(patch), jsonBytes(next), 0.01);
  expect(bytes).toBeLessThan(0.01);

  // The clone has equal content but shares no object with `next`, so unchanged parts can't be
  // recognized by identity. The limit of 0.6 holds only if sharing really saves comparisons.
  const copy = new HeldState(structuredClone(base.value));
  // The newer state is wrapped anew in each run, so nothing its holder may have worked out before
  // shortens the next.
  const [shared] = await measure(40, () => new HeldState(next).findDeltaFrom(base));
  const [fresh] = await measure(40, () => new HeldState(next).findDeltaFrom(copy));
  expect(ratio("A difference from a shared state against a copy", shared!, fresh!, 0.6)).toBeLessThanOrEqual(
    0.6,
  );
});

test("after 5000 auto-clears the document is shown as fast as on the first day", async () => {
  const computer = new Computer(0, standaloneState(0, documentOf(emptyNote("live"), board(100))));
  const [young] = await measure(100, () => computer.view);
  // Each round writes text into the live note and then empties it, naming its id as cleared:
  // 10,000 edits in all. The 100 pins stay the same, so a slower view could come only from what
  // the state keeps of the past.
  for (let count = 0; count < 5000; count++) {
    const { id } = computer.view.document.live;
    const live = emptyNote(id, { text: "gone soon", updatedAt: count + 1 });
    computer.edit((document) => ({ ...document, live, active: live }));
    computer.edit((document) => ({ ...document, live: emptyNote(id), active: emptyNote(id) }), [id]);
  }
  const [old] = await measure(100, () => computer.view);
  expect(ratio("A view after 5000 auto-clears against the first", old!, young!, 1.5)).toBeLessThanOrEqual(
    1.5,
  );
});
