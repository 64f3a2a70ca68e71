import { type Attachment, MEDIA_PLACEHOLDER } from "@vantorel/protocol";

/** An attachment for each place in the text that stands for one. */
export const attachmentsIn = (text: string, kind: "image" | "file" = "file"): Attachment[] =>
  [...text.matchAll(new RegExp(MEDIA_PLACEHOLDER, "g"))].map(({ index }, count) => {
    const id = `${kind}-${count}`;
    const mimeType = kind === "image" ? "image/png" : "text/plain";
    return { id, assetId: id, name: id, size: 1, kind, mimeType, textOffset: index };
  });
