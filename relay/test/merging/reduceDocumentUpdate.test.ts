/*
 * Checks how the relay folds one client's submission into a room's document, mostly where two
 * people write, delete, save or restore at the same time. Small builders make notes, documents and
 * rooms as plain values. accept runs the reducer on a room, and commit turns its result into the
 * next room, extending the text and document histories in which later submissions look up their
 * base. When the same client goes on, a test hands update.submission back as last, because that
 * argument is how the reducer learns what the client has sent before. Some tests near the end call
 * the text history functions directly.
 */
import {
  caretAt,
  createManualDeleteHistoryEntry,
  type DocumentUpdateMessage,
  findNewNoteId,
  findNote,
  findSeen,
  type LiveDocument,
  type NuvrelNote,
  newNoteIds,
  type RoomDocumentState,
  Runs,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { asset } from "../../../packages/protocol/test/note/samples.js";
import { followNoteIds } from "../../src/group/followNoteIds.js";
import {
  BOARD_IS_FULL,
  type DocumentUpdate,
  reduceDocumentUpdate,
} from "../../src/merging/reduceDocumentUpdate.js";
import type { MergingRoom, Submission } from "../../src/merging/submissions.js";
import {
  authorOf,
  beginLetters,
  createTextHistory,
  followNote,
  followTexts,
  isNobodys,
  nameAuthor,
  nameWhole,
} from "../../src/merging/textHistory.js";
import type { RelayRoom } from "../../src/model/room.js";
import { createRoom } from "../../src/rooms/createRoom.js";

/**
 * The clock that the reducer is given, so stamps and deadlines can be compared exactly. Notes from
 * the helper below carry 1 as updatedAt, hence NOW in a result means that the reducer stamped it.
 */
const NOW = 2_000_000;
const note = (id: string, text = "", more: Partial<NuvrelNote> = {}): NuvrelNote => ({
  id,
  text,
  color: null,
  attachments: [],
  drawings: [],
  createdAt: 1,
  updatedAt: 1,
  ...more,
});
/**
 * active and live are the same object unless a test overrides one of them. Version 5 is the
 * default for rooms and submissions alike, so a submission without a version of its own is
 * measured against the room's first document.
 */
const documentOf = (
  live: NuvrelNote,
  pins: NuvrelNote[] = [],
  more: Partial<LiveDocument> = {},
): LiveDocument => ({
  active: live,
  live,
  pins,
  defaultColor: "default",
  autoClearSeconds: 0,
  autoClearDeadline: null,
  version: 5,
  ...more,
});
/**
 * Both histories start with this one document. A submission that names its version is compared
 * with it, also without a baseDocument; a version that isn't in the map is one the room doesn't
 * know. The overrides come last and replace whole fields, including the histories.
 */
const roomOf = (document: LiveDocument, more: Partial<RoomDocumentState> = {}): MergingRoom => ({
  ...createRoom("123456", [], NOW),
  document,
  textHistory: createTextHistory(document),
  documentHistory: new Map([[document.version, document]]),
  ...more,
});

type Sent = Partial<DocumentUpdateMessage> & { document: LiveDocument };
/**
 * sent is spread last, so a test can replace the client id "me". A caret of 0 still produces a
 * selection, since only undefined leaves it out.
 */
const reduce = (room: MergingRoom, sent: Sent, last?: Submission, caret?: number) => {
  const message = { type: "document:update", code: "123456", clientId: "me", ...sent } as const;
  const selection = caret === undefined ? {} : { selection: caretAt(caret), activeNoteId: "live" };
  return reduceDocumentUpdate({ room, message, last }, NOW, undefined, selection);
};
/**
 * Turns a refusal into a failing test and spares the callers the narrowing. A test that expects a
 * refusal has to call reduce itself.
 */
const accept = (...sent: Parameters<typeof reduce>): DocumentUpdate => {
  const update = reduce(...sent);
  if ("refusal" in update) throw new Error(update.refusal);
  return update;
};
/**
 * Makes the result of accept the room's next state without changing the old one, so several
 * submissions can be tried on the same room. followTexts needs the document before the update as
 * well as after it, and update.texts tells it what became of ids and letters, which the two texts
 * alone can't show.
 */
const commit = (room: MergingRoom, update: DocumentUpdate): MergingRoom => ({
  ...room,
  ...update,
  textHistory: followTexts(room.textHistory, room.document, update.document, update.texts),
  documentHistory: new Map([...room.documentHistory, [update.document.version, update.document]]),
});
const textsOf = ({ pins }: LiveDocument) => pins.map((pin) => pin.text);

// The submission claims version 3 while the room is at 5: the result is 6, counted from the room
// and not from the sender.
test("the version rises by one, whatever version was sent, and the open note is stamped", () => {
  const { document, isTextEdit } = accept(roomOf(documentOf(note("live"))), {
    document: documentOf(note("live", "Milk"), [], { version: 3 }),
    unknownBase: true,
  });
  expect(document).toMatchObject({
    version: 6,
    active: { text: "Milk", updatedAt: NOW },
    live: { updatedAt: NOW },
  });
  expect(isTextEdit).toBe(true);
});

// In the second row the room has only "Mi" and no "Tea". If the base were believed, that would
// mean that the room had deleted "lk" and the pin, yet both come back. In the third row "Bread"
// shares nothing with "Milk, eggs", so the sent text becomes one more pin instead of replacing the
// live one.
test.each([
  ["has the same", ["Milk", "Tea"], ["Milk, eggs", "Tea"]],
  ["has lost some of it", ["Mi"], ["Milk, eggs", "Tea"]],
  ["has other words", ["Bread", "Tea"], ["Bread", "Tea", "Milk, eggs"]],
])(
  "a base of a version that the room never had is unknown: no word is lost where the room %s",
  (_, texts, all) => {
    const [live, ...pins] = texts.map((text, index) => note(`${index}`, text));
    const baseDocument = documentOf(note("0", "Milk"), [note("1", "Tea")], { version: 6 });
    const sent = { ...baseDocument, live: note("0", "Milk, eggs"), active: note("0", "Milk, eggs") };
    const { document } = accept(roomOf(documentOf(live!, pins)), { document: sent, baseDocument });
    expect([document.live.text, ...textsOf(document)]).toEqual(all);
  },
);

// The base is version 5, which the room finds in its history: pin a was there, so its absence is a
// decision. With unknownBase the same absence proves nothing, and both pins stay.
test("a pin that the base had and the submission lacks is deleted for good", () => {
  const room = roomOf(documentOf(note("live"), [note("a", "A"), note("b", "B")]));
  const { document, deletedPinIds } = accept(room, { document: documentOf(note("live"), [note("b", "B")]) });
  expect([textsOf(document), [...deletedPinIds]]).toEqual([["B"], ["a"]]);
  const unsure = accept(room, { document: documentOf(note("live"), []), unknownBase: true });
  expect(textsOf(unsure.document)).toEqual(["A", "B"]);
});

// The second update still names version 5, in which the pin exists and the text is empty, because
// its sender hasn't heard of version 6. first.submission says that he already stands on "M"
// without pins, so what he adds now is just the "i".
test("the second of two quick updates starts from the first, not from the room's version", () => {
  const room = roomOf(documentOf(note("live"), [note("a", "A")]));
  const first = accept(room, { document: documentOf(note("live", "M"), []) });
  const next = commit(room, first);
  const second = accept(next, { document: documentOf(note("live", "Mi"), []) }, first.submission);
  expect([second.document.live.text, textsOf(second.document)]).toEqual(["Mi", []]);
});

/** A room with that text, in which people write. Each goes on from a version or from what he has submitted. */
function openText(start: string) {
  // Shared by write and read, and replaced on each write. It starts at version 5 and rises by one
  // per write, which is how the tests below know the version that a person has seen.
  let room = roomOf(documentOf(note("live", start)));
  return {
    write(clientId: string, text: string, version: number, last?: Submission, caret?: number): Submission {
      const document = documentOf(note("live", text), [], { version });
      const update = accept(room, { clientId, document }, last, caret);
      room = commit(room, update);
      return update.submission;
    },
    read: () => room.document.live.text,
  };
}

// "List\n\n" doesn't tell which of its two breaks is new; the caret at 5, right behind the first,
// does. So mine is the one at index 4 and theirs moves to index 5. "tea" then follows their break
// and "milk" mine, which gives "List\nmilk\ntea". Taken the other way round, the two lines would
// change places.
test("who breaks a line in front of one that somebody else has just begun writes in his own", () => {
  const { write, read } = openText("List");
  const theirs = write("other", "List\n", 5);
  const mine = write("me", "List\n\n", 6, undefined, 5);
  write("other", "List\ntea", 5, theirs);
  write("me", "List\nmilk\n", 6, mine);
  expect(read()).toBe("List\nmilk\ntea");
});

// When the "s" is taken back, the room's text is just "s" and the "Milk" before it is gone. The
// position that the sender knows no longer exists, so the letter has to be found by its identity,
// which mine carries.
test("who takes a letter back deletes it also when somebody has deleted the word in front of it meanwhile", () => {
  const { write, read } = openText("Milk");
  const mine = write("me", "Milks", 5);
  write("other", "s", 6);
  write("me", "Milk", 5, mine);
  expect(read()).toBe("");
});

// The map holds the version in which the pin was restored, here 5. A deletion based on version 4
// was meant for the pin before that and does nothing, even though it names the id. At version 5 a
// mere absence isn't enough either; the id must be in deletedPinIds.
test("only a decision made after its restoration deletes a restored pin", () => {
  const document = documentOf(note("live"), [note("back", "Restored")]);
  const room = roomOf(document, { protectedRestoredPins: new Map([["back", 5]]) });
  const without = (version: number) => documentOf(note("live", "x"), [], { version });
  const older = accept(room, { document: without(4), baseDocument: without(4), deletedPinIds: ["back"] });
  expect(textsOf(older.document)).toEqual(["Restored"]);
  expect(textsOf(accept(room, { document: without(5) }).document)).toEqual(["Restored"]);
  // The room itself counts the pin as deleted here, so even a submission from version 4 goes along
  // with that. In both cases the protection ends together with the pin.
  const archivedSince = { ...room, deletedPinIds: new Set(["back"]) };
  for (const decided of [
    accept(room, { document: without(5), deletedPinIds: ["back"] }),
    accept(archivedSince, { document: without(4), baseDocument: without(4) }),
  ])
    expect([textsOf(decided.document), decided.protectedRestoredPins.size]).toEqual([[], 0]);
});

test.each([
  ["who has written in it", [note("back", "Milk, eggs")]],
  ["who has seen as much", [note("back", "Milk")]],
  ["who hasn't heard of it", []],
])(
  "a restored pin in which its deleter hasn't seen all stays, also where %s is the next to write",
  (_, pins) => {
    // As in the test before, the room's deletedPinIds names a protected pin. But the history entry
    // shows what the deleter had before him: "Milk", while the pin says "Milk, eggs". The deletion
    // doesn't cover ", eggs", so the pin survives whoever submits next, whether his base has the
    // whole text, a part of it or no such pin.
    const room = roomOf(documentOf(note("live"), [note("back", "Milk, eggs")]), {
      autoDeletedNotes: [createManualDeleteHistoryEntry(note("back", "Milk"), "default", 1)],
      deletedPinIds: new Set(["back"]),
      protectedRestoredPins: new Map([["back", 5]]),
    });
    const baseDocument = documentOf(note("live"), pins);
    const { document } = accept(room, { document: documentOf(note("live", "x"), pins), baseDocument });
    expect(textsOf(document)).toEqual(["Milk, eggs"]);
  },
);

/** What two people see and do, one after the other; the relay hears of each thing before it has told of the other. */
test.each<[string, string, [person: 0 | 1, text: string][], string]>([
  [
    "a letter that is taken back",
    "",
    [
      [0, "a"],
      [1, "h"],
      [0, ""],
    ],
    " h",
  ],
  [
    "a word that is replaced while another writes in it",
    "one two",
    [
      [0, "one 2"],
      [1, "one twXo"],
    ],
    "one 2X",
  ],
  [
    "the first letter of two that write the same",
    "",
    [
      [0, "m"],
      [1, "m"],
      [0, "my"],
      [1, "me"],
    ],
    "my me",
  ],
  [
    "two words in place of the same one, as they grow",
    "one two three",
    [
      [0, "one de three"],
      [1, "one zwei three"],
      [0, "one deux three"],
      [1, "one zweit three"],
    ],
    "one deux zweit three",
  ],
  [
    "two words that replace one, though the first begins like it",
    "at Thursday from",
    [
      [0, "at T from"],
      [1, "at F from"],
      [0, "at Tu from"],
      [1, "at Fr from"],
    ],
    "at Tu Fr from",
  ],
  [
    "a word that grows with what another writes behind it",
    "eggs",
    [
      [0, "eggs "],
      [1, "eggss"],
      [0, "eggs b"],
      [1, "eggssh"],
    ],
    "eggssh b",
  ],
  [
    "two words in front of the same one, as they grow",
    "eggs",
    [
      [0, "neggs"],
      [1, "teggs"],
      [0, "nueggs"],
      [1, "tweggs"],
      [0, "nuteggs"],
      [1, "twoeggs"],
      [1, "two eggs"],
    ],
    "nut two eggs",
  ],
  [
    "a text that is emptied",
    "old",
    [
      [0, ""],
      [1, "old!"],
    ],
    "!",
  ],
])("joins %s", (_, start, edits, joined) => {
  // Both people keep this document as their base throughout, though the room moves on with each
  // edit. In the first row the two words begun at one spot are kept apart by a space, and taking
  // back the "a" leaves it: " h". In the second, the X typed inside "two" outlives the word and
  // lands behind its replacement: "one 2X".
  const before = documentOf(note("live", start));
  let room = roomOf(before);
  const last: (Submission | undefined)[] = [];
  for (const [person, text] of edits) {
    // last[person] keeps the two chains apart. With the other's submission, or with none, the
    // reducer would measure a person's second edit from a text that isn't the one he changed.
    const update = accept(
      room,
      { clientId: `window-${person}`, document: documentOf(note("live", text)), baseDocument: before },
      last[person],
    );
    last[person] = update.submission;
    room = commit(room, update);
  }
  // The empty list matters as much as the text: nobody's words may be set aside in a pin in place
  // of being joined.
  expect([room.document.live.text, textsOf(room.document)]).toEqual([joined, []]);
});

// Compared with its base "Milk", the submission adds ", eggs, a", and no last tells that ", eggs"
// was sent before. The room has ", eggs" already, so what remains to be added is ", a", and the "2
// " that somebody else wrote stays in front.
test("what a client sends again that the relay has forgotten is there once", () => {
  const room = roomOf(documentOf(note("live", "2 Milk, eggs"), [], { version: 7 }));
  const sent = {
    document: documentOf(note("live", "Milk, eggs, a")),
    baseDocument: documentOf(note("live", "Milk")),
  };
  expect(accept(room, sent).document.live.text).toBe("2 Milk, eggs, a");
});

// Version 4 isn't in the room's history, and the "2 " is somebody else's. The second round changes
// nothing but the live note; what is known of the pin's letters has to pass through that
// submission too, or the third round couldn't place ", oat" between "Milk" and ", tea" without
// doubling something.
test("who writes elsewhere in between goes on in a text whose letters the relay has forgotten", () => {
  const baseDocument = documentOf(note("live"), [note("a", "Milk")], { version: 4 });
  let room = roomOf(documentOf(note("live"), [note("a", "2 Milk")]));
  let last: Submission | undefined;
  for (const [live, pin] of [
    ["", "Milk, tea"],
    ["Eggs", "Milk, tea"],
    ["Eggs", "Milk, oat, tea"],
  ] as const) {
    const document = documentOf(note("live", live), [note("a", pin)], { version: 4 });
    const update = accept(room, { document, baseDocument }, last);
    last = update.submission;
    room = commit(room, update);
  }
  expect(textsOf(room.document)).toEqual(["2 Milk, oat, tea"]);
});

// Saving turns the live note into a pin with the same id and brings a new live note. The first
// person calls his "a", the second "b". The room keeps "a", and second.submission remembers that
// "b" means "a", so "xy" continues the "x" there instead of opening another note.
test("two who save the same live note and write on share the pin and the next live note", () => {
  const before = documentOf(note("live", "Milk"));
  const save = (text: string, next: string, nextText: string) => ({
    document: documentOf(note(next, nextText), [note("live", text)]),
    baseDocument: before,
  });
  let room = commit(roomOf(before), accept(roomOf(before), save("2 Milk", "a", "")));
  const second = accept(room, save("Milk, eggs", "b", "x"));
  room = commit(room, second);
  const { document } = accept(room, save("Milk, eggs", "b", "xy"), second.submission);
  expect([document.live.id, document.live.text, textsOf(document)]).toEqual(["a", "xy", ["2 Milk, eggs"]]);
});

// A predicate that turns nothing down yields the first id derived from "gone". The pin with that
// id could be mistaken for the successor of "gone", but the base has both notes side by side, so
// they are two: "Bread" goes into the room's live note and the pin keeps its own id and text.
test("who goes on in the next live note doesn't take the pin with him that has the first one's next id", () => {
  const nextId = findNewNoteId("gone", () => true);
  const baseDocument = documentOf(note("gone"), [note(nextId, "Milk")]);
  const { document } = accept(roomOf(documentOf(note("live"))), {
    document: documentOf(note("gone", "Bread"), [note(nextId, "Milk and eggs")]),
    baseDocument,
  });
  expect([document.live, ...document.pins].map(({ id, text }) => [id, text])).toEqual([
    ["live", "Bread"],
    [nextId, "Milk and eggs"],
  ]);
});

test("a pin in which others write while somebody deletes it stays, and only then", () => {
  const before = documentOf(note("live"), [note("a", "Milk")]);
  const written = (text: string) => ({
    document: documentOf(note("live"), [note("a", text)]),
    baseDocument: before,
  });
  const deleted = { document: documentOf(note("live")), baseDocument: before, deletedPinIds: ["a"] };
  // Plays the submissions in the given order. The deletion is somebody else's act, recognized by
  // object identity: it gets no last and doesn't become the writer's last, or the writer would
  // seem to have deleted the pin himself.
  const pinsAfter = (...submissions: Sent[]) => {
    let room = roomOf(before);
    let last: Submission | undefined;
    for (const submission of submissions) {
      const update = accept(room, submission, submission === deleted ? undefined : last);
      if (submission !== deleted) last = update.submission;
      room = commit(room, update);
    }
    // Holds also for the run in which the pin is gone for good: reducing these deletions adds no
    // history entry, and a pin that stays isn't listed as deleted beside itself.
    expect(room.autoDeletedNotes).toEqual([]);
    return textsOf(room.document);
  };
  expect(pinsAfter(written("Milk, eggs"), deleted)).toEqual(["Milk, eggs"]);
  // The deletion comes first here, and the pin returns because the text has grown since the base.
  // In the next case it is still "Milk", which is a copy and no new writing, so the deletion
  // stands.
  expect(pinsAfter(deleted, written("Milk, e"), written("Milk, eggs"))).toEqual(["Milk, eggs"]);
  expect(pinsAfter(deleted, written("Milk"))).toEqual([]);
});

// The steps run from version 5 on: "Milk" is written, somebody else replaces it by "Oat", and the
// first client's other window deletes the pin. It had seen "Milk" but not "Oat", so the pin stays.
test("who writes on in a pin that his other window has deleted, and that stayed, has his words there once", () => {
  const baseDocument = documentOf(note("live"), [note("a")]);
  const write = (text: string) => documentOf(note("live"), [note("a", text)]);
  const written = accept(roomOf(baseDocument), { document: write("Milk"), baseDocument });
  let room = commit(roomOf(baseDocument), written);
  const others = {
    document: { ...write("Oat"), version: 6 },
    baseDocument: written.document,
    clientId: "other",
  };
  room = commit(room, accept(room, others));
  const deletion = { document: documentOf(note("live")), baseDocument, deletedPinIds: ["a"] };
  const deleted = accept(room, deletion, written.submission);
  room = commit(room, deleted);
  expect(textsOf(room.document)).toEqual(["Oat"]);
  // Measured from "Milk", the new part is ", eggs". It goes behind "Oat", and the "Milk" that
  // somebody has replaced must not return with it.
  const goesOn = { document: write("Milk, eggs"), baseDocument: write("Milk") };
  expect(textsOf(accept(room, goesOn, deleted.submission).document)).toEqual(["Oat, eggs"]);
});

// The entry is put in between two updates, as when a new deletion has reached the history but the
// pin is still on the board. The other client sends the same text that brought the pin back
// before; that must not be taken for a return that makes the entry obsolete.
test("the history keeps the entry of a pin that stayed once and is being deleted anew, whatever others write meanwhile", () => {
  const baseDocument = documentOf(note("live"), [note("a", "Milk")]);
  const written = { document: documentOf(note("live"), [note("a", "Milk, eggs")]), baseDocument };
  const room = roomOf(documentOf(note("live")), { deletedPinIds: new Set(["a"]) });
  const stayed = accept(room, written);
  expect(textsOf(stayed.document)).toEqual(["Milk, eggs"]);
  const autoDeletedNotes = [createManualDeleteHistoryEntry(note("a", "Milk, eggs"), "default", 1)];
  const later = accept({ ...commit(room, stayed), autoDeletedNotes }, { ...written, clientId: "other" });
  expect(later.autoDeletedNotes).toEqual(autoDeletedNotes);
});

// Here the submission names the pin in deletedPinIds and still contains it with a longer text. The
// entry, written from "Milk", has to come through unchanged, so an update that arrives during the
// deletion neither removes nor rewrites it.
test("so it does while a deletion is on its way: what its author had written before comes first", () => {
  const baseDocument = documentOf(note("live"), [note("a", "Milk")]);
  const autoDeletedNotes = [createManualDeleteHistoryEntry(note("a", "Milk"), "default", 1)];
  const document = documentOf(note("live"), [note("a", "Milk, eggs")]);
  const earlier = accept(roomOf(baseDocument, { autoDeletedNotes }), {
    document,
    baseDocument,
    deletedPinIds: ["a"],
  });
  expect(earlier.autoDeletedNotes).toEqual(autoDeletedNotes);
});

// The deleter's base has no pin "a", so his decision can't concern the room's one. The id goes to
// the deletion and the pin lives on under the next id derived from it.
test("a pin stays that its deleter has never seen, as he calls another one by its id", () => {
  const room = roomOf(documentOf(note("live"), [note("a", "Milk")]));
  const document = documentOf(note("live"));
  const update = accept(room, { document, baseDocument: document, deletedPinIds: ["a"] });
  expect(update.document.pins).toMatchObject([{ id: newNoteIds("a").next().value, text: "Milk" }]);
});

// The pin stays because the room's "Milk, eggs" is more than the "Milk" its deleter saw. Its first
// follow-up id belongs to "Bread" already, and neither text may displace the other. The order
// isn't at issue, hence the sort.
test("so does one whose next id another pin has already", () => {
  const nextId = findNewNoteId("a", () => true);
  const room = roomOf(documentOf(note("live"), [note("a", "Milk, eggs"), note(nextId, "Bread")]));
  const baseDocument = documentOf(note("live"), [note("a", "Milk")]);
  const { document } = accept(room, {
    document: documentOf(note("live")),
    baseDocument,
    deletedPinIds: ["a"],
  });
  expect(textsOf(document).sort()).toEqual(["Bread", "Milk, eggs"]);
});

// The sender emptied his board at version 5, when the note was blank; "Milk" came in version 6.
// His new live note is accepted, and the text he didn't know becomes a pin under its old id, once.
test("a live note that one has cleared and another has written in is a pin, and no copy of itself", () => {
  const room = roomOf(documentOf(note("live", "Milk"), [], { version: 6 }));
  const cleared = { document: documentOf(note("next")), baseDocument: documentOf(note("live")) };
  const { document } = accept(room, cleared);
  expect([document.live, ...document.pins].map(({ id, text }) => [id, text])).toEqual([
    ["next", ""],
    ["live", "Milk"],
  ]);
});

// The room counts "mine" as deleted and has another live note. The text has grown from "Milk", so
// it is kept, but as a pin: the live note, which the others see as empty, is left alone.
test("what somebody writes in his live note, which others have as a pin and delete, is a pin", () => {
  const room = roomOf(documentOf(note("live")), { deletedPinIds: new Set(["mine"]) });
  const written = {
    document: documentOf(note("mine", "Milk, eggs")),
    baseDocument: documentOf(note("mine", "Milk")),
  };
  const { document } = accept(room, written);
  expect([document.live.text, ...textsOf(document)]).toEqual(["", "Milk, eggs"]);
});

/** The room when its group shows that text, whose letters it has by these names, or tells none. */
function showGroupText(room: MergingRoom, text: string, nameOf?: (letter: string) => string): MergingRoom {
  const document = documentOf(note("live", text), [], { version: room.document.version + 1 });
  // One run of length 1 per letter, named after the letter itself. The same letter therefore has
  // the same name in two versions of a text, which is how the history recognizes it. The texts
  // used with nameOf have no letter twice, as two equal names would stand for one letter.
  const runs =
    nameOf && Runs.of(Array.from(text, (letter) => ({ author: nameOf(letter), first: 0, length: 1 })));
  // Without names the letters are begun afresh, with nothing that links them to those the room
  // had. A reducer that wants to recognize them has to compare the texts.
  const letters = runs ? { ground: "", runs, seen: findSeen(runs) } : beginLetters("5 actor", document.live);
  const shared = new Map([["live", letters]]);
  const { textHistory, documentHistory } = room;
  return {
    ...room,
    document,
    textHistory: followTexts(textHistory, room.document, document, { shared }),
    documentHistory: new Map([...documentHistory, [document.version, document]]),
  };
}

test.each([
  ["ea,", "teas,"],
  ["hm", "hm teas"],
])(
  "who goes on in a text while his group shows another version of it, %s, deletes nothing",
  (other, joined) => {
    // The client adds an "s" to "tea" while the group's version says "ea,". The missing "t" is no
    // deletion, since that is another version and not an edit of "tea": the result "teas," has the
    // "t", the "s" and the comma. With "hm", which shares no letter, both texts are kept in full.
    const show = (room: MergingRoom, text: string) =>
      showGroupText(room, text, (letter) => `1:${letter} two`);
    const room = show(roomOf(documentOf(note("live"))), "tea");
    const document = documentOf(note("live", "teas"), [], { version: room.document.version });
    const update = accept(show(room, other), { document, baseDocument: room.document });
    expect(update.document.live.text).toBe(joined);
  },
);

test.each(["Mil", ""])(
  "who is writing while his group names all letters behind '%s' anew has them once",
  (known) => {
    // The version of the submission is that of its base, so each writer refers to the state that
    // he has really seen, however far the room has gone.
    const write = (room: MergingRoom, text: string, base: LiveDocument, clientId: string) => {
      const document = documentOf(note("live", text), [], { version: base.version });
      return commit(room, accept(room, { clientId, document, baseDocument: base }));
    };
    const show = (room: MergingRoom, text: string) =>
      showGroupText(room, text, (letter) => `${letter} actor`);
    // With "Mil" the first three letters have group names from the start, and the "k" gets one
    // when the group shows "Milk"; with "" that happens to all four. The last writer still has the
    // earlier names from before. Unless old and new names are seen as the same letters, his
    // "Milk!" would bring them in a second time.
    const start = show(roomOf(documentOf(note("live"))), known);
    const before = write(start, "Milk", start.document, "one");
    const shared = show(before, "Milk");
    const written = write(shared, "2 Milk", shared.document, "two");
    expect(write(written, "Milk!", before.document, "three").document.live.text).toBe("2 Milk!");
  },
);

/** The room just after the timer has cleared that text, which is in version 5. */
function clearText(text: string): MergingRoom {
  // The text history goes over the clearing, and documentHistory is taken from the written room,
  // so version 5 with its text can still be looked up while the room is at 6.
  const written = documentOf(note("live", text));
  const cleared = documentOf(note("live"), [], { version: 6 });
  const { textHistory, documentHistory } = roomOf(written);
  return {
    ...roomOf(cleared),
    textHistory: followTexts(textHistory, written, cleared),
    documentHistory,
  };
}

// "Mil" arrives first and takes the empty live note. "2 Milk, eggs" names version 5 and gets a pin
// of its own. mine.submission records where it went, so the "!" typed next follows it there and
// not into "Mil", which the client knows under the same id "live".
test("a cleared text that a client brings back without a base is one note, and that of who was writing in it another", () => {
  const before = clearText("Milk");
  let room = commit(
    before,
    accept(before, { clientId: "other", document: documentOf(note("live", "Mil")), unknownBase: true }),
  );
  const mine = accept(room, { document: documentOf(note("live", "2 Milk, eggs")) });
  room = commit(room, mine);
  const { document } = accept(room, { document: documentOf(note("live", "2 Milk, eggs!")) }, mine.submission);
  expect([document.live.text, ...textsOf(document)]).toEqual(["Mil", "2 Milk, eggs!"]);
});

// "Eggs, tea" comes back first and is replaced as live text by "Milk, rice", which is dated later
// than NOW. The first writer still calls his note "live". His "!" belongs to the words from
// brought.document, so it goes into the pin that has them now.
test("who writes in such a text while another one's takes its place goes on in his own", () => {
  const before = clearText("Milk");
  const write = (text: string, updatedAt = 1) => documentOf(note("live", text, { updatedAt }));
  const brought = commit(before, accept(before, { document: write("Eggs, tea"), unknownBase: true }));
  const taken = commit(brought, accept(brought, { document: write("Milk, rice", NOW + 1) }));
  expect(taken.document.live.text).toBe("Milk, rice");
  const { document } = accept(taken, {
    clientId: "other",
    document: write("Eggs!, tea", NOW + 2),
    baseDocument: brought.document,
  });
  expect([document.live.text, textsOf(document)]).toEqual(["Milk, rice", ["Eggs!, tea"]]);
});

test.each([1, NOW + 1])(
  "who has no base and goes on, at %i, in a text that the room hasn't taken writes in the pin that keeps it",
  (updatedAt) => {
    const room = roomOf(documentOf(note("live", "Milk")));
    const first = accept(room, { document: documentOf(note("live", "Eggs")), unknownBase: true });
    const next = { document: documentOf(note("live", "Eggs!", { updatedAt })) };
    const { document } = accept(commit(room, first), next, first.submission);
    expect([document.live.text, textsOf(document)]).toEqual(["Milk", ["Eggs!"]]);
  },
);

/** The room with another live note in place of its own, which the timer has cleared. */
function replaceLive(room: MergingRoom, next: NuvrelNote): MergingRoom {
  // The old live note goes into the history, and followTexts is told of no rename: nothing says
  // that next continues the old note. Pins and earlier history entries are dropped, and
  // documentHistory isn't extended by the new version.
  const { live, version } = room.document;
  const document = documentOf(next, [], { version: version + 1 });
  return {
    ...room,
    document,
    textHistory: followTexts(room.textHistory, room.document, document),
    autoDeletedNotes: [{ id: "auto-delete-1", note: live, deletedAt: 1, autoClearSeconds: 15 }],
  };
}

// The other client brings the text back first, with "2 " in front, and it settles in the empty
// "next". When the first one sends "Milk, tea!", his letters are found there, and just the "!" is
// added. Otherwise "Milk, tea" would be there twice.
test("what two bring back of a live note that has given way to another one is there once", () => {
  const start = roomOf(documentOf(note("live", "Milk")));
  const mine = accept(start, { document: documentOf(note("live", "Milk, tea")) });
  const before = replaceLive(commit(start, mine), note("next"));
  const theirs = documentOf(note("live", "2 Milk, tea"), [], { version: 6 });
  const room = commit(before, accept(before, { clientId: "other", document: theirs }));
  const { document } = accept(room, { document: documentOf(note("live", "Milk, tea!")) }, mine.submission);
  expect([document.live.text, textsOf(document)]).toEqual(["2 Milk, tea!", []]);
});

// Unlike in the test before, the note that took over has words of its own. The two texts aren't
// mixed: the one written now is live, and "Tea" is kept as a pin.
test("who writes in a live note that has given way to one with another text doesn't write in that", () => {
  const room = replaceLive(roomOf(documentOf(note("live", "Milk"))), note("next", "Tea"));
  const { document } = accept(room, { document: documentOf(note("live", "2 Milk")) });
  expect([document.live.text, textsOf(document)]).toEqual(["2 Milk", ["Tea"]]);
});

test("two who begin in an empty live note and write on when it has given way to another one both have all their words", () => {
  // The first letter serves as the client id, so "Eggs" and "Eggs!" come from the same person, and
  // so do "Milk" and "Milk!".
  const write = (text: string) => ({ clientId: text[0]!, document: documentOf(note("live", text)) });
  let room = roomOf(documentOf(note("live")));
  // The callback also moves the room on, so "Eggs" is reduced in a room that has "Milk" already.
  // After the change of notes they come back in the opposite order, yet the result keeps the first
  // one: "Milk! Eggs!".
  const [first, second] = ["Milk", "Eggs"].map((text) => {
    const update = accept(room, write(text));
    room = commit(room, update);
    return update.submission;
  });
  room = replaceLive(room, note("next"));
  room = commit(room, accept(room, write("Eggs!"), second));
  room = commit(room, accept(room, write("Milk!"), first));
  expect(room.document.live.text).toBe("Milk! Eggs!");
});

// The group's "Milk, eggs" has fresh letters, so "Milk" can only be recognized by its text. Both
// sides keep what they added: "Bread, " in front and ", eggs" behind.
test("who is writing while his group shows a text that tells no letters has all of it once", () => {
  const room = roomOf(documentOf(note("live", "Milk")));
  const document = documentOf(note("live", "Bread, Milk"));
  const update = accept(showGroupText(room, "Milk, eggs"), { document, baseDocument: room.document });
  expect(update.document.live.text).toBe("Bread, Milk, eggs");
});

// The submission equals its base, so its pin is a stale copy of a note deleted long ago. Then the
// room has that note again, now as its live one and with more text. The new "Eggs" becomes the
// live text and the room's version moves to a pin; the client's older copy must not appear as a
// third note.
test("a deleted note that somebody has brought back isn't doubled by who still had it as well", () => {
  const before = roomOf(documentOf(note("live")), { deletedPinIds: new Set(["old"]) });
  const mine = documentOf(note("live"), [note("old", "Milk")]);
  const { submission } = accept(before, { document: mine, baseDocument: mine });
  const room = { ...before, document: documentOf(note("old", "Milk, tea"), [], { version: 7 }) };
  const written = documentOf(note("live", "Eggs"), mine.pins);
  const { document } = accept(room, { document: written, baseDocument: mine }, submission);
  expect([document.live.text, ...textsOf(document)]).toEqual(["Eggs", "Milk, tea"]);
});

test("a cleared live note that one has saved since takes in what another writes there and saves", () => {
  // The id under which the saved note is on the board is the one derived from "old". The client
  // writes "2 " into "old" first and then saves it under that same id, so both steps have to end
  // in the one pin. Version 3 isn't in the room's history, so the second step depends on
  // first.submission.
  const id = findNewNoteId("old", () => true);
  const entry = {
    id: "auto-delete:old:1",
    note: note("old", "Milk"),
    deletedAt: 1,
    autoClearSeconds: 15,
  } as const;
  const room = roomOf(documentOf(note("live"), [note(id, "Milk, tea")]), {
    deletedPinIds: new Set(["old"]),
    autoDeletedNotes: [entry],
  });
  const written = documentOf(note("old", "2 Milk"), [], { version: 3 });
  const first = accept(room, {
    document: written,
    baseDocument: documentOf(note("old", "Milk"), [], { version: 3 }),
  });
  const saved = documentOf(note("next"), [note(id, "2 Milk")], { version: 3 });
  const { document } = accept(commit(room, first), { document: saved }, first.submission);
  expect(textsOf(document)).toEqual(["2 Milk, tea"]);
});

// Here the follow-up id of "old" belongs to the client's own live note, which he had next to the
// pin. So the two aren't one note under two ids, and "Milk!" gets its own pin while "Eggs" stays
// untouched.
test("what somebody writes in a deleted pin doesn't go into the next live note, which he has had beside it", () => {
  const id = findNewNoteId("old", () => true);
  const room = roomOf(documentOf(note("live"), [note(id, "Eggs")]), { deletedPinIds: new Set(["old"]) });
  const { document } = accept(room, {
    document: documentOf(note("other"), [note("old", "Milk!")], { version: 3 }),
    baseDocument: documentOf(note(id), [note("old", "Milk")], { version: 3 }),
  });
  expect(textsOf(document)).toEqual(["Eggs", "Milk!"]);
});

test("who restores a pin and writes in it before the answer has come has it once", () => {
  const before = documentOf(note("live"));
  const restored = documentOf(note("live"), [note("pin", "Milk")], { version: 6 });
  const room = roomOf(restored, { protectedRestoredPins: new Map([["pin", 6]]) });
  // Lets the relay look up version 5, in which the pin didn't exist. Seen from there the sent pin
  // is new, while the room has restored it with "Milk". The three texts add at the end, add in the
  // middle and take away, and in none of them may "Milk" appear a second time.
  room.documentHistory.set(before.version, before);
  for (const text of ["Milk!", "Mi!lk", "Mil"])
    expect(textsOf(accept(room, { document: { ...before, pins: [note("pin", text)] } }).document)).toEqual([
      text,
    ]);
});

// The versions run: 5 empty pin, 6 "Milk", 7 deleted, 8 restored, 9 "Milks" by the other client.
// The last submission still names version 6 and follows one that deleted the pin, so for the
// reducer its whole text is new. The "!" must nevertheless join the letters that the other client
// is writing in.
test("who deletes a pin, restores it and writes in it before any answer has come is in the one where others write", () => {
  const withPin = (text: string, version: number) =>
    documentOf(note("live"), [note("pin", text)], { version });
  const empty = roomOf(withPin("", 5));
  const before = commit(empty, accept(empty, { document: withPin("Milk", 5), clientId: "other" }));
  const deleted = accept(before, { document: documentOf(note("live"), [], { version: 6 }) });
  const { textHistory, documentHistory, ...room } = commit(before, deleted);
  const document = withPin("Milk", 8);
  const restored: MergingRoom = {
    ...room,
    document,
    deletedPinIds: new Set(),
    protectedRestoredPins: new Map([["pin", 8]]),
    textHistory: followTexts(textHistory, room.document, document),
    documentHistory: new Map([...documentHistory, [8, document]]),
  };
  const written = commit(restored, accept(restored, { document: withPin("Milks", 8), clientId: "other" }));
  const next = accept(written, { document: withPin("!Milk", 6) }, deleted.submission);
  expect(textsOf(next.document)).toEqual(["!Milks"]);
});

test("a pin that one window deletes and the other one brings back keeps its letters: others may be writing there", () => {
  const withPin = (text: string) => documentOf(note("live"), [note("pin", text)], { version: 6 });
  const before = roomOf(documentOf(note("live"), [note("pin")]));
  const room = commit(
    before,
    accept(before, { document: { ...withPin("Oat"), version: 5 }, clientId: "other" }),
  );
  // The first run holds the author, start and length of "Oat". It must be found unchanged after
  // the pin was deleted and brought back with an "s". If the letters had new names, the client
  // that wrote "Oat" could no longer say where it is typing.
  const [typed] = room.textHistory.letters.get("pin")!.runs;
  const deleted = accept(room, { document: { ...withPin(""), pins: [] }, deletedPinIds: ["pin"] });
  const back = { document: withPin("Oats"), baseDocument: withPin("Oat") };
  const { document, texts } = accept(commit(room, deleted), back, deleted.submission);
  expect([...texts.letters!.get(document.pins[0]!.id)!.runs][0]).toEqual(typed);
});

test("who writes on in a cleared live note and saves it keeps all, though he has had another note by the id of the present one", () => {
  const live = documentOf(note("live", "Milk"), [], { version: 5 });
  const room = { ...roomOf(live), deletedPinIds: new Set(["live", "former", "own"]) };
  // The ids on the left are the client's and those on the right the room's. His "own" is the
  // room's live note, while his former "live" is another note. Following "live" by name alone
  // would connect his text with the wrong one; the saved pin must have "Milk, tea" in full.
  const renames = new Map([
    ["live", "former"],
    ["own", "live"],
  ]);
  const last = { document: live, letters: new Map(), originVersion: 5, renames };
  const written = documentOf(note("own", "Milk, tea"), [], { version: 5 });
  const update = accept(room, { document: written }, last);
  const saved = documentOf(note("next"), [written.live], { version: 5 });
  const { document } = accept(
    commit(room, update),
    { document: saved, baseDocument: written },
    update.submission,
  );
  expect(textsOf(document)).toEqual(["Milk, tea"]);
});

test("who was writing in a live note that another one saves under a new id goes on there, letter by letter", () => {
  const written = (text: string) => documentOf(note("old", text));
  // The timer has cleared it before.
  const before = roomOf(written("Milk"), { deletedPinIds: new Set(["old"]) });
  const [mine, theirs] = ["Milk,", "2 Milk"].map((text) => ({
    document: written(text),
    baseDocument: before.document,
  }));
  // "2 Milk" is merged before "Milk,", so the room says "2 Milk," at version 7 when a third
  // submission saves it with a "!". The id "old" counts as deleted, so the pin gets another one,
  // and first.submission still has to lead there.
  const begun = commit(before, accept(before, theirs!));
  const first = accept(begun, mine!);
  const room = commit(begun, first);
  const saved = documentOf(note("next"), [note("old", "2 Milk,!")], { version: 7 });
  const renamed = commit(room, accept(room, { document: saved, baseDocument: room.document }));
  const { document } = accept(renamed, { document: written("Milk,!") }, first.submission);
  // By the texts alone, both might be the same letter.
  expect(textsOf(document)).toEqual(["2 Milk,!!"]);
});

// Both letters are the first new one of their note and come from the same client in the same
// submission. Names built from those facts alone would be equal, and the history would then hold
// two different letters for one.
test("letters that come with one submission into two notes have names of their own", () => {
  const room = roomOf(documentOf(note("live"), [note("pin")]));
  const sent = { document: documentOf(note("live", "a"), [note("pin", "b")]), baseDocument: room.document };
  const { letters } = commit(room, accept(room, sent)).textHistory;
  const names = ["live", "pin"].flatMap((id) => Array.from(letters.get(id)!.runs, ({ author }) => author));
  expect(new Set(names).size).toBe(2);
});

test("the letters of a live note that somebody saves while the timer clears it keep their names", () => {
  const timer = { autoClearSeconds: 15 } as const;
  const room = roomOf(documentOf(note("live"), [], timer));
  const written = commit(room, accept(room, { document: documentOf(note("live", "Milk"), [], timer) }));
  const { live } = written.document;
  const document = documentOf(note("next"), [], { version: 7, ...timer });
  // The timer's step to version 7, built by hand: the text is in the history and its id counts as
  // deleted, while the client is saving the note as it was at version 6. documentHistory still
  // ends there.
  const cleared = {
    ...written,
    document,
    deletedPinIds: new Set(["live"]),
    autoDeletedNotes: [{ id: "auto-delete:live:9000", note: live, deletedAt: 9000, ...timer }],
    textHistory: followTexts(written.textHistory, written.document, document),
  };
  const listLetters = ({ letters }: MergingRoom["textHistory"], id: string) => [...letters.get(id)!.runs];
  // Tried with the text as it was and with one more letter. In both cases the first run of the pin
  // must equal that of the cleared note, under whatever id the pin has, so that others who were
  // writing there can go on.
  for (const text of ["Milk", "Milk!"]) {
    const saved = documentOf(note("new"), [note("live", text)], { version: 6, ...timer });
    const next = commit(cleared, accept(cleared, { document: saved, baseDocument: written.document }));
    const [pin] = next.document.pins;
    expect(pin!.text).toBe(text);
    expect(listLetters(next.textHistory, pin!.id)[0]).toEqual(listLetters(written.textHistory, "live")[0]);
  }
});

// Only the first name has a client in it, one whose id ends with a colon. That ending must not
// look like the two other forms, which belong to nobody: an author without a client, and a note's
// text named as a whole.
test("letters are somebody's also where his id ends with a colon", () => {
  const names = [
    nameAuthor(5, authorOf("pc", "phone:"), "a"),
    nameAuthor(5, authorOf("pc"), "a"),
    nameWhole(note("a", "b")),
  ];
  expect(names.map(isNobodys)).toEqual([false, true, true]);
});

// The base is the text before the "!", and the room's own "!" came along with the change of id.
// Because the history was told of the rename, it can see that this letter is later than the base
// and not the one being sent.
test("the room follows the letters of a note that gets another id", () => {
  const before = documentOf(note("live"), [note("old", "Milk")]);
  const after = documentOf(note("live"), [note("new", "Milk!")], { version: 6 });
  const renames = new Map([["old", "new"]]);
  const room = {
    ...roomOf(after),
    textHistory: followTexts(createTextHistory(before), before, after, { renames }),
  };
  const written = (text: string) => documentOf(note("live"), [note("new", text)]);
  const { document } = accept(room, { document: written("Milk!"), baseDocument: written("Milk") });
  // By the texts alone, both might be the same letter.
  expect(textsOf(document)).toEqual(["Milk!!"]);
});

/** The history of a room whose note "old" becomes "new" wherever the next document has that. */
const followRenamed = (documents: LiveDocument[]) =>
  documents.slice(1).reduce((history, document, index) => {
    // The slice drops the first document, so documents[index] is the one before document. If there
    // is no note "new", the map gets undefined and is empty, which means that nothing was renamed.
    const renames = new Map(findNote(document, "new") && [["old", "new"]]);
    return followTexts(history, documents[index]!, document, { renames });
  }, createTextHistory(documents[0]!));

// At version 0 the text was "Milk", so four letters are known; the "!" of version 1 isn't among
// them. Both ids lead to the same object, even though the note has gone from the last document.
test("the letters that a note had are the same by each id that it has had", () => {
  const texts = [note("old", "Milk"), note("old", "Milk!"), note("new", "Milk!"), note("other")];
  const history = followRenamed(texts.map((live, version) => documentOf(live, [], { version })));
  const [known, other] = ["old", "new"].map((id) => followNote(history, id, 0).letters);
  expect(other).toBe(known);
  expect(known!.runs).toHaveLength(4);
});

// The rename can still be followed, so the id is "new". But the board was emptied together with 51
// pins in between, and the letters are null: the later note with the same text isn't taken for the
// same writing.
test("nobody knows the letters of a note that was deleted with many others, also when one of its id is there again", () => {
  const others = (text: string) => Array.from({ length: 50 }, (_, index) => note(`${index}`, text));
  const [former, present] = [note("old", "Milk"), note("new", "Milk")];
  const boards = [[...others("a"), former], [...others("b"), present], [], [former], [present]];
  const history = followRenamed(boards.map((pins, version) => documentOf(note("live"), pins, { version })));
  expect(followNote(history, "old", 0)).toEqual({ id: "new", letters: null });
});

// Two notes are renamed to "kept", whose text is "Milk". The letters must come from "one", which
// had that text, and not from "other", though it is the later entry in the map.
test("of two notes that become one, the text that stays keeps its letters", () => {
  const before = documentOf(note("live"), [note("one", "Milk"), note("other", "Bread")]);
  const after = documentOf(note("live"), [note("kept", "Milk")], { version: 6 });
  const renames = new Map(["one", "other"].map((id) => [id, "kept"]));
  const { letters } = followTexts(createTextHistory(before), before, after, { renames });
  expect([...letters.get("kept")!.runs]).toEqual([{ author: "one", first: 0, length: 4 }]);
});

// An interval that matches the 30 seconds of the document sets a new deadline from the relay's
// clock, 30 s plus 5 s: NOW + 35_000. An interval of 15_000 doesn't fit the setting, and with none
// at all there is nothing to count from, so the deadline that was sent remains.
test.each([
  [30_000, NOW + 35_000],
  [15_000, 9_000_000],
  [undefined, 9_000_000],
])("an interval of %s ms makes the deadline %i", (autoClearIntervalMs, deadline) => {
  const timed = { autoClearSeconds: 30, autoClearDeadline: 9_000_000 } as const;
  const document = documentOf(note("live", "Milk"), [], timed);
  const sent = { document, autoClearIntervalMs } as Sent;
  expect(accept(roomOf(documentOf(note("live"))), sent).document.autoClearDeadline).toBe(deadline);
});

/**
 * U+FFFC is the object replacement character, which marks the place of an attachment in the text.
 * An uploadingDeviceId on the attachment means that the picture is still being stored.
 */
const withPicture = (isStored: boolean) =>
  note("live", "\uFFFC", { attachments: [asset(isStored ? {} : { uploadingDeviceId: "you" })] });
const after = (seconds: 15 | 30 | 60, autoClearDeadline: number | null = null) => ({
  autoClearSeconds: seconds,
  autoClearDeadline,
});

/** What two do at the same time, whichever comes first. */
test.each<[string, LiveDocument, LiveDocument, LiveDocument, (number | null)[]]>([
  [
    "switches it on while a picture is being stored, which ends",
    documentOf(withPicture(false)),
    documentOf(withPicture(false), [], after(15)),
    documentOf(withPicture(true)),
    [NOW + 20_000, NOW + 20_000],
  ],
  [
    "switches it on for an empty note, in which another begins to write",
    documentOf(note("live")),
    documentOf(note("live"), [], after(30)),
    documentOf(note("live", "Milk")),
    [NOW + 35_000, NOW + 35_000],
  ],
  [
    "chooses another interval than the one whose picture is stored now",
    documentOf(withPicture(false)),
    documentOf(withPicture(false), [], after(15)),
    documentOf(withPicture(true), [], after(60, 9_000_000)),
    [9_000_000, NOW + 20_000],
  ],
  [
    "clears the note while another writes in it",
    documentOf(note("live", "Milk"), [], after(15, 9_000_000)),
    documentOf(note("live"), [], after(15)),
    documentOf(note("live", "Milk, eggs"), [], after(15, 9_000_500)),
    [9_000_500, NOW + 20_000],
  ],
  [
    "writes while another draws, for whom it stands still",
    documentOf(note("live", "Milk"), [], after(15, 9_000_000)),
    documentOf(note("live", "Milk"), [], after(15)),
    documentOf(note("live", "Milk"), [note("pin", "Bread")], after(15, 9_000_000)),
    [null, null],
  ],
])("the timer runs when one %s", (_, baseDocument, one, other, deadlines) => {
  // Both submissions have the same base, so the second doesn't know of the first. The expected
  // pair has the result for "one" first and then for "other" first. 15 s gives NOW + 20_000 and 30
  // s NOW + 35_000. Where each sets a deadline the later arrival prevails, and where one stops the
  // clock for drawing it stands still in both orders.
  const send = (first: LiveDocument, second: LiveDocument) => {
    const room = roomOf(baseDocument);
    const taken = commit(room, accept(room, { document: first, baseDocument }));
    return accept(taken, { document: second, baseDocument }).document.autoClearDeadline;
  };
  expect([send(one, other), send(other, one)]).toEqual(deadlines);
});

// The base has "Milk" and the history entry has it too, so " and bread" is new writing in a
// cleared note. The whole text returns to the live note, and the entry disappears with it;
// otherwise the same words would be on the board and in the history.
test("text written offline after the timer was switched off comes back from the history", () => {
  const timed = { autoClearSeconds: 30, autoClearDeadline: 9000 } as const;
  const written = note("live", "Milk", { color: "blue" });
  const entry = {
    id: "auto-delete:live:9000",
    note: written,
    deletedAt: 9000,
    autoClearSeconds: 30,
  } as const;
  const room = roomOf(documentOf(note("live"), [], { version: 6 }), {
    autoDeletedNotes: [entry],
    deletedPinIds: new Set(["live"]),
  });
  const { document, autoDeletedNotes } = accept(room, {
    document: documentOf(note("live", "Milk and bread", { color: "blue" })),
    baseDocument: documentOf(written, [], timed),
  });
  expect([document.live.text, autoDeletedNotes]).toEqual(["Milk and bread", []]);
});

/** The timer has cleared the live note "live"; somebody has written in it again. */
const cleared = () => roomOf(documentOf(note("live", "New text")), { deletedPinIds: new Set(["live"]) });
/**
 * The pin has the id "live", which the room counts as deleted and at the same time uses for its
 * present live note. So the pin can't be taken over under that id without colliding with one or
 * the other.
 */
const saved = (text: string, more: Partial<LiveDocument> = {}) =>
  documentOf(note("next"), [note("live", text)], more);

test("who has lost his base goes on in his note, also in the middle; where the room has more, both stay", () => {
  // With no base the room's text is the only thing to compare with. "Oat, barley and rye" contains
  // all that the room has and replaces it. "Oat and barley" lacks "rye", and nobody can tell
  // whether that was deleted or never seen, so it becomes a pin beside the room's text.
  const send = (text: string, updatedAt = NOW) => {
    const room = roomOf(documentOf(note("live", "Oat and rye", { color: "yellow" })));
    const live = note("live", text, { updatedAt });
    const { document } = accept(room, { document: documentOf(live), unknownBase: true });
    return [document.live.text, ...textsOf(document)];
  };
  expect(send("Oat, barley and rye")).toEqual(["Oat, barley and rye"]);
  expect(send("Oat and rye", 1)).toEqual(["Oat and rye"]);
  expect(send("Oat and barley")).toEqual(["Oat and rye", "Oat and barley"]);
});

test("text written offline in a live note that was cleared meanwhile stays in it, also without a base", () => {
  const entry = {
    id: "auto-delete:live:9000",
    note: note("live", "Milk"),
    deletedAt: 9000,
    autoClearSeconds: 15,
  } as const;
  const room = roomOf(documentOf(note("live", "", { updatedAt: 9000 }), [], { version: 6 }), {
    deletedPinIds: new Set(["live"]),
    autoDeletedNotes: [entry],
  });
  // The history entry replaces the missing base. "Milk and bread" is more than what was cleared
  // and returns; "Milk" is exactly that, so it is a stale copy and the note stays empty.
  const send = (text: string) =>
    accept(room, { document: documentOf(note("live", text)), unknownBase: true }).document.live.text;
  expect(["Milk and bread", "Milk"].map(send)).toEqual(["Milk and bread", ""]);
});

test("a pin saved after the live note was cleared stays, under an id of its own", () => {
  // The active note is passed separately, with the old id. When the pin gets its new one, active
  // has to change with it, or it would point at a note that no longer exists. The old id stays in
  // deletedPinIds, also because the message names it.
  const { document, deletedPinIds } = accept(cleared(), {
    document: { ...saved("New text"), active: note("live", "New text") },
    deletedPinIds: ["live"],
  });
  const [pin] = document.pins;
  expect(pin).toMatchObject({ text: "New text", id: expect.stringMatching(/^note-/) });
  expect(document.active).toEqual(pin);
  expect([...deletedPinIds]).toEqual(["live"]);
});

test("what its client still has under way neither loses that pin nor doubles it", () => {
  const room = cleared();
  const first = accept(room, { document: saved("New text"), baseDocument: room.document });
  const next = commit(room, first);
  // This was sent before the client heard of the pin's new id: it uses the old one and even lists
  // it as deleted. With first.submission the renaming is known; without it the same pin has to be
  // recognized from the board alone.
  const late = {
    document: saved("New text, and more"),
    baseDocument: room.document,
    deletedPinIds: ["live"],
  };
  // On the same connection, and after a reconnect that forgot what was sent before.
  for (const last of [first.submission, undefined]) {
    const second = accept(next, late, last);
    expect(textsOf(second.document)).toEqual(["New text, and more"]);
    expect(second.document.pins[0]!.id).toBe(first.document.pins[0]!.id);
  }
});

// The other client has the note as the live one, but its text has moved into a pin in the
// meantime. His " by two" follows the text there, and the new live note stays empty.
test("what another client wrote in the live note meanwhile goes into the saved pin", () => {
  const room = cleared();
  const next = commit(room, accept(room, { document: saved("New text") }));
  const { document } = accept(next, {
    document: documentOf(note("live", "New text by two")),
    baseDocument: room.document,
  });
  expect([textsOf(document), document.live.text]).toEqual([["New text by two"], ""]);
});

test("text written in a saved pin that the timer has just cleared isn't lost, a stale copy is gone", () => {
  const pin = note("pin", "Old");
  const room = roomOf(documentOf(note("live"), [], { version: 6 }), {
    deletedPinIds: new Set(["pin"]),
    autoDeletedNotes: [{ id: "auto-delete:pin:9000", note: pin, deletedAt: 9000, autoClearSeconds: 15 }],
  });
  const before = documentOf(note("live"), [pin]);
  // "Old and new" goes beyond the base, so somebody has written and the pin comes back. The
  // unchanged document in the second check only repeats what the timer has cleared, and restoring
  // it would undo the clearing.
  const write = (text: string) => ({ ...before, pins: [note("pin", text)], active: note("pin", text) });
  expect(textsOf(accept(room, { document: write("Old and new"), baseDocument: before }).document)).toEqual([
    "Old and new",
  ]);
  expect(textsOf(accept(room, { document: before, baseDocument: before }).document)).toEqual([]);
});

test.each(["live", "next"])(
  "who saves the live note in the moment when the timer clears it has all of it in the pin (live since: %s)",
  (next) => {
    const points = [{ x: 0.5, y: 0.5, pressure: 1, timestamp: 1 }];
    const drawings = [{ id: "a", kind: "pen" as const, color: "#111111", opacity: 1, width: 0.01, points }];
    const live = note("live", "Milk", { drawings });
    const timer = { autoClearSeconds: 15 } as const;
    const entry = { id: "auto-delete:live:9000", note: live, deletedAt: 9000, ...timer };
    const room = roomOf(documentOf(note(next), [], { version: 6, ...timer }), {
      deletedPinIds: new Set(["live"]),
      autoDeletedNotes: [entry],
    });
    // The text equals both the base and the history entry, which for an unchanged pin would mean a
    // stale copy. But the note was live in the base and is a pin now: saving it is a decision, and
    // it has to keep the drawings as well as the text.
    const { document } = accept(room, {
      document: documentOf(note("new"), [live], timer),
      baseDocument: documentOf(live, [], { autoClearDeadline: 9000, ...timer }),
    });
    expect(document.pins).toMatchObject([{ text: "Milk", drawings }]);
  },
);

test("whoever writes on in a live note that the timer has cleared does so in the next one, and in the one after it", () => {
  const entry = (id: string, text: string) => ({
    id: `auto-delete-${id}`,
    note: note(id, text),
    deletedAt: 1,
    autoClearSeconds: 15 as const,
    deletionReason: "timer" as const,
  });
  // Adds the history entry and the deleted id but leaves the text history as it was. The reducer
  // therefore isn't told which note follows which and has to find the way from "first" to the
  // present live note itself.
  const clear = (room: MergingRoom, id: string, text: string, next: string): MergingRoom => ({
    ...room,
    document: documentOf(note(next), [], { version: room.document.version + 1 }),
    autoDeletedNotes: [...room.autoDeletedNotes, entry(id, text)],
    deletedPinIds: new Set([...room.deletedPinIds, id]),
  });
  const base = documentOf(note("first", "Milk"));
  const write = (room: MergingRoom, text: string, last?: Submission) =>
    accept(room, { document: documentOf(note("first", text)), baseDocument: base }, last);

  // The client calls its note "first" throughout and keeps the same base. The room's live note is
  // "second" for the first edit and "third" for the next two. The chain of submissions has to lead
  // across both changes, without a pin being left behind on the way.
  const cleared = clear(roomOf(base), "first", "Milk", "second");
  const one = write(cleared, "Milk,");
  expect([one.document.live.id, one.document.live.text, one.document.pins]).toEqual(["second", "Milk,", []]);
  const clearedAgain = clear(commit(cleared, one), "second", "Milk,", "third");
  const two = write(clearedAgain, "Milk, b", one.submission);
  const three = write(commit(clearedAgain, two), "Milk, br", two.submission);
  expect([three.document.live.id, three.document.live.text, three.document.pins]).toEqual([
    "third",
    "Milk, br",
    [],
  ]);
  // The client hears that its note was cleared and saves it under another id, which doesn't make it another note.
  const saved = note(newNoteIds("first").next().value, "Milk, br");
  const message = { document: documentOf(note("fourth"), [saved]) } as DocumentUpdateMessage;
  // followNoteIds runs before the reducer and returns the room, message and last that fit
  // together, so all three have to be passed on. It links the client's new id to the note it was
  // writing in, and the pin ends up as "third", the id the room has for that text.
  const input = followNoteIds(commit(clearedAgain, three) as RelayRoom, message, three.submission);
  const four = accept(input.room, input.message, input.last);
  expect(four.document.pins.map(({ id, text }) => [id, text])).toEqual([["third", "Milk, br"]]);
});

test("a cleared text is in one note once where two write on in it, and nobody knows any more what one of them had begun with", () => {
  const empty = documentOf(note("first"));
  const typed = accept(roomOf(empty), { document: documentOf(note("first", "Milk")), baseDocument: empty });
  const shared = commit(roomOf(empty), typed);
  const document = documentOf(note("second"), [], { version: 7 });
  const cleared = {
    ...shared,
    document,
    deletedPinIds: new Set(["first"]),
    textHistory: followTexts(shared.textHistory, shared.document, document, {
      renames: new Map([["first", "second"]]),
    }),
  };
  // This client has only "Milk" and no base, so the relay can't tell what he had begun with. His
  // text and that of the other one, who does have a base, can't be related letter by letter: they
  // stay two notes, "Milk!" and "Milk?", and neither has the word twice.
  const lost = accept(cleared, { document: documentOf(note("first", "Milk")), unknownBase: true });
  const room = commit(cleared, lost);
  const back = accept(room, { document: documentOf(note("first", "Milk!")) }, lost.submission);
  const other = {
    document: documentOf(note("first", "Milk?"), [], { version: 6 }),
    baseDocument: shared.document,
  };
  const next = accept(commit(room, back), { ...other, clientId: "other" }).document;
  expect([next.live.text, textsOf(next)]).toEqual(["Milk!", ["Milk?"]]);
});

test("pins that nobody touched stay the room's own list, which says the same as any other with them", () => {
  const [live, a, b] = [note("live", "Mil", { createdByClientId: "you" }), note("a", "A"), note("b", "B")];
  const before = roomOf(documentOf(live, [a, b]));
  const submit = (room: MergingRoom, text: string, more: Partial<Sent> = {}, last?: Submission) => {
    const sent = { document: documentOf({ ...live, text }, room.document.pins), ...more };
    // The same submission goes in twice: once with the room's own pin array, and once as a deep
    // copy in which no object is identical. A shortcut for an unchanged list must give the same
    // result as comparing the pins one by one.
    const own = accept(room, { ...sent, document: { ...sent.document, pins: room.document.pins } }, last);
    expect(own).toEqual(accept(room, structuredClone(sent), last));
    return own;
  };
  const first = submit(before, "Milk");
  // toBe checks the identity of the array. The next submission can then be recognized as untouched
  // in the same way, which is what the second round relies on.
  expect(first.document.pins).toBe(before.document.pins);
  const second = submit(commit(before, first), "Milk!", {}, first.submission);
  expect(second.document.pins).toBe(before.document.pins);
  // The list is still the room's own here, but a pin is named as deleted. That must count in spite
  // of the identical array.
  expect(submit(before, "Milk", { deletedPinIds: ["a"] }).document.pins).toEqual([b]);
});

// In the first row 1999 pins leave place for one more, as 2000 is the most that a board holds. In
// the second the weight decides: a "長" takes three bytes in UTF-8, so the 17 pins come to 17 ×
// 870,000 = 14,790,000 bytes. The first addition of 900,000 still fits, the second doesn't.
test.each([
  { filledWith: "pins", count: 1999, text: "", added: ["a", "b"] },
  {
    filledWith: "megabytes",
    count: 17,
    text: "長".repeat(290_000),
    added: ["a", "b"].map((text) => text.repeat(900_000)),
  },
])(
  "when two devices fill a board with $filledWith at once, what has no place goes into the history, and the rest goes through",
  ({ count, text, added }) => {
    const pins = Array.from({ length: count }, (_, index) => note(`p${index}`, text));
    const base = documentOf(note("live"), pins);
    const [ours, theirs] = added.map((more) => note(more.slice(0, 9), more));
    const room = commit(
      roomOf(base),
      accept(roomOf(base), { document: { ...base, pins: [...pins, ours!] } }),
    );
    const document = documentOf(note("live", "Milk"), [...pins, theirs!]);
    // Both devices started from the same base, so the second one couldn't know that the place was
    // taken. Its pin goes into the history whole, and the "Milk" typed along with it must not be
    // refused on that account.
    const settled = accept(room, { document, baseDocument: base });
    expect(settled.document.live.text).toBe("Milk");
    expect(settled.document.pins.map(({ id }) => id)).toEqual([...pins, ours!].map(({ id }) => id));
    expect(settled.autoDeletedNotes.map((entry) => entry.note.text)).toEqual([theirs!.text]);
  },
);

test("who saves on a board that others have filled finds it in the history, where many pins share a few entries; what is more than that can keep stays with its author", () => {
  const pinsOf = (count: number, name: string) =>
    Array.from({ length: count }, (_, index) => note(`${name}${index}`, `${name}${index}`));
  const base = documentOf(note("live", "Milk"), pinsOf(1990, "p"));
  // The sender's base has 1990 pins and lets him believe that there is room, while others have
  // brought the board to 2000 since. His save would be pin 2001.
  const room = roomOf({ ...base, pins: pinsOf(2000, "p"), version: base.version + 1 });
  const save = documentOf(note("next"), [...base.pins, base.live]);
  const saved = accept(room, { document: save, baseDocument: base });
  expect(saved).toMatchObject({
    document: { live: { id: "next" }, pins: { length: 2000 } },
    isBoardFull: true,
  });
  expect(saved.autoDeletedNotes.map((entry) => entry.note.text)).toEqual(["Milk"]);
  expect(saved.deletedPinIds).toContain(base.live.id); // the group would count it

  const added = pinsOf(12, "q");
  const submit = (pins: NuvrelNote[]) => ({
    document: documentOf(base.live, [...base.pins, ...pins]),
    baseDocument: base,
  });
  const history = accept(room, submit(added)).autoDeletedNotes.map((entry) => entry.note.text);
  // The twelve pins share four entries, their texts joined by blank lines. Splitting them again
  // must give the twelve texts, none lost and none double; their order among the entries isn't
  // fixed, so both sides are sorted.
  expect(history).toHaveLength(4);
  expect(history.flatMap((text) => text.split("\n\n")).toSorted()).toEqual(
    added.map(({ text }) => text).toSorted(),
  );
  // Twelve texts of 500,000 letters are 6,000,000 together, more than the history takes. Nothing
  // of the submission is accepted then, so its author still has it. reduce is called directly
  // because accept would throw.
  const long = added.map((pin) => ({ ...pin, text: "x".repeat(500_000) }));
  expect(reduce(room, submit(long))).toEqual({ refusal: BOARD_IS_FULL });
});

test("who comes back after a long absence leaves others' letters as they are, also for those who are writing there", () => {
  const write = (room: MergingRoom, clientId: string, version: number, text: string, last?: Submission) => {
    // Asserts that the version is still in the room's history, so a test may only name versions
    // that have been committed. The reducer itself gets the base along with the submission.
    const baseDocument = room.documentHistory.get(version)!;
    const document = { ...baseDocument, ...documentOf(note("live", text), [], { version }) };
    const update = accept(room, { clientId, document, baseDocument }, last);
    return { room: commit(room, update), last: update.submission };
  };
  const first = write(roomOf(documentOf(note("live", "Bob"))), "away", 5, "Bob ");
  const second = write(first.room, "other", 6, "Bob tea");
  const { room } = write(second.room, "other", 7, "Bob tea, milk");
  // The room forgets how the letters changed before version 8, though it still has the documents.
  // The returning client's base is version 7, so "Bobby" has to be placed by comparing texts. Had
  // that given the letters of "tea" new names, the other client's change from "tea" to "ten", made
  // at version 8, would no longer find its place.
  const forgetful = { ...room, textHistory: { ...room.textHistory, since: 8, steps: [] } };
  const back = write(forgetful, "away", 7, "Bobby tea", first.last);
  const { document } = write(back.room, "other", 8, "Bob ten, milk").room;
  expect(document.live.text).toBe("Bobby ten, milk");
});

test("who comes back after a long absence to a cleared note names only letters that his text has had: other computers read no others", () => {
  const start = roomOf(documentOf(note("live", "Bob")));
  const first = accept(start, { document: documentOf(note("live", "Bob ")) });
  const written = commit(start, first);
  const cleared = replaceLive({ ...written, textHistory: createTextHistory(written.document) }, note("live"));
  const room = commit(
    cleared,
    accept(cleared, { clientId: "other", document: documentOf(note("live", "tea"), [], { version: 7 }) }),
  );
  const baseDocument = documentOf(note("live", "Bob 2 tea"), [], { version: 4 });
  const document = documentOf(note("live", "Bob 2 tea!", { updatedAt: NOW + 1 }), [], { version: 4 });
  const { texts } = accept(room, { document, baseDocument }, first.submission);
  const { runs, seen } = texts.letters!.get("live")!;
  // runs has the letters of the text and seen the highest number known for each name. A letter
  // numbered above that would be one the text claims never to have had. The -1 makes a name that
  // is absent from seen fail too, even for its letter 0.
  expect([...findSeen(runs)].filter(([name, last]) => last > (seen.get(name) ?? -1))).toEqual([]);
});

// Each step adds one letter in a version of its own and without any word about its letters. Named
// by version they would be four runs and four names, and a long text would grow by one of each per
// letter; they have to be joined to a single run.
test("what somebody types on another computer is one stretch of letters, however long it gets", () => {
  let document = documentOf(note("live"));
  let history = createTextHistory(document);
  for (const text of ["M", "Mi", "Mil", "Milk"]) {
    const next = documentOf(note("live", text), [], { version: document.version + 1 });
    history = followTexts(history, document, next);
    document = next;
  }
  const { runs, seen } = history.letters.get("live")!;
  expect([[...runs].length, seen.size]).toEqual([1, 1]);
});

test("of very many new texts at once only some are looked through for what stayed, but small changes always are", () => {
  // Chinese stands by itself; letters between others would count as one word with them.
  const rewritten = ["ab", "cd"].map((letters) =>
    [...letters].map((letter) => letter.repeat(240)).join("牛乳牛乳"),
  );
  // Forty pairs of long texts, in which only the middle "牛乳牛乳" is the same on both sides, and last
  // a short pair with index 40.
  const texts = [...new Array<string[]>(40).fill(rewritten), ["one two three", "1 two 3"]];
  const write = (side: 0 | 1) =>
    documentOf(
      note("live"),
      texts.map((versions, index) => note(`${index}`, versions[side], { updatedAt: side })),
    );
  const { letters } = accept(roomOf(write(0)), { document: write(1) }).texts;
  const countRuns = (id: string) => [...letters!.get(id)!.runs].length;
  // Three runs mean that the middle was recognized: new letters, kept ones, new ones. Text 0 is
  // still looked through, while text 39 comes after the effort is used up and counts as new from
  // end to end, one run. Text 40 comes later still, but it is small: "1", " two " and "3" again
  // make three.
  expect(["0", "39", "40"].map(countRuns)).toEqual([3, 1, 3]);
});
