import {
  type AutoDeletedNote,
  createPairingGroupState,
  DEVICE_CREDENTIAL_PATTERN,
  isAutoDeletedNote,
  isRecord,
  isValidPairingGroupState,
  type LiveDocument,
  MAX_SYNC_IDENTIFIER_LENGTH,
  mergeAutoDeletedNotes,
  type PairingGroupState,
} from "@vantorel/protocol";
import {
  createRelayGroupId,
  DEVICE_CREDENTIAL_HASH_PATTERN,
  hashDeviceCredential,
} from "../model/credentials.js";

/** Single bad values of a stored room are dropped or replaced here, so that the rest of the room loads. */

const readList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const isText = (value: unknown): value is string => typeof value === "string";

/** Identifiers of older versions may hold characters that no new one may, so only their length counts. */
const isStoredIdentifier = (value: unknown): value is string =>
  isText(value) && value.length > 0 && value.length <= MAX_SYNC_IDENTIFIER_LENGTH;

/** The texts of a stored list, the last `maximum` of them. */
export const readTexts = (value: unknown, maximum = Number.POSITIVE_INFINITY): Set<string> =>
  new Set(readList(value).filter(isText).slice(-maximum));

/** The identifiers of a stored list, the last `maximum` of them. */
export const readIdentifiers = (value: unknown, maximum: number): Set<string> =>
  new Set(readList(value).filter(isStoredIdentifier).slice(-maximum));

/** The stored protections of pins that the document still holds. */
export function readProtectedPins(value: unknown, { pins }: LiveDocument): Map<string, number> {
  const saved = new Set(pins.map(({ id }) => id));
  const entries = readList(value)
    .filter(isRecord)
    .map(({ pinId, restoredAtVersion }) => [pinId, restoredAtVersion] as [string, number])
    .filter(([pinId, version]) => saved.has(pinId) && Number.isFinite(version));
  return new Map(entries);
}

/** Device id to credential hash. Credentials that an older version stored in the clear come out hashed. */
export function normalizePersistedDeviceCredentials(value: unknown): Map<string, string> {
  const hashes = new Map<string, string>();
  for (const entry of readList(value).filter(isRecord)) {
    const hash = readCredentialHash(entry);
    if (hash !== null && isStoredIdentifier(entry.deviceId)) hashes.set(entry.deviceId, hash);
  }
  return hashes;
}

function readCredentialHash(entry: Record<string, unknown>): string | null {
  const { credentialHash, credential } = entry;
  if (Object.hasOwn(entry, "credentialHash"))
    return isText(credentialHash) && DEVICE_CREDENTIAL_HASH_PATTERN.test(credentialHash)
      ? credentialHash
      : null;
  return isText(credential) && DEVICE_CREDENTIAL_PATTERN.test(credential)
    ? hashDeviceCredential(credential)
    : null;
}

/** The stored group, or a fresh one without members when it is damaged. */
export const normalizePersistedPairingGroup = (value: unknown): PairingGroupState =>
  isValidPairingGroupState(value) ? value : createPairingGroupState(createRelayGroupId());

export const normalizeAutoDeletedNotes = (value: unknown): AutoDeletedNote[] =>
  mergeAutoDeletedNotes(readList(value).filter(isAutoDeletedNote));
