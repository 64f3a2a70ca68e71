import type { Attachment } from "@vantorel/protocol";
import { dispatchMediaLayout, dispatchMediaRenderError } from "../media.js";
import { setImageWidth } from "./imageWidth.js";

interface Reveal {
  /** The newest attachment and width that the picture is shown for. */
  attachment: Attachment;
  containerWidth: number;
  isDecoding: boolean;
  isFailed: boolean;
}

const reveals = new WeakMap<HTMLImageElement, Reveal>();

/**
 * Shows the picture once it has loaded, and a text in its place when it can't be. Called again for the same
 * picture it only takes over the new values and tries once more.
 */
export function armInlineImageReveal(
  atom: HTMLElement,
  picture: HTMLImageElement,
  attachment: Attachment,
  containerWidth: number,
  url?: string,
): void {
  let reveal = reveals.get(picture);
  if (reveal) Object.assign(reveal, { attachment, containerWidth });
  else {
    reveal = { attachment, containerWidth, isDecoding: false, isFailed: false };
    reveals.set(picture, reveal);
    picture.addEventListener("load", () => revealPicture(atom, picture));
    picture.addEventListener("error", () => failPicture(atom, picture));
  }
  if (url && picture.src !== url) picture.src = url;
  if (picture.complete) revealPicture(atom, picture);
  decodeAhead(atom, picture, reveal);
}

function decodeAhead(atom: HTMLElement, picture: HTMLImageElement, reveal: Reveal): void {
  if (reveal.isDecoding || atom.dataset.loaded !== undefined) return;
  reveal.isDecoding = true;
  picture
    .decode()
    .then(() => revealPicture(atom, picture))
    .catch(() => {
      // The picture's own error event tells about it.
    })
    .finally(() => {
      reveal.isDecoding = false;
    });
}

function revealPicture(atom: HTMLElement, picture: HTMLImageElement): void {
  const { naturalWidth, naturalHeight } = picture;
  if (!atom.contains(picture) || naturalWidth === 0 || naturalHeight === 0) return;
  const { attachment, containerWidth } = reveals.get(picture)!;
  if (!attachment.pixelWidth || !attachment.pixelHeight) {
    atom.style.aspectRatio = `${naturalWidth} / ${naturalHeight}`;
    setImageWidth(atom, attachment.displayWidth, containerWidth);
  }
  delete atom.dataset.failed;
  if (atom.dataset.loaded !== undefined) return;
  atom.querySelector("[data-placeholder]")?.remove();
  atom.dataset.loaded = "";
  dispatchMediaLayout();
}

function failPicture(atom: HTMLElement, picture: HTMLImageElement): void {
  const reveal = reveals.get(picture)!;
  if (reveal.isFailed || !atom.contains(picture)) return;
  reveal.isFailed = true;
  picture.remove();
  const placeholder = atom.querySelector("[data-placeholder]");
  if (placeholder) placeholder.textContent = "Image preview unavailable";
  atom.dataset.failed = "";
  dispatchMediaRenderError(reveal.attachment);
}
