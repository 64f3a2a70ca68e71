// What a user of several computers does in the window of the live note. Runs in its page.
import type { LiveDocument } from "@vantorel/protocol";
import { journalDocument } from "@vantorel/renderer/storage/documentJournal";
import { readRoomClientJournal } from "@vantorel/renderer/storage/loadDocumentJournal";
import { DEVICE_ID_KEY, PAIRING_CODE_KEY, pairingGroupKey } from "@vantorel/renderer/storage/storageKeys";
import { appear, findButton, invite, press } from "./user.js";

export * from "./user.js";

/** What the window shows and has stored: the live note and the saved pins. */
export function readDocument(): LiveDocument | null {
  const code = localStorage.getItem(PAIRING_CODE_KEY);
  const clientId = localStorage.getItem(DEVICE_ID_KEY);
  const journal = code && clientId ? readRoomClientJournal(localStorage, code, clientId) : null;
  return journal && journalDocument(journal);
}

/** How many devices this window knows in its group, itself included. */
export const countMembers = (): number => {
  const group = localStorage.getItem(pairingGroupKey(localStorage.getItem(PAIRING_CODE_KEY)!));
  return group ? JSON.parse(group).members.length : 0;
};

/** Enters another computer's code or link. */
export async function join(code: string): Promise<void> {
  await invite(); // its relay is there
  await press("Enter another device’s code");
  const field = document.querySelector<HTMLInputElement>("form input")!;
  field.focus();
  document.execCommand("insertText", false, code);
  await press("Connect devices");
}

/** Pastes a picture into the live note. */
export async function pastePicture(): Promise<void> {
  const canvas = new OffscreenCanvas(320, 200);
  canvas.getContext("2d")!.fillRect(20, 20, 99, 99);
  const data = new DataTransfer();
  data.items.add(new File([await canvas.convertToBlob()], "lake.png", { type: "image/png" }));
  const note = document.querySelector<HTMLElement>("[role=textbox][contenteditable]")!;
  note.focus();
  note.dispatchEvent(new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true }));
}

/** Of the picture in the live note; 0 until it is there. */
export const pictureWidth = (): number =>
  document.querySelector<HTMLImageElement>("[role=textbox][contenteditable] img")?.naturalWidth ?? 0;

/** The middle of a button on the screen, as soon as nothing covers it, such as the sign that a pairing has worked. */
export async function locate(name: string): Promise<[x: number, y: number]> {
  const [x, y] = await appear(() => {
    const button = findButton(name);
    if (!button) return null;
    const { left, top, width, height } = button.getBoundingClientRect();
    const middle: [number, number] = [left + width / 2, top + height / 2];
    return button.contains(document.elementFromPoint(...middle)) ? middle : null;
  });
  await new Promise(requestAnimationFrame); // until the pointer meets it too
  return [Math.round(screenX + x), Math.round(screenY + y)];
}
