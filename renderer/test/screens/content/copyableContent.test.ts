/*
 * Fixes what a note offers to copy, which is its text, a lone picture, a lone drawing or nothing,
 * and whose notes are offered at all. Each case is laid over EMPTY_NOTE and so names just the
 * fields that matter to it. The second test compares the note's writer with the id of this device,
 * "desk".
 */
import { EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { expect, it } from "vitest";
import {
  getCopyableContent,
  isCopyableNoteFromOtherClient,
} from "../../../src/screens/content/copyableContent.js";

const image = {
  id: "i",
  kind: "image",
  assetId: "a",
  textOffset: 0,
  name: "a",
  mimeType: "image/png",
  size: 1,
};
const file = { ...image, id: "f", kind: "file", mimeType: "application/pdf" };
const drawing = { id: "d", kind: "pen", points: [], color: "#FFFFFF", opacity: 1, width: 0.01 };

it.each([
  ["text, as it is written", { text: " a\uFFFCb\n", attachments: [image] }, "text"],
  ["the only picture beside white space", { text: " \uFFFC\n", attachments: [image] }, "image"],
  ["the only drawing", { drawings: [drawing] }, "drawing"],
  [
    "nothing of a picture with a drawing",
    { text: "\uFFFC", attachments: [image], drawings: [drawing] },
    undefined,
  ],
  ["nothing of two pictures", { text: "\uFFFC\uFFFC", attachments: [image, image] }, undefined],
  ["nothing of a file", { text: "\uFFFC", attachments: [file] }, undefined],
  ["nothing of an empty note", {}, undefined],
])("copies %s", (_, content, kind) => {
  const note = { ...EMPTY_NOTE(), ...content } as NuvrelNote;
  const copied = getCopyableContent(note);
  expect(copied?.kind).toBe(kind);
  // The placeholder of the picture is dropped, but the space before and the line end after stay as
  // written.
  if (copied?.kind === "text") expect(copied.text).toBe(" ab\n");
});

it("offers to copy only what another device wrote", () => {
  const writtenBy = (createdByClientId?: string) =>
    isCopyableNoteFromOtherClient(
      { ...EMPTY_NOTE(), text: "a", ...(createdByClientId !== undefined && { createdByClientId }) },
      "desk",
    );
  // An empty or absent writer id counts as not known to be another device, so it gives false just
  // like the own id.
  expect([writtenBy("phone"), writtenBy("desk"), writtenBy(""), writtenBy()]).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
