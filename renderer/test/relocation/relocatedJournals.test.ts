/*
 * Checks the functions that join, compare and trim document journals on a move. A journal either
 * holds an acknowledged document or an outbox with changes still to be sent, and the tests build
 * both kinds. They look at which pins, deletions and texts survive a fold, whether unsent work
 * stays unsent, which pins the history has replaced, and which media ids have to come along.
 */
import type { AutoDeletedNote } from "@vantorel/protocol";
import { describe, expect, it } from "vitest";
import {
  collectRelocationAssetIds,
  createBaselessJournal,
  findPinsInHistory,
  foldJournals,
  mergeDocumentJournals,
  normalizeRelocatedJournal,
} from "../../src/relocation/relocatedJournals.js";
import { type DocumentJournal, journalDocument } from "../../src/storage/documentJournal.js";
import { documentOf, note } from "../support/notes.js";

const live = note("live", "open");
/**
 * Each pin's id is its text as well, so the id lists in the tests say all that matters about the
 * pins.
 */
const journal = (pins: string[], deletedPinIds: string[] = []): DocumentJournal => ({
  schemaVersion: 1,
  state: "acknowledged",
  document: documentOf(
    live,
    pins.map((id) => note(id, id)),
  ),
  deletedPinIds,
});
const pinIds = (value: DocumentJournal | null | undefined) =>
  journalDocument(value!).pins.map(({ id }) => id);

/** These boards have room for everything. */
const refuse = () => expect.unreachable();

describe("journals on the way to another room", () => {
  it("brings both windows' pins into the main one's journal, without what either has deleted", () => {
    const main = journal(["a", "b"], ["gone"]);
    // Deletions count across windows: the board's list removes "a" from the main journal, and the
    // main list removes "gone" from the board's. "b" is in both and appears once, and the null
    // entry is passed over.
    const folded = foldJournals(main, [journal(["b", "c", "gone"], ["a"]), null], refuse);
    expect(pinIds(folded)).toEqual(["b", "c"]);
    expect(folded).toMatchObject({
      outbox: { baseDocument: null, unknownBase: true },
      deletedPinIds: ["gone", "a"],
    });
  });

  it("joins another window's change into the same note, unless it began with words that are missing here", () => {
    const change = (base: string, text: string): DocumentJournal => ({
      schemaVersion: 1,
      state: "pending",
      outbox: { baseDocument: documentOf(note("live", base)), document: documentOf(note("live", text)) },
      deletedPinIds: [],
    });
    const main: DocumentJournal = { ...journal([]), ...{ document: documentOf(note("live", "one two!")) } };
    const joined = journalDocument(foldJournals(main, [change("one two", "zero one two")], refuse)!);
    // Between base and text the board has put "zero " in front. The same change applied to "one
    // two!" gives "zero one two!", so no pin is needed.
    expect([joined.live.text, joined.pins]).toEqual(["zero one two!", []]);
    const apart = journalDocument(
      foldJournals(main, [change("one two three", "one two three four")], refuse)!,
    );
    // The base held "three", which the main note lacks, so the change can't be applied there. The
    // board's whole text is kept as a pin.
    expect([apart.live, ...apart.pins].map(({ text }) => text)).toEqual(["one two!", "one two three four"]);
  });

  it("keeps what waits to be sent waiting when both rooms have the same", () => {
    const { document } = journal(["a"]) as { document: ReturnType<typeof documentOf> };
    const waiting = createBaselessJournal(document, []);
    // Equal content must not turn a waiting journal into an acknowledged one, whichever side it is
    // on, or the change would never be sent.
    expect(mergeDocumentJournals(journal(["a"]), waiting, refuse)).toEqual(waiting);
    expect(mergeDocumentJournals(waiting, journal(["a"]), refuse)).toEqual(waiting);
    expect(mergeDocumentJournals(journal(["a"]), journal(["a"]), refuse)).toEqual(journal(["a"]));
  });

  it("takes a pin for deleted by the history only when it wasn't written in since", () => {
    const entry = (id: string): AutoDeletedNote => ({
      id: `history-${id}`,
      note: note(id, "cleared"),
      deletedAt: 10,
      autoClearSeconds: 30,
    });
    const document = documentOf(live, [
      note("old", "cleared", { updatedAt: 10 }),
      note("new", "written again", { updatedAt: 11 }),
    ]);
    const waiting = createBaselessJournal(document, []);
    // "old" was last written at 10, the time of its deletion, and counts as deleted. "new" was
    // written at 11 and stays. "elsewhere" isn't on this board, so it isn't listed.
    const deleted = findPinsInHistory(waiting, [entry("old"), entry("new"), entry("elsewhere")]);
    expect(deleted).toEqual(["old"]);
    expect(pinIds(normalizeRelocatedJournal(waiting, deleted))).toEqual(["new"]);
  });

  it("lists pictures with their previews, each once", () => {
    const attachment = (assetId: string, kind: "image" | "file", mimeType: string) =>
      ({ id: assetId, assetId, kind, mimeType, name: "name", size: 1, textOffset: 0 }) as const;
    const picture = attachment("asset-picture", "image", "image/png");
    const file = attachment("asset-file", "file", "text/plain");
    const document = documentOf(note("a", "", { attachments: [picture] }), [
      note("b", "", { attachments: [file, picture] }),
    ]);
    const ids = collectRelocationAssetIds(createBaselessJournal(document, []), []);
    // The picture hangs on two notes but is listed once, with its preview id right behind it. The
    // plain file has no preview.
    expect(ids).toEqual(["asset-picture", "asset-picture-preview", "asset-file"]);
  });
});
