/*
 * Checks that an update which names notes by outdated ids still reaches the right notes of the
 * room. Rooms are put together by hand, with a stub of the bridge that translates ids and, where
 * it matters, a text history that says what became of a note. A client's message goes through
 * `followNoteIds`, and where the merged text counts, its result goes on to `reduceDocumentUpdate`.
 * `submit` does both after replaying a series of documents with `followTexts`, so that renames and
 * letters reach the history as they do when documents follow each other.
 */
import {
  type DocumentUpdateMessage,
  EMPTY_DOCUMENT,
  type LiveDocument,
  type NuvrelNote,
  newNoteIds,
  renameNotes,
  writeLetters,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { findNewIds, followNoteIds } from "../../src/group/followNoteIds.js";
import { reduceDocumentUpdate } from "../../src/merging/reduceDocumentUpdate.js";
import {
  authorOf,
  beginLetters,
  createTextHistory,
  followTexts,
  type KnownLetters,
  nameAuthor,
  type TextHistory,
} from "../../src/merging/textHistory.js";
import type { RelayRoom } from "../../src/model/room.js";
import { createRoom } from "../../src/rooms/createRoom.js";

/**
 * `live` and `active` are one object here, so the two can't contradict each other.
 */
const write = (id: string, text: string): LiveDocument => {
  const document = EMPTY_DOCUMENT(1);
  const live = { ...document.live, id, text };
  return { ...document, active: live, live };
};

const pinOf = (id: string, text: string) => write(id, text).live;

test("whoever cleared his live note, and went on in the next, finds that again when both have other ids", () => {
  // The id of the note after the cleared one is the first that the generator yields for the
  // cleared one's id.
  const next = newNoteIds("live").next().value;
  const present = new Map([
    ["live", "their-live"],
    [next, "their-next"],
  ]);
  // The room's own live note is `shared`, which is neither of the translated ids, so the result
  // can't be right just because the live note was taken by default.
  const room = {
    ...createRoom("123456", [], 1),
    document: write("shared", ""),
    sharing: { bridge: { findNoteId: (id: string) => present.get(id) ?? id } },
  } as unknown as RelayRoom;
  // The base still has the cleared note and the document already the next one: a single message
  // carries both the step to the next note and the text in it.
  const message = { document: write(next, "Milk"), baseDocument: write("live", "") } as DocumentUpdateMessage;
  expect(followNoteIds(room, message, undefined).message.document.live.id).toBe("their-next");
});

test("a restored pin stays though a phone that was away still calls it deleted, by the id from before a pairing", () => {
  const document = EMPTY_DOCUMENT(1);
  const pin = { ...document.live, id: "their-pin", text: "Milk" };
  // The protection is kept under the former id `pin`, while the document has the pin as
  // `their-pin`. Only the bridge connects the two.
  const room = {
    ...createRoom("123456", [], 1),
    document: { ...document, pins: [pin], version: 6 },
    protectedRestoredPins: new Map([["pin", 5]]),
    sharing: { bridge: { findNoteId: (id: string) => (id === "pin" ? pin.id : id) } },
  } as unknown as RelayRoom;
  // Version 4 is below the 5 of the protection, so this deletion is older than the restoring and
  // must not take the pin.
  const sent = { ...document, version: 4 };
  const message = { document: sent, baseDocument: sent, deletedPinIds: ["pin"] } as DocumentUpdateMessage;
  const input = followNoteIds(room, message, undefined);
  expect(reduceDocumentUpdate(input, 1)).toMatchObject({
    document: { pins: [pin] },
  });

  // Who has just written something else has had it until now.
  const shown = { ...document, version: 5 };
  const last = {
    document: { ...shown, pins: [pin] },
    letters: new Map(),
    originVersion: 5,
    renames: new Map(),
  };
  // Now the same deletion comes from version 5, and the last document known to the client had the
  // pin. It is thus meant for the restored pin and goes through.
  const deleted = followNoteIds(room, { ...message, document: shown, baseDocument: shown }, last);
  expect(reduceDocumentUpdate(deleted, 1)).toMatchObject({ document: { pins: [] } });
});

test("a deletion that a window repeats doesn't take the pin that has stayed under another id, as somebody was writing there", () => {
  const document = EMPTY_DOCUMENT(1);
  const pin = { ...document.live, id: "stayed", text: "Milk, eggs" };
  // The step says that `pin` went on as `stayed` at version 5. The bridge returns ids unchanged
  // here, so the history alone can tell that the deletion is about this pin.
  const steps = [{ version: 5, noteId: pin.id, formerId: "pin" }];
  // This is the pin as the client knew it, stored under the version that he sends. It had the text
  // Milk then and has Milk, eggs now, and that addition is what the late deletion would destroy.
  const beforeDeletion = { ...document, pins: [{ ...pin, id: "pin", text: "Milk" }] };
  const room = {
    ...createRoom("123456", [], 1),
    document: { ...document, pins: [pin], version: 6 },
    documentHistory: new Map([[document.version, beforeDeletion]]),
    textHistory: { since: 0, letters: new Map(), steps },
    sharing: { bridge: { findNoteId: (id: string) => id } },
  } as unknown as RelayRoom;
  const message = { document, baseDocument: document, deletedPinIds: ["pin"] } as DocumentUpdateMessage;
  const input = followNoteIds(room, message, undefined);
  expect(reduceDocumentUpdate(input, 1)).toMatchObject({ document: { pins: [pin] } });
});

test("who writes in a note that has got another id in the group, and a further one since, goes on there", () => {
  const document = write("live", "");
  // The way to the note has two parts: the bridge turns `mine` into `shared`, and this step turns
  // `shared` into `stayed`. The order matters, since the step doesn't know the id `mine`.
  const steps = [{ version: 5, noteId: "stayed", formerId: "shared" }];
  const room = {
    ...createRoom("123456", [], 1),
    document: { ...document, pins: [write("stayed", "Milk").live], version: 6 },
    textHistory: { since: 0, letters: new Map(), steps },
    sharing: { bridge: { findNoteId: (id: string) => (id === "mine" ? "shared" : id) } },
  } as unknown as RelayRoom;
  const message = { document: write("mine", "Milk!"), baseDocument: write("mine", "Milk") };
  const input = followNoteIds(room, message as DocumentUpdateMessage, undefined);
  expect(input.message.document.live.id).toBe("stayed");
});

test("a live note that the timer clears goes on in the next one, but in its pin if somebody has saved it meanwhile", () => {
  const before = write("live", "Milk");
  const next = write("next", "");
  // The id `cleared` belongs to the history entry. The note that was cleared is the one inside it,
  // with the id `live`.
  const history = [
    { id: "cleared", note: before.live, deletedAt: 1, autoClearSeconds: 15, deletionReason: "timer" },
  ] as const;
  const find = (...pins: NuvrelNote[]) => {
    // In place of a comparison of letters, a note counts as having those of the live note if its
    // text is Milk.
    const hasLiveLetters = ({ text }: NuvrelNote) => text === "Milk";
    return [...findNewIds(before, { ...next, pins }, (id) => id, history, hasLiveLetters)];
  };
  // Tea has other letters, so the cleared note goes on in `next`. A pin that still has the id
  // `live` needs no new id, and in the last case the pin with the letters takes precedence over
  // `next`.
  expect(find(pinOf("other", "Tea"))).toEqual([["live", "next"]]);
  expect(find(before.live)).toEqual([]);
  expect(find(pinOf("saved", "Milk"))).toEqual([["live", "saved"]]);
});

const boardOf = (...pins: [id: string, text: string][]) => ({
  ...write("live", ""),
  pins: pins.map(([id, text]) => pinOf(id, text)),
});

/** The letters of a text, under a name of their own. */
const typed = (id: string, text: string) => ({
  letters: new Map([[id, beginLetters(nameAuthor(1, authorOf("pc", text), "note"), pinOf(id, text))]]),
});

/**
 * What a room has when a client goes on from the first of some documents after it has shown them all. The timer has cleared the
 * note of the id `cleared`.
 */
function submit(
  documents: readonly (readonly [document: LiveDocument, texts: KnownLetters])[],
  sent: LiveDocument,
  cleared: string,
  findNoteId = (id: string) => id,
): string[][] {
  // The client goes on from the first document, so it is also the base of the message below. Its
  // letters enter the history at once, or an empty map if it comes without any.
  const [[base, { letters = new Map() }]] = documents as [[LiveDocument, KnownLetters]];
  let document: LiveDocument = { ...base, version: 0 };
  let textHistory: TextHistory = { ...createTextHistory(document), letters };
  // The first round leads from the base to itself, both at version 0. With three documents the
  // room therefore ends at version 2.
  for (const [index, [next, texts]] of documents.entries()) {
    const later = { ...next, version: index };
    textHistory = followTexts(textHistory, document, later, texts);
    document = later;
  }
  const entry = { id: "cleared", note: pinOf(cleared, "Milk"), deletedAt: 1, autoClearSeconds: 15 } as const;
  // The cleared id is among the automatically deleted notes and among the deleted pins as well, so
  // what the client writes needs another note to go to.
  const room = {
    ...createRoom("123456", [], 1),
    document,
    textHistory,
    autoDeletedNotes: [{ ...entry, deletionReason: "timer" }],
    deletedPinIds: new Set([cleared]),
    sharing: { bridge: { findNoteId } },
  } as unknown as RelayRoom;
  // Both documents go out as version 0, however far the room has got, which makes the message one
  // from before all the later documents.
  const message = { document: { ...sent, version: 0 }, baseDocument: { ...base, version: 0 } };
  const update = reduceDocumentUpdate(followNoteIds(room, message as DocumentUpdateMessage, undefined), 1);
  // A refusal gives an empty list, which can't equal the notes that the tests expect.
  if ("refusal" in update) return [];
  // The live note comes first, so tests that are about pins alone cut it off with `slice(1)`.
  return [update.document.live, ...update.document.pins].map(({ id, text }) => [id, text]);
}

test.each([
  ["pin", { ...write("live", ""), pins: [pinOf("note", "Milk")] }, "note"],
  ["live note and saves that", write("note", "Milk"), newNoteIds("note").next().value],
])("who writes on in a %s does so in the pin that it has become one with", (_, known, id) => {
  const kept = { ...write("live", ""), pins: [pinOf("kept", "Milk")] };
  const sent = { ...write("live", ""), pins: [pinOf(id, "Milk, tea")] };
  // `typed` names the author by the text and not by the id of the note. `note` and `kept` thus
  // have letters of the same name, and that is the link between them, as no rename is given.
  const documents = [
    [known, typed("note", "Milk")],
    [kept, typed("kept", "Milk")],
  ] as const;
  expect(submit(documents, sent, "note").slice(1)).toEqual([["kept", "Milk, tea"]]);
});

test("who saves what he writes in a live note that others have cleared and saved has it in their pin", () => {
  const savedId = newNoteIds("note").next().value;
  const known = typed("note", "Milk");
  // Nothing is replaced at position 0, and the new text has five characters there: "Eggs " is put
  // before Milk by somebody else, while the letters of Milk stay as they were.
  const added = { start: 0, end: 0, nextStart: 0, nextEnd: 5 };
  const letters = new Map([[savedId, writeLetters(known.letters.get("note")!, [added], "other")]]);
  const saved = { ...write("live", ""), pins: [pinOf(savedId, "Eggs Milk")] };
  const documents = [
    [write("note", "Milk"), known],
    [saved, { letters }],
  ] as const;
  const sent = { ...write("live", ""), pins: [pinOf(savedId, "Milk, tea")] };
  // The bridge leads from `note` to `live`, which is the empty live note of the room. The addition
  // must nevertheless go to the pin: Milk becomes Milk, tea with the client, and so Eggs Milk
  // becomes Eggs Milk, tea.
  const findNoteId = (id: string) => (id === "note" ? "live" : id);
  expect(submit(documents, sent, "note", findNoteId).slice(1)).toEqual([[savedId, "Eggs Milk, tea"]]);
});

test("who writes on in a live note that was cleared does so in the pin that turns up with it, not in that of the next one", () => {
  // The rename leads from `note` to `next`, but the letters of Milk turn up in `saved` one
  // document later. The letters decide here, so `saved` gets the exclamation mark and `next` keeps
  // its Tea.
  const documents = [
    [write("note", "Milk"), typed("note", "Milk")],
    [write("next", ""), { renames: new Map([["note", "next"]]) }],
    [boardOf(["next", "Tea"], ["saved", "Milk"]), typed("saved", "Milk")],
  ] as const;
  expect(submit(documents, write("note", "Milk!"), "note").slice(1)).toEqual([
    ["next", "Tea"],
    ["saved", "Milk!"],
  ]);
});

test("who writes on in a pin that has another id by now changes that, not one that has had the same letters", () => {
  const known = typed("note", "Milk");
  // `other` gets the very letters of `note`, so letters alone would lead to the wrong pin. The
  // rename to `next` has to win, where replacing Milk by Eggs turns Milk tea into Eggs tea.
  const letters = new Map([["other", known.letters.get("note")!]]);
  const documents = [
    [boardOf(["note", "Milk"]), known],
    [boardOf(["next", "Milk"]), { renames: new Map([["note", "next"]]) }],
    [boardOf(["other", "Milk"], ["next", "Milk tea"]), { letters }],
  ] as const;
  expect(submit(documents, boardOf(["note", "Eggs"]), "note").slice(1)).toEqual([
    ["other", "Milk"],
    ["next", "Eggs tea"],
  ]);
});

test("who writes on in a live note that was cleared before its group joined another has all of it in the one there", () => {
  // The last document has neither the letters of Milk nor a rename that leads to it. Adding just
  // the exclamation mark would lose the word before it, so the whole text Milk! is put before Tea.
  const documents = [
    [write("live", "Milk"), typed("live", "Milk")],
    [write("next", ""), { renames: new Map([["live", "next"]]) }],
    [write("shared", "Tea"), typed("shared", "Tea")],
  ] as const;
  const findNoteId = (id: string) => (id === "live" ? "their-live" : id);
  const texts = submit(documents, write("live", "Milk!"), "their-live", findNoteId);
  expect(texts).toEqual([["shared", "Milk! Tea"]]);
});

test("of a client's two notes each stays the one that he means, though the other one has had its id too", () => {
  const document = { ...boardOf(["own", "Milk"], ["other", "Tea"]), version: 1 };
  // By the room's history `note` has become `other`, but by the client's own renames it is `own`,
  // and `second` is `other`. If the history came first, both of his notes would end up in `other`.
  const steps = [{ version: 1, noteId: "other", formerId: "note" }];
  const room = {
    ...createRoom("123456", [], 1),
    document,
    textHistory: { ...createTextHistory({ ...document, version: 0 }), steps },
    sharing: { bridge: { findNoteId: (id: string) => id } },
  } as unknown as RelayRoom;
  const renames = new Map([
    ["note", "own"],
    ["second", "other"],
  ]);
  const last = {
    document: boardOf(["own", "Milk"], ["other", "Tea"]),
    letters: new Map(),
    originVersion: 0,
  };
  const message = { document: boardOf(["note", "Milk!"], ["second", "Tea"]) } as DocumentUpdateMessage;
  const update = reduceDocumentUpdate(followNoteIds(room, message, { ...last, renames }), 1);
  expect(update).toMatchObject({ document: { pins: [{ id: "own", text: "Milk!" }, { id: "other" }] } });
});

test.each([
  [["milk", "tea"], ["milk", "tea"], new Map()],
  [["milk", "second"], ["milk", "kept"], new Map([["second", "kept"]])],
])("of a client's two notes that have become one (%j), each keeps its letters", (sent, known, renames) => {
  const idsOf = ({ pins }: LiveDocument) => pins.map(({ id }) => id);
  const [milk, tea] = known as [string, string];
  const letters = new Map([...typed(milk, "Milk").letters, ...typed(tea, "Tea").letters]);
  const last = {
    document: boardOf([milk, "Milk"], [tea, "Tea"]),
    letters,
    originVersion: 0,
    renames,
  };
  // The bridge turns both known ids into `kept`. A map of letters under translated ids would have
  // room for one of the two notes only.
  const room = {
    ...createRoom("123456", [], 1),
    document: { ...boardOf(["kept", "Milk Tea"]), version: 1 },
    sharing: { bridge: { findNoteId: (id: string) => (known.includes(id) ? "kept" : id) } },
  } as unknown as RelayRoom;
  const message = { document: boardOf([sent[0]!, "Milk!"], [sent[1]!, "Tea"]) } as DocumentUpdateMessage;
  const input = followNoteIds(room, message, last);
  // Which ids the two notes get is left open. What counts is that the message, once renamed, and
  // the last document agree on them in the same order.
  expect(idsOf(renameNotes(input.message.document, input.last!.renames))).toEqual(
    idsOf(input.last!.document),
  );
  // Looking up each note by its id shows a lost or swapped entry, as the letters of Milk and Tea
  // must both be found, in this order.
  expect(idsOf(input.last!.document).map((id) => input.last!.letters.get(id))).toEqual([...letters.values()]);
});
