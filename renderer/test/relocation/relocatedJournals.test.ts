import type { AutoDeletedNote } from "@vantorel/protocol";
import { describe, expect, it } from "vitest";
import {
  type CarriedJournals,
  collectRelocationAssetIds,
  createBaselessJournal,
  findPinsInHistory,
  foldJournalsIntoClient,
  mergeDocumentJournals,
  normalizeRelocatedJournals,
} from "../../src/relocation/relocatedJournals.js";
import { type DocumentJournal, journalDocument } from "../../src/storage/documentJournal.js";
import { documentOf, note } from "../support/notes.js";

const live = note("live", "open");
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

describe("journals on the way to another room", () => {
  it("brings both windows' pins into the main one's journal, without what either has deleted", () => {
    const journals: CarriedJournals = new Map([
      ["main", journal(["a", "b"], ["gone"])],
      ["board", journal(["b", "c", "gone"], ["a"])],
      ["none", null],
    ]);
    const folded = foldJournalsIntoClient(journals, "main");
    expect(pinIds(folded.get("main"))).toEqual(["b", "c"]);
    expect(folded.get("main")).toMatchObject({
      outbox: { baseDocument: null, unknownBase: true },
      deletedPinIds: ["gone", "a"],
    });
    expect(pinIds(folded.get("board"))).toEqual(["b", "c"]);
    expect(folded.get("none")).toBeNull();
  });

  it("keeps what waits to be sent waiting when both rooms have the same", () => {
    const { document } = journal(["a"]) as { document: ReturnType<typeof documentOf> };
    const waiting = createBaselessJournal(document, []);
    expect(mergeDocumentJournals(journal(["a"]), waiting)).toEqual(waiting);
    expect(mergeDocumentJournals(waiting, journal(["a"]))).toEqual(waiting);
    expect(mergeDocumentJournals(journal(["a"]), journal(["a"]))).toEqual(journal(["a"]));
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
    const journals: CarriedJournals = new Map([["main", createBaselessJournal(document, [])]]);
    const deleted = findPinsInHistory(journals, [entry("old"), entry("new"), entry("elsewhere")]);
    expect(deleted).toEqual(["old"]);
    expect(pinIds(normalizeRelocatedJournals(journals, deleted).get("main"))).toEqual(["new"]);
  });

  it("lists pictures with their previews, each once", () => {
    const attachment = (assetId: string, kind: "image" | "file", mimeType: string) =>
      ({ id: assetId, assetId, kind, mimeType, name: "name", size: 1, textOffset: 0 }) as const;
    const picture = attachment("asset-picture", "image", "image/png");
    const file = attachment("asset-file", "file", "text/plain");
    const document = documentOf(note("a", "", { attachments: [picture] }), [
      note("b", "", { attachments: [file, picture] }),
    ]);
    const ids = collectRelocationAssetIds(new Map([["main", createBaselessJournal(document, [])]]), []);
    expect(ids).toEqual(["asset-picture", "asset-picture-preview", "asset-file"]);
  });
});
