import type { DocumentUpdateMessage, LiveDocument, NuvrelNote, RoomDocumentState } from "@vantorel/protocol";
import { expect, test } from "vitest";
import type { Submitter } from "../../src/merging/createNoteJoins.js";
import { type DocumentUpdate, reduceDocumentUpdate } from "../../src/merging/reduceDocumentUpdate.js";
import { createRoom } from "../../src/rooms/createRoom.js";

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
const roomOf = (document: LiveDocument, more: Partial<RoomDocumentState> = {}): RoomDocumentState => ({
  ...createRoom("123456", [], NOW),
  document,
  documentHistory: new Map([[document.version, document]]),
  ...more,
});

type Submission = Partial<DocumentUpdateMessage> & { document: LiveDocument };
const reduce = (room: RoomDocumentState, submission: Submission, submitter: Submitter = {}) => {
  const message = { type: "document:update", code: "123456", clientId: "me", ...submission } as const;
  return reduceDocumentUpdate(room, message, submitter, NOW);
};
const accept = (...submission: Parameters<typeof reduce>): DocumentUpdate => {
  const update = reduce(...submission);
  if ("refusal" in update) throw new Error(update.refusal);
  return update;
};
const commit = (room: RoomDocumentState, update: DocumentUpdate): RoomDocumentState => ({
  ...room,
  ...update,
  documentHistory: new Map([...room.documentHistory, [update.document.version, update.document]]),
});
const textsOf = ({ pins }: LiveDocument) => pins.map((pin) => pin.text);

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

test("a base from the future is refused", () => {
  const document = documentOf(note("live"));
  const refused = reduce(roomOf(document), { document, baseDocument: { ...document, version: 6 } });
  expect(refused).toEqual({ refusal: "Document base version is invalid." });
});

test("a pin that the base had and the submission lacks is deleted for good", () => {
  const room = roomOf(documentOf(note("live"), [note("a", "A"), note("b", "B")]));
  const { document, deletedPinIds } = accept(room, { document: documentOf(note("live"), [note("b", "B")]) });
  expect([textsOf(document), [...deletedPinIds]]).toEqual([["B"], ["a"]]);
  const unsure = accept(room, { document: documentOf(note("live"), []), unknownBase: true });
  expect(textsOf(unsure.document)).toEqual(["A", "B"]);
});

test("the second of two quick updates starts from the first, not from the room's version", () => {
  const room = roomOf(documentOf(note("live"), [note("a", "A")]));
  const first = accept(room, { document: documentOf(note("live", "M"), []) });
  const next = commit(room, first);
  const second = accept(
    next,
    { document: documentOf(note("live", "Mi"), []) },
    { lastSubmitted: first.submitted },
  );
  expect([second.document.live.text, textsOf(second.document)]).toEqual(["Mi", []]);
});

test("only a decision made after its restoration deletes a restored pin", () => {
  const document = documentOf(note("live"), [note("back", "Restored")]);
  const room = roomOf(document, { protectedRestoredPins: new Map([["back", 5]]) });
  const without = (version: number) => documentOf(note("live", "x"), [], { version });
  const older = accept(room, { document: without(4), baseDocument: without(4), deletedPinIds: ["back"] });
  expect(textsOf(older.document)).toEqual(["Restored"]);
  expect(textsOf(accept(room, { document: without(5) }).document)).toEqual(["Restored"]);
  const archivedSince = { ...room, deletedPinIds: new Set(["back"]) };
  for (const decided of [
    accept(room, { document: without(5), deletedPinIds: ["back"] }),
    accept(archivedSince, { document: without(4), baseDocument: without(4) }),
  ])
    expect([textsOf(decided.document), decided.protectedRestoredPins.size]).toEqual([[], 0]);
});

test("what one window types and another of the same device sends too is there once", () => {
  const written = (text: string, updatedAt: number) =>
    documentOf(note("live"), [note("pin", text, { updatedAt })]);
  const steps = ["Milk", "Milk,", "Milk, e", "Milk, egg"].map(written);
  let room = roomOf(steps[0]!);
  const last: Record<string, LiveDocument> = { board: steps[0]!, main: steps[0]!, phone: steps[0]! };
  const send = (window: "board" | "main" | "phone", document: LiveDocument) => {
    const otherWindows = { board: [last.main!], main: [last.board!], phone: [] }[window];
    room = commit(room, accept(room, { document }, { lastSubmitted: last[window], otherWindows }));
    last[window] = document;
  };
  send("board", steps[1]!);
  send("phone", written("2 Milk", 9));
  send("board", steps[2]!);
  send("main", steps[1]!);
  send("main", steps[3]!);
  send("board", steps[3]!);
  expect(textsOf(room.document)).toEqual(["2 Milk, egg"]);
});

test.each([
  ["wrote offline beside others", "Milk, eggs", 5, "Milk, butter", "Milk, eggs, butter"],
  ["sends again with what it took in meanwhile", "2 Milk, eggs", 6, "2 Milk, eggs, a", "2 Milk, eggs, a"],
])("what a client %s is there once and whole", (_, current, version, sent, joined) => {
  const room = roomOf(documentOf(note("live", current), [], { version: 7 }));
  const submission = {
    document: documentOf(note("live", sent), [], { version }),
    baseDocument: documentOf(note("live", "Milk")),
  };
  expect(accept(room, submission, { lastSubmitted: room.document }).document.live.text).toBe(joined);
});

test("what others write in a pin while somebody deletes it is in the history", () => {
  const before = documentOf(note("live"), [note("a", "Milk")]);
  const written = (text: string) => ({
    document: documentOf(note("live"), [note("a", text)]),
    baseDocument: before,
  });
  const deleted = { document: documentOf(note("live")), baseDocument: before, deletedPinIds: ["a"] };
  const historyAfter = (...submissions: Submission[]) => {
    let room = roomOf(before);
    for (const submission of submissions) room = commit(room, accept(room, submission));
    expect(textsOf(room.document)).toEqual([]);
    return room.autoDeletedNotes.map((entry) => entry.note.text);
  };
  expect(historyAfter(written("Milk, eggs"), deleted)).toEqual(["Milk, eggs"]);
  expect(historyAfter(deleted, written("Milk, e"), written("Milk, eggs"))).toEqual(["Milk, eggs"]);
  expect(historyAfter(deleted, written("Milk"))).toEqual([]);
});

test.each([
  [30_000, NOW + 35_000],
  [15_000, 9_000_000],
  [undefined, 9_000_000],
])("an interval of %s ms makes the deadline %i", (autoClearIntervalMs, deadline) => {
  const timed = { autoClearSeconds: 30, autoClearDeadline: 9_000_000 } as const;
  const document = documentOf(note("live", "Milk"), [], timed);
  const sent = { document, autoClearIntervalMs } as Submission;
  expect(accept(roomOf(documentOf(note("live"))), sent).document.autoClearDeadline).toBe(deadline);
});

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
const saved = (text: string, more: Partial<LiveDocument> = {}) =>
  documentOf(note("next"), [note("live", text)], more);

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
  const send = (text: string) =>
    accept(room, { document: documentOf(note("live", text)), unknownBase: true }).document.live.text;
  expect(["Milk and bread", "Milk"].map(send)).toEqual(["Milk and bread", ""]);
});

test("a pin saved after the live note was cleared stays, under an id of its own", () => {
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
  const late = {
    document: saved("New text, and more"),
    baseDocument: room.document,
    deletedPinIds: ["live"],
  };
  // On the same connection, and after a reconnect that forgot what was sent before.
  for (const lastSubmitted of [first.submitted, undefined]) {
    const second = accept(next, late, { lastSubmitted });
    expect(textsOf(second.document)).toEqual(["New text, and more"]);
    expect(second.document.pins[0]!.id).toBe(first.document.pins[0]!.id);
  }
});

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
  const room = roomOf(documentOf(note("live"), [note("pin")], { version: 6 }), {
    deletedPinIds: new Set(["pin"]),
    consumedHistoryIds: new Set(["auto-delete:pin:9000"]),
  });
  const before = documentOf(note("live"), [pin]);
  const write = (text: string) => ({ ...before, pins: [note("pin", text)], active: note("pin", text) });
  expect(textsOf(accept(room, { document: write("Old and new"), baseDocument: before }).document)).toEqual([
    "Old and new",
  ]);
  expect(textsOf(accept(room, { document: before, baseDocument: before }).document)).toEqual([]);
});
