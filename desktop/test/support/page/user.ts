// What a user does in the window of the live note. Runs in its page.

/** Resolves to what `find` gives as soon as that is something. */
export async function appear<Value>(find: () => Value | null | undefined): Promise<Value> {
  for (;;) {
    const found = find();
    if (found) return found;
    await new Promise(requestAnimationFrame);
  }
}

const findNote = () => document.querySelector<HTMLElement>("[role=textbox][contenteditable]");
const findQrCode = () => document.querySelector('[aria-label^="Pairing QR code"] svg');
const readCode = (image: Element) => image.parentElement!.ariaLabel!.slice(-6);
let usedCode = "";

/** The button with this text or label. */
export const findButton = (name: string): HTMLButtonElement | undefined =>
  [...document.querySelectorAll("button")].find(
    (button) => button.ariaLabel === name || button.textContent.trim() === name,
  );

/** Presses it as soon as it is there. */
export const press = async (name: string): Promise<void> => (await appear(() => findButton(name))).click();

/**
 * Resolves when another device can come: by the link of the QR code or by the six digits below. To be called once for
 * each. Just after a pairing the window still shows its former code for a moment, or closes the screen because a device
 * has come; no person is quick enough to see that.
 */
export async function invite(): Promise<{ link: string; code: string }> {
  const image = await appear(() => {
    const shown = findQrCode();
    if (shown && readCode(shown) !== usedCode) return shown;
    (findButton("Add device") ?? findButton("Open connected devices"))?.click();
    return null;
  });
  usedCode = readCode(image);
  return { link: readQrCode(image), code: usedCode };
}

/** Nothing here can read a picture, so this asks React what it was made from. */
function readQrCode(image: Element): string {
  type Fiber = { return: Fiber; memoizedProps: { value?: string } };
  const key = Object.keys(image).find((name) => name.startsWith("__reactFiber$"))!;
  let fiber = (image as unknown as Record<string, Fiber>)[key]!;
  while (fiber.memoizedProps.value === undefined) fiber = fiber.return;
  return fiber.memoizedProps.value;
}

/** The text of the live note. */
export const text = (): string => findNote()?.textContent.replace(/\n$/, "") ?? "";

/** Writes at its end. */
export async function write(words: string): Promise<void> {
  const note = await appear(findNote);
  note.focus();
  getSelection()!.selectAllChildren(note);
  getSelection()!.collapseToEnd();
  document.execCommand("insertText", false, words);
}
