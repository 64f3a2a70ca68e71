/*
 * Decides whether a parsed value may be treated as a message of the relay. The guard at the end
 * looks up a rule by the value's `type`, and a type without a rule goes to the asset guard
 * instead. The rules are put together from the small predicates above them, which take unknown
 * values and answer with a boolean. A rule looks only at the fields it names, so further keys on
 * the message itself don't fail it. Nothing is remembered here between calls: pins that have
 * passed before come in with the call.
 */
import { isAutoDeletedNote } from "../document/history.js";
import { isValidChangedDocument, isValidLiveDocument, type ValidPins } from "../document/liveDocument.js";
import { isDeviceKind, isValidPairingGroupState } from "../document/pairingGroup.js";
import { assertSecureReconnectProfile } from "../v2/transport/reconnectProfile.js";
import {
  isAbsentOr,
  isBoolean,
  isFiniteNonNegative,
  isRecord,
  isSixDigits,
  isTrue,
  isWholeNumber,
} from "../values/primitives.js";
import { isValidTextSelectionForSync } from "./acceptList.js";
import { type AssetRelayMessage, isAssetRelayMessage } from "./assetTransfer.js";
import { RELAY_ERROR_CODES, type RelayErrorCode, type RelayMessage } from "./relayMessage.js";

/**
 * The values stay unknown, so a rule has to test a field before it relies on its type.
 */
type Fields = Record<string, unknown>;
/**
 * Each rule is handed `validPins`, but only "document:updated" reads it; the others simply leave
 * the parameter out.
 */
type Rule = (message: Fields, validPins: ValidPins) => boolean;

/**
 * The empty string passes, which suits names and reasons; an id goes through `isIdentifier`
 * instead.
 */
const isText = (value: unknown): value is string => typeof value === "string";
/** Rooms hold ids from long ago and from other desktops, which are longer than a client may send. */
const isIdentifier = (value: unknown): boolean => isText(value) && value !== "";
/**
 * An empty list passes, a missing one doesn't. One bad item fails the whole list, and with it the
 * message.
 */
const isListOf = (value: unknown, rule: (item: unknown) => boolean): boolean =>
  Array.isArray(value) && value.every(rule);

const isHistory = (value: unknown): boolean => isListOf(value, isAutoDeletedNote);
/**
 * Null is tested apart because the message types allow it beside a number.
 */
const isRemainingTime = (value: unknown): boolean => value === null || isFiniteNonNegative(value);

/**
 * Shared by the peers and "presence:updated", which carry the same three fields. It destructures
 * its argument, so the caller must already know that this is a record.
 */
const isPresence = ({ isEditing, selection, activeNoteId }: Fields): boolean =>
  isBoolean(isEditing) &&
  isAbsentOr(selection, isValidTextSelectionForSync) &&
  isAbsentOr(activeNoteId, isIdentifier);

/**
 * `isRecord` has to come first: reading a member of null would throw instead of answering false.
 */
const isPeer = (value: unknown): boolean =>
  isRecord(value) &&
  isIdentifier(value.clientId) &&
  isIdentifier(value.deviceId) &&
  (value.clientRole === "primary" || value.clientRole === "auxiliary") &&
  isDeviceKind(value.deviceKind) &&
  isText(value.deviceName) &&
  isBoolean(value.appActive) &&
  isPresence(value);

/**
 * The arrow hands on the number alone; `every` would pass the index and the list as well.
 */
const isTextRun = (value: unknown): boolean =>
  isRecord(value) && [value.from, value.to, value.length].every((number) => isWholeNumber(number));

/**
 * A pair of note id and runs: ["n1", []] passes, while [] fails because its first item is
 * undefined.
 */
const isKeptText = (value: unknown): boolean =>
  Array.isArray(value) && isIdentifier(value[0]) && isListOf(value[1], isTextRun);

/**
 * Null passes as well, for when no pairing waits. `expiresAt` isn't compared with the clock, so a
 * pairing that has run out is still a valid message.
 */
const isPendingPairing = (value: unknown): boolean =>
  value === null ||
  (isRecord(value) &&
    isIdentifier(value.attemptId) &&
    isText(value.deviceName) &&
    isFiniteNonNegative(value.expiresAt));

/**
 * Turns an assertion that throws into a yes or no, so that `isListOf` can use it.
 */
function isReconnectProfile(value: unknown): boolean {
  try {
    assertSecureReconnectProfile(value);
    return true;
  } catch {
    return false;
  }
}

/**
 * Takes the whole message rather than the list, and so can itself stand as the rule of
 * "history:updated".
 */
const hasHistory = ({ autoDeletedNotes }: Fields): boolean => isHistory(autoDeletedNotes);
/**
 * The whole rule for "history:archived" and "history:deleted"; "history:restored" adds its note
 * and document to it.
 */
const changesHistory = (message: Fields): boolean =>
  isIdentifier(message.historyId) && isIdentifier(message.updatedBy) && hasHistory(message);
const namesAttempt: Rule = ({ attemptId }) => isIdentifier(attemptId);

/** What each type requires. */
const RULES: { readonly [Type in Exclude<RelayMessage, AssetRelayMessage>["type"]]: Rule } = {
  // The document is tested without `validPins`, unlike that of "document:updated".
  snapshot: (message) =>
    isSixDigits(message.code) &&
    isAbsentOr(message.sandboxPairingRequired, isBoolean) &&
    isAbsentOr(message.sandboxDocumentImport, isRecord) &&
    isAbsentOr(message.unsharedReason, isText) &&
    isRemainingTime(message.autoClearRemainingMs) &&
    isText(message.assetToken) &&
    isValidLiveDocument(message.document) &&
    hasHistory(message) &&
    isListOf(message.consumedHistoryIds, isText) &&
    isListOf(message.deletedPinIds, isText) &&
    isListOf(message.peers, isPeer) &&
    isValidPairingGroupState(message.group) &&
    isAbsentOr(message.sharesDocuments, isTrue),
  // The cast only satisfies the compiler: a code that isn't in the list, or isn't text, is not
  // found and fails. A new code must therefore be added to `RELAY_ERROR_CODES` before this guard
  // lets it through.
  error: ({ code, message }) => RELAY_ERROR_CODES.includes(code as RelayErrorCode) && isText(message),
  // There is nothing to test, but without an entry the message would go to the asset guard.
  pong: () => true,
  "document:updated": (message, validPins) =>
    isListOf(message.deletedPinIds, isText) &&
    isIdentifier(message.updatedBy) &&
    isRemainingTime(message.autoClearRemainingMs) &&
    isAbsentOr(message.transient, isTrue) &&
    isAbsentOr(message.keptTexts, (texts) => isListOf(texts, isKeptText)) &&
    isValidChangedDocument(message.document, validPins),
  "presence:updated": (message) => isIdentifier(message.clientId) && isPresence(message),
  "history:updated": hasHistory,
  "history:restored": (message) =>
    changesHistory(message) && isIdentifier(message.restoredNoteId) && isValidLiveDocument(message.document),
  "history:archived": changesHistory,
  "history:deleted": changesHistory,
  "peers:updated": ({ peers }) => isListOf(peers, isPeer),
  "group:updated": ({ group, updatedBy }) => isValidPairingGroupState(group) && isIdentifier(updatedBy),
  "group:bootstrap": ({ state, profiles }) => isRecord(state) && isListOf(profiles, isRecord),
  "group:unshared": ({ reason }) => isAbsentOr(reason, isText),
  "group:join:started": namesAttempt,
  "group:join:ended": namesAttempt,
  "group:join:result": ({ requestId, accepted, message }) =>
    isAbsentOr(requestId, isIdentifier) && isBoolean(accepted) && isAbsentOr(message, isText),
  "group:manual:request": ({ pending }) => isPendingPairing(pending),
  "group:manual:waiting": ({ pending, requestId }) =>
    isPendingPairing(pending) && isAbsentOr(requestId, isIdentifier),
  "group:manual:code": ({ pairingCode }) => isSixDigits(pairingCode),
  "pairing:invite:ready": ({ inviteCode, accepted, pairingUrl, reason }) =>
    isSixDigits(inviteCode) &&
    isBoolean(accepted) &&
    isAbsentOr(pairingUrl, isText) &&
    isAbsentOr(reason, isText),
  "mobile:peers": ({ profiles }) => isListOf(profiles, isReconnectProfile),
  "device:removal-check": ({ requestId, ready }) => isIdentifier(requestId) && isBoolean(ready),
  "device:removal-pending": ({ targetDeviceId }) => isIdentifier(targetDeviceId),
  "device:removed": ({ targetClientId, targetDeviceId, removedBy, disposition }) =>
    [targetClientId, targetDeviceId, removedBy].every(isIdentifier) && disposition === "revoked",
  "sandbox:pairing:prepared": ({ requestId, accepted, sandboxPairingRequired, message }) =>
    isIdentifier(requestId) &&
    isBoolean(accepted) &&
    isBoolean(sandboxPairingRequired) &&
    isAbsentOr(message, isText),
};

/**
 * Whether a parsed value is a message of the relay with everything in it that its type promises. What belongs to the
 * group itself ("group:bootstrap", the snapshot's import) is for the group's own guards. `validPins` have passed before.
 */
export const isRelayMessage = (value: unknown, validPins: ValidPins = new Set()): value is RelayMessage =>
  isRecord(value) &&
  isText(value.type) &&
  (Object.hasOwn(RULES, value.type)
    ? RULES[value.type as keyof typeof RULES](value, validPins)
    : isAssetRelayMessage(value));
