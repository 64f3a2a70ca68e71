import { type AssetAttachment, createId, defaultImageDisplayWidth } from "@vantorel/protocol";
import { loadImageElement } from "../../editors/index.js";
import { identifyMedia } from "../../media/index.js";

interface Size {
  width: number;
  height: number;
}

/** The size of a picture as it is shown; null for what the window can't show. */
export async function readImageDimensions(file: Blob): Promise<Size | null> {
  try {
    const bitmap = await createImageBitmap(file, { imageOrientation: "from-image" });
    const { width, height } = bitmap;
    bitmap.close();
    if (isSize({ width, height })) return { width, height };
  } catch {
    // Icons, and pictures that were cut off, give no bitmap; the window shows them all the same.
  }
  const url = URL.createObjectURL(file);
  try {
    const { naturalWidth: width, naturalHeight: height } = await loadImageElement(url);
    return isSize({ width, height }) ? { width, height } : null;
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(url);
  }
}

const isSize = ({ width, height }: Size): boolean => width > 0 && height > 0;

/** Describes a file as a new attachment for a paper of that size; its content is or will be known by the asset id. */
export async function createAttachment(
  file: File,
  assetId: string,
  paper: Size,
): Promise<Omit<AssetAttachment, "textOffset">> {
  const { mimeType, kind: proven } = await identifyMedia(file, file.name);
  const size = proven === "image" ? await readImageDimensions(file) : null;
  const kind = size ? "image" : "file"; // a damaged picture can still be saved
  return {
    id: createId(kind),
    assetId,
    kind,
    name: file.name.replace(/\p{Cc}/gu, " "), // a name on the disk may have several lines, an attachment's not
    mimeType,
    size: file.size,
    ...(size && {
      displayWidth: defaultImageDisplayWidth(size.width, size.height, paper),
      pixelWidth: size.width,
      pixelHeight: size.height,
    }),
    createdAt: Date.now(),
  };
}
