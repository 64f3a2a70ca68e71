import type { ClipboardMedia } from "../../bridge/desktopBridge.js";
import { htmlToText, prefersText } from "../../editors/index.js";
import { chooseMediaMimeType } from "../../media/index.js";

/** What one pastes: files, or text, which may be empty. */
export type PastedContent = { files: File[] } | { text: string };

/** Reads copied files, else a copied picture, else the text. What can't be read counts as not being there. */
export async function readClipboard(): Promise<PastedContent> {
  const media = await globalThis.nuvrelClipboard?.readMedia().catch(() => []);
  const files = media?.map(clipboardMediaToFile) ?? [];
  // Only a picture has a type: copied files go by their names.
  if (media?.some(({ mimeType }) => mimeType === "")) return { files };
  const pictures = files.length > 0 ? files : await readClipboardImages().catch(() => []);
  const text = (await readText().catch(() => "")) || (await readPage().catch(() => ""));
  return pictures.length > 0 && !prefersText(text, pictures) ? { files: pictures } : { text };
}

/** The desktop may hand over the bytes in any of the forms that survive its request channel. */
export function clipboardMediaToFile({ name, mimeType, data }: ClipboardMedia): File {
  const bytes: unknown =
    data instanceof ArrayBuffer || "length" in data ? data : (data as { data: unknown }).data;
  const type = chooseMediaMimeType(name, mimeType);
  return new File([new Uint8Array(bytes as ArrayLike<number>)], name, { type });
}

const readText = (): Promise<string> => (globalThis.nuvrelClipboard ?? navigator.clipboard).readText();

/** The text of what another program copied only as HTML. */
const readPage = async (): Promise<string> =>
  htmlToText((await globalThis.nuvrelClipboard?.readHtml()) ?? "");

async function readClipboardImages(): Promise<File[]> {
  const items = await navigator.clipboard.read();
  const images = items.map(async (item) => {
    const type = item.types.find((candidate) => candidate.startsWith("image/"));
    if (!type) return [];
    const extension = type.slice("image/".length) || "png";
    return [new File([await item.getType(type)], `Pasted image.${extension}`, { type })];
  });
  return (await Promise.all(images)).flat();
}
