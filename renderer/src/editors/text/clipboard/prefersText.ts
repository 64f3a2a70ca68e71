/** A picture copied from a page comes with its address, a copied file with its name or path. */
const ADDRESS = /^(?:[a-z][a-z0-9+.-]*:\/\/|data:|blob:)\S*$/i;

/**
 * Whether the text of a clipboard counts, and not the files beside it: spreadsheets and word processors add a picture
 * of what was copied.
 */
export function prefersText(text: string, files: readonly { name: string }[]): boolean {
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== "");
  const tellsPlace = (line: string): boolean =>
    ADDRESS.test(line.trim()) || files.some(({ name }) => line.trim().endsWith(name));
  return !lines.every(tellsPlace);
}
