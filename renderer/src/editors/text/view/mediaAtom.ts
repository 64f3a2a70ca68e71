import type { Attachment } from "@vantorel/protocol";
import { type AttachmentMediaState, isImageAttachment, shownName } from "../media.js";
import { armInlineImageReveal } from "./imageReveal.js";
import { setImageWidth } from "./imageWidth.js";
import styles from "./RichTextView.module.css";
import { UNSHARED_TEXT, updateUnsharedMark } from "./unsharedMark.js";

export const ATOM_ID_ATTRIBUTE = "data-inline-attachment-id";
/** Set while the width of an image is being tried out, so that nothing else changes it meanwhile. */
export const RESIZE_PREVIEW_ATTRIBUTE = "data-inline-resize-preview";

/** A page with a folded corner and two lines of text. */
export const FILE_CHIP_ICON =
  "M14 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V8zM14 2v6h6M8 13h8M8 17h6";
const SVG = "http://www.w3.org/2000/svg";

/** What an atom was built for; another kind or picture needs a new one. */
const builtFor = new WeakMap<Element, { isImage: boolean; url: string }>();

export const isMediaAtom = (element: Element): element is HTMLElement =>
  element.hasAttribute(ATOM_ID_ATTRIBUTE);

export const atomId = (atom: Element): string => atom.getAttribute(ATOM_ID_ATTRIBUTE)!;

export const findMediaAtoms = (region: Element): HTMLElement[] =>
  Array.from(region.querySelectorAll<HTMLElement>(`[${ATOM_ID_ATTRIBUTE}]`));

export const findMediaAtom = (region: Element, id: string): HTMLElement | null =>
  region.querySelector(`[${ATOM_ID_ATTRIBUTE}="${CSS.escape(id)}"]`);

/** The atom around a node, where a press or a drag began. */
export const mediaAtomAround = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Node
    ? ((target instanceof Element ? target : target.parentElement)?.closest<HTMLElement>(
        `[${ATOM_ID_ATTRIBUTE}]`,
      ) ?? null)
    : null;

/**
 * The atom that shows the attachment: the existing one brought up to date, with its loaded picture, or a new one
 * where the kind or the picture changed.
 */
export function syncInlineMediaAtom(
  existing: HTMLElement | null | undefined,
  attachment: Attachment,
  state: AttachmentMediaState | undefined,
  containerWidth: number,
): HTMLElement {
  const isImage = isImageAttachment(attachment);
  const built = existing && builtFor.get(existing);
  if (!existing || built?.isImage !== isImage || built.url !== (state?.url ?? ""))
    return createInlineMediaAtom(attachment, state, containerWidth);
  describeAtom(existing, attachment, state);
  if (isImage) {
    sizeImageAtom(existing, attachment, containerWidth);
    const picture = existing.querySelector("img");
    if (picture) armInlineImageReveal(existing, picture, attachment, containerWidth);
    else if (!state?.url) setPlaceholder(existing, missingPictureText(state));
  }
  updateAtomTransferProgress(existing, state);
  return existing;
}

/** A non-editable island in the text that shows one attachment. */
export function createInlineMediaAtom(
  attachment: Attachment,
  state: AttachmentMediaState | undefined,
  containerWidth: number,
): HTMLElement {
  const isImage = isImageAttachment(attachment);
  const atom = document.createElement("span");
  builtFor.set(atom, { isImage, url: state?.url ?? "" });
  atom.className = `${styles.atom} ${isImage ? styles.image : styles.file}`;
  atom.contentEditable = "false";
  atom.draggable = true;
  // What it says is no text of the line and doesn't decide on its direction.
  atom.dir = "auto";
  atom.setAttribute(ATOM_ID_ATTRIBUTE, attachment.id);
  atom.setAttribute("role", "button");
  atom.addEventListener("selectstart", preventDefault);
  atom.addEventListener("contextmenu", preventDefault);
  if (isImage) {
    sizeImageAtom(atom, attachment, containerWidth);
    if (state?.url) {
      const picture = document.createElement("img");
      picture.alt = shownName(attachment);
      picture.draggable = false;
      atom.append(picture, createMediaPlaceholder("Loading image"));
      armInlineImageReveal(atom, picture, attachment, containerWidth, state.url);
    } else atom.append(createMediaPlaceholder(missingPictureText(state)));
  } else atom.append(createFileIcon(), createFileName());
  describeAtom(atom, attachment, state);
  updateAtomTransferProgress(atom, state);
  return atom;
}

const preventDefault = (event: Event): void => event.preventDefault();

const missingPictureText = (state: AttachmentMediaState | undefined): string =>
  state?.status === "error" ? "Image unavailable" : "Uploading image";

function describeAtom(
  atom: HTMLElement,
  attachment: Attachment,
  state: AttachmentMediaState | undefined,
): void {
  const isImage = isImageAttachment(attachment);
  const unshared = state?.unshared;
  const name = shownName(attachment);
  const label = `${isImage ? "Image" : "File"}: ${name}`;
  atom.setAttribute("aria-label", unshared === undefined ? label : `${label}, ${UNSHARED_TEXT}`);
  updateUnsharedMark(atom, isImage, unshared);
  atom.dataset.status = state?.status ?? "pending";
  // Shown by the stylesheet: the name must not become text of the note.
  atom.querySelector("[data-file-name]")?.setAttribute("data-file-name", name);
}

function sizeImageAtom(atom: HTMLElement, attachment: Attachment, containerWidth: number): void {
  if (!atom.hasAttribute(RESIZE_PREVIEW_ATTRIBUTE))
    setImageWidth(atom, attachment.displayWidth, containerWidth);
  const { pixelWidth, pixelHeight } = attachment;
  if (pixelWidth && pixelHeight) atom.style.aspectRatio = `${pixelWidth} / ${Math.max(1, pixelHeight)}`;
  else if (atom.dataset.loaded === undefined) atom.style.aspectRatio = "4 / 3";
}

export function createMediaPlaceholder(text: string): HTMLElement {
  const placeholder = document.createElement("span");
  placeholder.className = styles.placeholder!;
  placeholder.dataset.placeholder = "";
  placeholder.textContent = text;
  return placeholder;
}

function setPlaceholder(atom: HTMLElement, text: string): void {
  const placeholder = atom.querySelector("[data-placeholder]");
  if (placeholder) setText(placeholder, text);
  else atom.append(createMediaPlaceholder(text));
}

/** The browser lays out the note anew for whatever is written, even the same. */
function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

function createFileIcon(): SVGElement {
  const icon = document.createElementNS(SVG, "svg");
  icon.setAttribute("viewBox", "0 0 24 24");
  icon.setAttribute("aria-hidden", "true");
  const path = document.createElementNS(SVG, "path");
  path.setAttribute("d", FILE_CHIP_ICON);
  icon.append(path);
  return icon;
}

function createFileName(): HTMLElement {
  const name = document.createElement("span");
  name.className = styles.fileName!;
  name.dataset.fileName = "";
  return name;
}

/** Shows how much of the attachment has arrived or left, as long as a transfer runs. */
export function updateAtomTransferProgress(atom: HTMLElement, state: AttachmentMediaState | undefined): void {
  const progress = state?.progress ?? (state?.status === "pending" ? 0 : undefined);
  let bar = atom.querySelector<HTMLElement>("[role=progressbar]");
  if (progress === undefined || state?.status === "error") {
    bar?.remove();
    delete atom.dataset.transferring;
    return;
  }
  if (!bar) {
    bar = document.createElement("span");
    bar.className = styles.progress!;
    bar.contentEditable = "false";
    bar.setAttribute("role", "progressbar");
    bar.setAttribute("aria-label", "Attachment transfer");
    bar.setAttribute("aria-valuemin", "0");
    bar.setAttribute("aria-valuemax", "100");
    atom.append(bar);
  }
  atom.dataset.transferring = "";
  bar.setAttribute("aria-valuenow", String(progress));
  bar.style.setProperty("--progress", `${progress}%`);
  setText(bar, `${progress}%`);
}
