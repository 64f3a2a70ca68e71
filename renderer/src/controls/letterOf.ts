/** The letter of a shortcut: the one typed, or that of the key where it writes Greek, Russian or another script. */
export function letterOf({ key, code }: { key: string; code: string }): string {
  const letter = key > "\u007F" && code.startsWith("Key") ? code.slice(3) : key;
  return letter.toLowerCase();
}
