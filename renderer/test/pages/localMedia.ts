/*
 * Turns files into attachments with a media state without leaving the page. Images are decoded for
 * their pixel size and shown through an object URL; anything else becomes a plain file that is
 * ready at once. A painted PNG stands by for when no file is at hand.
 */
import type { AssetAttachment } from "@vantorel/protocol";
import type { AttachmentMediaState } from "../../src/editors/index.js";

export interface LocalMedia {
  /**
   * The caller adds the ids, as only it knows under which key it stores the state.
   */
  attachment: Omit<AssetAttachment, "id" | "assetId" | "textOffset">;
  state: AttachmentMediaState;
}

/** Reads a file in the page itself, where the application would upload it. */
export async function loadFile(file: File): Promise<LocalMedia> {
  // A browser leaves the type empty when it does not know it; such a file then takes the path of
  // plain files.
  const mimeType = file.type || "application/octet-stream";
  const common = { name: file.name, mimeType, size: file.size };
  if (!mimeType.startsWith("image/"))
    return { attachment: { ...common, kind: "file" }, state: { status: "ready" } };
  // Rejects when the data cannot be decoded, and loadFile with it.
  const { width, height } = await createImageBitmap(file);
  return {
    attachment: { ...common, kind: "image", displayWidth: 0.45, pixelWidth: width, pixelHeight: height },
    state: { status: "ready", url: URL.createObjectURL(file) },
  };
}

/** A small landscape. */
export async function samplePicture(): Promise<File> {
  const canvas = new OffscreenCanvas(320, 240);
  const context = canvas.getContext("2d")!;
  const sky = context.createLinearGradient(0, 0, 0, 240);
  sky.addColorStop(0, "#4B5C92");
  sky.addColorStop(0.6, "#F2B872");
  sky.addColorStop(1, "#27304D");
  context.fillStyle = sky;
  context.fillRect(0, 0, 320, 240);
  context.fillStyle = "#FFF0C4";
  context.beginPath();
  context.arc(210, 96, 18, 0, 2 * Math.PI);
  context.fill();
  return new File([await canvas.convertToBlob()], "lake.png", { type: "image/png" });
}
