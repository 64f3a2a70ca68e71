/*
 * Checks the replicated document of a group: edits made apart are merged, concurrent texts stay,
 * deletions hold, and the order of merging makes no difference. Most tests build a state with
 * `start`, let named actors change it through `edit`, join the results and read them through
 * `show` or `texts`. An edit hands over the document before and after together with the clock it
 * was seen under, and that clock separates what the author knew from what came in meanwhile. Other
 * tests cover capacity limits, damaged states and whether a later state already contains an
 * earlier one.
 */
import { expect, test } from "vitest";
import type { AutoDeletedNote, LiveDocument } from "../../../src/document/types.js";
import { isWrittenOn } from "../../../src/group/document/isWrittenOn.js";
import { stateBytes } from "../../../src/group/document/validate.js";
import {
  createGroupDocumentReplica,
  type GroupDocumentReplicaState,
  groupDocumentActor,
  isGroupDocumentReplicaState,
  materializeGroupDocumentReplica,
  mergeGroupDocumentReplicas,
  noteVariants,
  updateGroupDocumentReplica,
} from "../../../src/group/index.js";
import type { NuvrelNote } from "../../../src/note/types.js";
import { digest } from "../../../src/values/canonicalJson.js";
import { path } from "../../note/samples.js";
import { documentOf, emptyNote, overTheWire } from "../support/computers.js";

type State = GroupDocumentReplicaState;

/**
 * The text defaults to the id, so a joined list of texts tells which notes are left.
 */
const pin = (id: string, text = id, fields: Partial<NuvrelNote> = {}) =>
  emptyNote(id, { text, createdAt: 1, updatedAt: 1, ...fields });
const start = (...pins: NuvrelNote[]) =>
  createGroupDocumentReplica(
    "g",
    documentOf(pin("live", "Milk"), pins.length > 0 ? pins : [pin("a"), pin("b")]),
  );
const show = (state: State) => materializeGroupDocumentReplica(state);
const texts = (state: State) => {
  const { live, pins } = show(state).document;
  return [live, ...pins].map(({ text }) => text).join(" | ");
};

/** An edit of the document as `observed` shows it. */
function edit(
  state: State,
  actor: string,
  change: (document: LiveDocument) => Partial<LiveDocument>,
  { deleted = [] as string[], observed = state, history = (known: AutoDeletedNote[]) => known } = {},
): State {
  // The change is worked out on what the author saw, but applied to `state`, which may hold more.
  // An older `observed` thus plays somebody who writes without knowing the latest edits.
  const before = show(observed);
  const after = { ...before.document, ...change(before.document) };
  // A change returns `live` alone, so `active` is set from it; otherwise the document would still
  // carry the former note there.
  return updateGroupDocumentReplica(
    state,
    actor,
    before.document,
    { ...after, active: after.live },
    history(before.history),
    deleted,
    { beforeHistory: before.history, beforeClock: observed.clock },
  );
}

/**
 * Covers the live note and the pins, so the caller need not know where the id is.
 */
const type = (id: string, text: string) => (document: LiveDocument) => {
  const write = (note: NuvrelNote) => (note.id === id ? { ...note, text } : note);
  return { live: write(document.live), pins: document.pins.map(write) };
};
/**
 * The id is not reported as deleted; that the pin was seen and is now absent has to be enough.
 */
const remove = (id: string) => (document: LiveDocument) => ({
  pins: document.pins.filter((note) => note.id !== id),
});
const draw =
  (...drawings: NuvrelNote["drawings"]) =>
  (document: LiveDocument) => ({
    live: { ...document.live, drawings },
  });
const entry = (id: string, deletedAt: number): AutoDeletedNote => ({
  id,
  note: pin(`note of ${id}`),
  deletedAt,
  autoClearSeconds: 30,
});

test("whoever starts from the same room makes the same state, and an edit that changes nothing writes nothing", () => {
  expect(start()).toEqual(start());
  // The comparison includes the clock, so an edit without a change must not advance a counter
  // either.
  expect(edit(start(), "ann", () => ({}))).toEqual(start());
  expect(texts(start())).toBe("Milk | a | b");
});

test("both texts stay when two write at once, until somebody who has seen both writes on", () => {
  const [ann, bob] = [edit(start(), "ann", type("a", "Ann")), edit(start(), "bob", type("a", "Bob"))];
  const both = mergeGroupDocumentReplicas(ann, bob);
  expect(mergeGroupDocumentReplicas(bob, ann)).toEqual(both);
  expect(
    noteVariants("a", both.notes.a!)
      .map(({ text }) => text)
      .sort(),
  ).toEqual(["Ann", "Bob"]);
  // Ann edits `both`, whose clock covers the two variants, so her text replaces them. Merging the
  // older state in again must not bring them back.
  const joined = edit(both, "ann", type("a", "Ann and Bob"));
  expect(texts(mergeGroupDocumentReplicas(joined, both))).toBe("Milk | Ann and Bob | b");
  // Clearing a text does not win over words written at the same time.
  const emptied = mergeGroupDocumentReplicas(edit(start(), "zoe", type("a", "")), ann);
  expect(texts(emptied)).toBe("Milk | Ann | b");
});

test("an edit leaves alone what came in since its author looked", () => {
  const observed = start();
  const remote = edit(observed, "bob", type("a", "Bob"), { history: () => [entry("h", 5)] });
  // Ann's edit starts from `observed`, so Bob's text is concurrent with hers and both remain as
  // variants.
  const merged = edit(remote, "ann", type("a", "Ann"), { observed });
  expect(
    noteVariants("a", merged.notes.a!)
      .map(({ text }) => text)
      .sort(),
  ).toEqual(["Ann", "Bob"]);
  // `h` is absent from the history that Ann saw and handed back. It has to count as unknown to
  // her, not as deleted by her.
  expect(show(merged).history.map(({ id }) => id)).toEqual(["h"]);

  // Also where the caller knows the clock alone.
  const { document } = show(observed);
  // The history handed over is empty and no earlier one is given, so only the clock shows that `h`
  // arrived later.
  const withoutHistory = updateGroupDocumentReplica(remote, "ann", document, document, [], [], {
    beforeClock: observed.clock,
  });
  expect(show(withoutHistory).history).toHaveLength(1);
  // An observed clock may not run ahead of the state: this one names a counter that the state does
  // not have.
  expect(() =>
    updateGroupDocumentReplica(observed, "ann", document, document, [], [], { beforeClock: { bob: 1 } }),
  ).toThrow("Invalid observed causal clock.");
});

test("words typed into a new live note stay visible when another member chose a live note meanwhile", () => {
  const observed = edit(start(), "ann", () => ({ live: emptyNote("live") }), { deleted: ["live"] });
  const remote = edit(observed, "bob", () => ({ live: pin("other", "Bob") }));
  // The id is read from the state, because the replica gives the new live note an id other than
  // the deleted "live".
  const { id } = show(observed).document.live;
  expect(
    texts(edit(remote, "ann", type(id, "Ann"), { observed }))
      .split(" | ")
      .sort(),
  ).toEqual(["Ann", "Bob", "a", "b"]);
});

test("a deleted pin stays deleted, a deleted stroke hidden, and who turns the timer off wins", () => {
  const drawn = edit(start(), "ann", draw(path({ id: "d" })));
  // `draw()` without strokes leaves an empty list, which is how a stroke is erased.
  const ann = edit(drawn, "ann", (document) => ({ ...remove("a")(document), ...draw()(document) }));
  const bob = edit(drawn, "bob", (document) => ({
    ...type("a", "still here")(document),
    ...draw(path({ id: "d", color: "#000" }))(document),
    autoClearSeconds: 30,
  }));
  // Bob saw neither deletion, yet his new text and colour must not bring the pin or the stroke
  // back.
  const merged = mergeGroupDocumentReplicas(bob, ann);
  expect(texts(merged)).toBe("Milk | b");
  expect(show(merged).document.live.drawings).toEqual([]);
  const off = edit(merged, "ann", () => ({ autoClearSeconds: 0 }));
  const longer = edit(merged, "zoe", () => ({ autoClearSeconds: 60 }));
  // 0 and 60 seconds were chosen concurrently, and 0 wins although it is the smaller number.
  expect(show(mergeGroupDocumentReplicas(off, longer)).document.autoClearSeconds).toBe(0);
});

/**
 * Padding to five digits makes the order of the strings that of the numbers: note-00002 comes
 * before note-00010.
 */
const deletePins = (count: number, prefix = "note-") =>
  Array.from({ length: count }, (_, index) => `${prefix}${String(index).padStart(5, "0")}`);

/**
 * All actors write `a` from the same base, so none replaces another and the merged note holds
 * `count` variants.
 */
const together = (base: State, count: number) =>
  Array.from({ length: count }, (_, index) => edit(base, `actor ${index}`, type("a", `${index}`))).reduce(
    mergeGroupDocumentReplicas,
  );
/**
 * Puts Ann's counter at the last integer that a number counts exactly, so her next edit has no
 * counter left to take.
 */
const atTheEnd = (state: State): State => {
  const clock = { ...state.clock, [groupDocumentActor("g", "ann")]: Number.MAX_SAFE_INTEGER };
  return { ...state, clock };
};
test("the size of a document, which is counted note by note, is that of its text", () => {
  // Quotes and the line break grow when escaped, while the umlaut and the emoji take more bytes
  // than characters; a count of characters would be wrong here.
  const full = start(pin("a", 'Käse "1" 🧀\n'), pin("b"));
  const cleared = edit(full, "ann", remove("a"), {
    deleted: ["a"],
    // Two entries, so that the comma between them is counted too.
    history: () => [entry("h", 1), entry("i", 2)],
  });
  for (const state of [start(), full, cleared])
    expect(stateBytes(state)).toBe(Buffer.byteLength(JSON.stringify(state)));
});

/** Takes six bytes for each character. */
const noise = (id: string) => pin(id, "\u0001".repeat(1_000_000));

// Each row has a state at a limit, the state its author saw and the change that goes over. Two
// noise pins take about 12 MB and a third would make it 18. Ann has seen none of the sixteen
// variants, so hers would be the seventeenth.
test.each<[string, State, State, (document: LiveDocument) => Partial<LiveDocument>]>([
  [
    "Replica byte capacity reached.",
    start(noise("a"), noise("b")),
    start(noise("a"), noise("b")),
    ({ pins }) => ({ pins: [...pins, noise("c")] }),
  ],
  ["Concurrent value capacity reached.", together(start(), 16), start(), type("a", "Ann")],
  ["The actor counter cannot advance safely.", atTheEnd(start()), start(), type("a", "Ann")],
])("%s The document stays as it was", (message, state, observed, change) => {
  // The text is taken before the attempt, so that a change made halfway before the throw would
  // show.
  const text = JSON.stringify(state);
  expect(() => edit(state, "ann", change, { observed })).toThrow(
    expect.objectContaining({ code: "replica_limit", message }),
  );
  expect(JSON.stringify(state)).toBe(text);
  // Only the change that goes over is refused: another actor can still make a small edit elsewhere
  // in the same state.
  expect(show(edit(state, "bob", type("live", "Bread"))).document.live.text).toBe("Bread");
});

test("a full list of deletions refuses no edit, and gives up the same ones in any order", () => {
  const full = createGroupDocumentReplica("g", documentOf(pin("live"), [pin("zzz")]), [], deletePins(5000));
  // Of 5000 ids 904 are given up, and the highest one is among those that stay.
  expect(full.deletedPinIds).toHaveLength(4096);
  expect(full.deletedPinIds.at(-1)).toBe("note-04999");
  const ann = edit(full, "ann", remove("zzz"));
  // Another 300 ids overflow the list again, while Bob edits the very pin that Ann deletes.
  const bob = edit(full, "bob", type("zzz", "edited"), { deleted: deletePins(300, "other-") });
  const merged = mergeGroupDocumentReplicas(ann, bob);
  expect(merged.deletedPinIds).toHaveLength(4096);
  // Both orders must give up the same ids, or two members who merged the same edits would hold
  // different states.
  expect(merged).toEqual(mergeGroupDocumentReplicas(bob, ann));
  expect(texts(merged)).toBe("live");

  // Its own id has no place in the list here; that it was seen and is gone is enough.
  const small = createGroupDocumentReplica("g", documentOf(pin("live"), [pin("0")]), [], deletePins(4096));
  // "0" sorts before the `note-` ids, so with 4096 of them in the list it is the one given up.
  const without = edit(small, "ann", remove("0"));
  expect(without.deletedPinIds).not.toContain("0");
  // Ann's state no longer lists the deletion, but her clock covers the pin that it lacks, so Bob's
  // edit does not revive it.
  expect(texts(mergeGroupDocumentReplicas(without, edit(small, "bob", type("0", "edited"))))).toBe("live");
});

test("a live note never gets an id again, however often the timer clears it", () => {
  let state = edit(start(pin("a")), "ann", () => ({ live: emptyNote("live") }), { deleted: ["live"] });
  const used = new Set(["live"]);
  for (let count = 0; count < 600; count++) {
    const { id } = show(state).document.live;
    if (count === 0) expect(id).toBe(`group-live:${digest("g")}`);
    if (count < 3 && count > 0) expect(id).toBe(`group-live:${digest(["g", count])}`);
    // The set grows with each round, so every new id is compared with all earlier ones, not just
    // with the last.
    expect(used).not.toContain(id);
    used.add(id);
    state = edit(state, "ann", type(id, "gone soon"));
    // Hands back an empty note under the same id and reports that id as deleted; the replica has
    // to choose a new id for it.
    state = edit(state, "ann", () => ({ live: emptyNote(id) }), {
      deleted: [id],
      history: (known) => [entry(`h${count}`, count), ...known].slice(0, 10),
    });
  }
  // 601 ids were reported as deleted, but fewer than 300 stay listed, so this list alone cannot
  // tell which ids were used.
  expect(state.deletedPinIds.length).toBeLessThan(300);
  expect(Object.keys(state.history)).toHaveLength(10);
  const { id } = show(state).document.live;
  const [ann, bob] = [edit(state, "ann", type(id, "Ann")), edit(state, "bob", type("a", "Bob"))];
  expect(texts(mergeGroupDocumentReplicas(ann, bob))).toBe("Ann | Bob");
});

test("strokes can be drawn and erased without end", () => {
  // live(0) holds d0 to d1499 and live(1) d1500 to d2999: each round erases all strokes and draws
  // 1500 new ones. The five rounds use 7500 ids, far above the 2048 drawings that fit on a note,
  // so erased ones must not count.
  const live = (count: number) =>
    pin("live", "", {
      drawings: Array.from({ length: 1500 }, (_, index) => path({ id: `d${count * 1500 + index}` })),
    });
  let state = createGroupDocumentReplica("g", documentOf(live(0)));
  for (let count = 1; count < 5; count++) state = edit(state, "ann", () => ({ live: live(count) }));
  expect(show(state).document.live.drawings).toHaveLength(1500);
});

test("any identifier is a key", () => {
  // A plain lookup of the first three finds something inherited even in an empty object, and "1"
  // moves ahead of the other keys.
  const ids = ["__proto__", "constructor", "toString", "1"];
  const odd = createGroupDocumentReplica(
    "__proto__",
    documentOf(
      pin("live"),
      ids.map((id) => pin(id, id, { drawings: [path({ id })] })),
    ),
    [entry("__proto__", 1)],
  );
  // Goes through JSON text before and after the edit, since JSON.parse keeps `__proto__` as an own
  // member and a copy by assignment would lose it.
  const edited = overTheWire(edit(overTheWire(odd), "__proto__", type("__proto__", "own")));
  const merged = mergeGroupDocumentReplicas(odd, edited);
  // The pins stand in the order of their ids, so "own", the text of `__proto__`, comes between "1"
  // and "constructor".
  expect(texts(merged)).toBe("live | 1 | own | constructor | toString");
  expect(show(merged).history).toHaveLength(1);
  expect(texts(edit(merged, "ann", remove("constructor")))).toBe("live | 1 | own | toString");
});

test("two documents that are too much together say what to delete", () => {
  const pins = (prefix: string, count: number) =>
    Array.from({ length: count }, (_, index) => pin(`${prefix}${index}`));
  const base = start(...pins("p", 1500));
  const more = (actor: string, count: number) =>
    edit(base, actor, (document) => ({ pins: [...document.pins, ...pins(actor, count)] }));
  // Each side fits alone, with 1800 and 1712 pins. Together they have 1500 + 300 + 212 = 2012,
  // which is 12 too many.
  expect(() => mergeGroupDocumentReplicas(more("ann", 300), more("bob", 212))).toThrow(
    "Together the devices have 2012 pins, and 2000 fit: delete 12 of them.",
  );
  const strokes = (actor: string) =>
    edit(
      start(),
      actor,
      draw(...Array.from({ length: 1100 }, (_, index) => path({ id: `${actor}${index}` }))),
    );
  // 1100 strokes from each side make 2200, which is 152 more than 2048.
  expect(() => mergeGroupDocumentReplicas(strokes("ann"), strokes("bob"))).toThrow(
    'The pin "Milk" has 2200 drawings on the devices together, and 2048 fit: delete 152 of them.',
  );
});

test("a state with one thing wrong is none", () => {
  const valid = start();
  const [version] = valid.notes.a!.content;
  const note = (fields: object) => ({ notes: { a: { ...valid.notes.a, ...fields } } });
  // Several cases are well formed by themselves and wrong only beside the rest: an empty clock
  // does not cover the versions in the notes, a pin is both present and deleted, a timer that is
  // off has a deadline, or a stroke or history entry is stored under an id that is not its own.
  const damage: object[] = [
    { schemaVersion: 2 },
    { documentVersion: 0.5 },
    { clock: {} },
    { liveId: [] },
    { deletedPinIds: ["a"] },
    { deletedPinIds: ["x", "x"] },
    { deletedHistoryIds: deletePins(4097) },
    { timer: [{ ...version, value: { autoClearSeconds: 0, autoClearDeadline: 5 } }] },
    note({ origin: "short" }),
    note({ content: [version, version] }),
    note({ content: [{ ...version, counter: 2 }] }),
    note({ content: [{ ...version, value: { text: 1, attachments: [] } }] }),
    note({ drawings: { d: [{ ...version, value: path({ id: "other" }) }] } }),
    { history: { h: [{ ...version, value: entry("other", 1) }] } },
  ];
  // The undamaged state must pass, or the refusals below would prove nothing.
  expect(isGroupDocumentReplicaState(overTheWire(valid))).toBe(true);
  for (const fields of damage)
    expect(isGroupDocumentReplicaState({ ...valid, ...fields }), JSON.stringify(fields).slice(0, 200)).toBe(
      false,
    );
});

const former = edit(start(), "ann", type("live", "Bread"));
const known = edit(edit(former, "bob", type("live", "Butter")), "ann", type("a", "Apples"));
// False does not mean that the edit is wrong, only that the states have to be merged: a new colour
// and a deleted pin are made on `known` too. The last row has the clock of `known` but the older
// text, so comparing clocks would not be enough.
test.each<[string, boolean, State]>([
  ["a letter", true, edit(known, "ann", type("live", "Butter!"))],
  ["a stroke", true, edit(known, "bob", draw(path({ id: "p" })))],
  ["another colour", false, edit(known, "ann", () => ({ defaultColor: "blue" }))],
  ["a deleted pin", false, edit(known, "ann", remove("a"))],
  ["a letter of somebody who lacks one", false, edit(former, "ann", type("live", "Bread!"))],
  ["a letter beside another one", false, edit(known, "ann", type("live", "Bread!"), { observed: former })],
  [
    "a text that was replaced before",
    false,
    { ...known, notes: { ...known.notes, live: { ...known.notes.live!, ...former.notes.live } } },
  ],
])("%s: whether a state has to be joined to the one it began with", (_name, isReady, later) => {
  expect(isWrittenOn(later, known)).toBe(isReady);
  // Where the answer is true, merging must add nothing, so the later state can simply take the
  // place of the earlier one.
  if (isReady) expect(mergeGroupDocumentReplicas(known, later)).toEqual(later);
});

test("each change raises the version, also where its author has counted less", () => {
  const state = { ...start(), documentVersion: 7 };
  // The author hands in version 2 while the state is at 7. The result is 8, one above the state,
  // and the edit without a change leaves it there.
  const typed = edit(state, "pc", () => ({ ...type("a", "tea")(show(state).document), version: 2 }));
  expect([typed, edit(typed, "pc", () => ({}))].map((next) => next.documentVersion)).toEqual([8, 8]);
});
