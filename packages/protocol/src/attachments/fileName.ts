/** UTF-16 units; what every file system takes. */
const MAX_NAME_LENGTH = 255;
/** With its dot; what follows the last dot of a longer one is no extension. */
const MAX_EXTENSION_LENGTH = 20;
const UNNAMED = "Vantorel-file";

/** Names of devices in Windows, which no file there can have, whatever its extension. */
const RESERVED_WINDOWS_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** Control characters, and those that let a name read in another order than it is written. */
const HIDDEN_CHARACTERS = /[\x00-\x1f\x7f\u202a-\u202e\u2066-\u2069]/g;
const FORBIDDEN_CHARACTERS = /[<>:"/\\|?*]/g;
/** Halves of characters without their other half. */
const LONE_SURROGATES = /\p{Surrogate}/gu;

export const isReservedFileName = (name: string): boolean => RESERVED_WINDOWS_NAME.test(name);

const trimEnd = (name: string) => name.replace(/[ .]+$/, "");

const sanitizeFilenameFragment = (text: string): string =>
  trimEnd(
    text
      .replace(LONE_SURROGATES, "\ufffd")
      .normalize("NFC")
      .replace(HIDDEN_CHARACTERS, "")
      .replace(FORBIDDEN_CHARACTERS, "_")
      .trim(),
  );

/** At most `length` units from the beginning, never half a character. */
const cut = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, "");

/**
 * A name under which any system can keep the file: the last part of a path, without what systems forbid. The fallback
 * stands in where nothing is left.
 */
export function sanitizeAttachmentFilename(name: string | undefined, fallback: string): string {
  const fallbackName = sanitizeFilenameFragment(fallback) || UNNAMED;
  const cleaned = sanitizeFilenameFragment((name ?? "").split(/[\\/]/).at(-1)!) || fallbackName;
  const allowed = isReservedFileName(cleaned) ? `_${cleaned}` : cleaned;
  if (allowed.length <= MAX_NAME_LENGTH) return allowed;
  const dot = allowed.lastIndexOf(".");
  const extension = dot > 0 && allowed.length - dot <= MAX_EXTENSION_LENGTH ? allowed.slice(dot) : "";
  const stem = extension ? allowed.slice(0, dot) : allowed;
  return (
    trimEnd(cut(stem, MAX_NAME_LENGTH - extension.length) + extension) || cut(fallbackName, MAX_NAME_LENGTH)
  );
}

/** The name as "filename*=UTF-8''" of a `Content-Disposition` header takes it (RFC 5987). */
export const encodeContentDispositionFilename = (name: string): string =>
  encodeURIComponent(name).replace(
    /['()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
