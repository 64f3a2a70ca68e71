/*
 * Checks the functions that derive a new document, deadline or history entry from a note or a live
 * document. Times are handed in as milliseconds, so the expected results are exact numbers. Where
 * there is nothing to change, the very same object has to come back, and toBe checks that
 * identity, because toEqual would also accept a copy. Changed documents are compared whole, so a
 * field that should have stayed put cannot shift unnoticed.
 */
import { describe, expect, it } from "vitest";
import {
  applyAttachmentUploadMarkers,
  computeAutoClearDeadline,
  createManualDeleteHistoryEntry,
  isValidAutoDeletedNoteForSync,
  nextAutoClearOption,
  resetLiveNoteColor,
} from "../../src/index.js";
import { asset, note } from "../note/samples.js";
import { liveDocument } from "./samples.js";

it("a note is due after its idle time and the interval, unless it is empty, uploading or the timer is off", () => {
  const written = note({ text: "a" });
  // The idle time comes to 5 seconds: 1000 + 5000 + 15 × 1000 = 21,000.
  expect(computeAutoClearDeadline(15, written, 1000)).toBe(21_000);
  expect(computeAutoClearDeadline(0, written, 1000)).toBeNull();
  expect(computeAutoClearDeadline(15, note({ text: " \n" }), 1000)).toBeNull();
  // The same text and attachment without an upload do get a deadline in the marker tests below, so
  // it is the uploading device that makes this one null.
  const uploading = note({ text: "\uFFFC", attachments: [asset({ uploadingDeviceId: "phone" })] });
  expect(computeAutoClearDeadline(15, uploading, 1000)).toBeNull();
});

// The options form a ring: 0, 15, 30, 60 and back to 0, where 0 is the timer switched off. A value
// outside the ring, such as 45, falls back to 0 too.
it.each([
  [0, 15],
  [15, 30],
  [30, 60],
  [60, 0],
  [45, 0],
])("after %d seconds comes %d", (seconds, next) => {
  expect(nextAutoClearOption(seconds)).toBe(next);
});

it("a deleted note enters the history in the colour that it showed, whatever the length of its id", () => {
  const entry = createManualDeleteHistoryEntry(note({ id: "n1" }), "yellow", 1234);
  expect(entry).toMatchObject({ id: "manual-delete:n1:1234", note: { color: "yellow" }, deletedAt: 1234 });
  // The note's own colour wins. The default colour passed in fills the gap for a note that has
  // none.
  expect(createManualDeleteHistoryEntry(note({ color: "pink" }), "yellow", 1).note.color).toBe("pink");
  // Joined as above, this id would have 14 + 128 + 1 + 4 = 147 characters, more than the note's
  // own 128. The entry still has to pass the check for sync.
  const longest = createManualDeleteHistoryEntry(note({ id: "x".repeat(128) }), "yellow", 1234);
  expect(isValidAutoDeletedNoteForSync(longest)).toBe(true);
});

it("resetting the colour touches the live note and the default, not the pins", () => {
  const live = note({ id: "live", color: "pink" });
  const pin = note({ id: "pin", color: "blue" });
  const reset = resetLiveNoteColor(liveDocument({ live, pins: [pin], defaultColor: "green" }));
  // The expected document leaves out defaultColor, so it holds the sample's "default" in place of
  // "green". Its active note is the recoloured live note, so both fields must change together.
  expect(reset).toEqual(liveDocument({ live: { ...live, color: null }, pins: [pin] }));
  // A second reset finds nothing to do and returns its argument, which lets a caller detect "no
  // change" by identity.
  expect(resetLiveNoteColor(reset)).toBe(reset);
  expect(resetLiveNoteColor(liveDocument({ live, pins: [pin], active: pin })).active).toBe(pin);
});

describe("upload markers", () => {
  const withAsset = (id: string, uploadingDeviceId?: string) =>
    note({
      id,
      text: "\uFFFC",
      attachments: [asset({ assetId: `asset-${id}`, ...(uploadingDeviceId && { uploadingDeviceId }) })],
    });
  // The deadline of 500 lies before the 1000 at which markers are applied, so a deadline left
  // alone and one computed afresh cannot be confused.
  const timer = { autoClearSeconds: 15, autoClearDeadline: 500 } as const;
  const mark = (document: ReturnType<typeof liveDocument>, assetId: string, isUploading: boolean) =>
    applyAttachmentUploadMarkers(document, "me", new Map([[assetId, isUploading]]), 1000);

  it("stop the countdown of the active note, and start it afresh when the last is gone", () => {
    const document = liveDocument({ live: withAsset("live"), ...timer });
    const uploading = mark(document, "asset-live", true);
    const marked = withAsset("live", "me");
    expect(uploading).toEqual({ ...document, active: marked, live: marked, autoClearDeadline: null });
    // The countdown does not resume at 500. It starts again from the time of the call: 1000 + 5000
    // + 15,000 = 21,000.
    expect(mark(uploading, "asset-live", false)).toEqual({ ...document, autoClearDeadline: 21_000 });
  });

  it("on another note leave the countdown alone", () => {
    const document = liveDocument({ live: withAsset("live"), pins: [withAsset("pin")], ...timer });
    const marked = mark(document, "asset-pin", true);
    // The pin is not the open note, so the deadline of 500 survives and the live note stays the
    // same object.
    expect(marked).toEqual({ ...document, pins: [withAsset("pin", "me")] });
    expect(marked.live).toBe(document.live);
  });

  it("leave the document as it is where nothing changes", () => {
    const document = liveDocument({
      live: withAsset("live", "phone"),
      pins: [withAsset("pin", "me")],
      ...timer,
    });
    expect(mark(document, "asset-live", true)).toBe(document);
    // The marker belongs to "phone". The device "me" can neither take it over, as the line above
    // shows, nor remove it.
    expect(mark(document, "asset-live", false)).toBe(document);
    expect(mark(document, "asset-pin", true)).toBe(document);
    // No note holds this asset, so its marker has nowhere to go.
    expect(mark(document, "asset-other", true)).toBe(document);
  });
});
