/** Outside the standard alphabet. Looked for one by one: a pattern over the whole text could run out of stack. */
const FOREIGN_CHARACTER = /[^A-Za-z0-9+/]/;

/** Number of bytes that a padded standard base64 text stands for, or null when it is none. Decodes nothing. */
export function getBase64ByteLength(text: string): number | null {
  if (text.length % 4 !== 0) return null;
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  if (FOREIGN_CHARACTER.test(text.slice(0, text.length - padding))) return null;
  return (text.length / 4) * 3 - padding;
}
