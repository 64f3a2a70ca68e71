/*
 * Decides by shape alone whether a parsed value counts as a client message. `isClientMessage`
 * looks up the rule for the value's type, tests the envelope and then lets the rule judge the
 * remaining fields. The caller's set of valid pins travels along to the document checks, and the
 * attachment rules are merged into the same table. A refusal is a plain false without a reason.
 */
import { isValidAutoDeletedNoteForSync } from "../document/history.js";
import { isValidChangedDocument, MAX_SYNC_PINS, type ValidPins } from "../document/liveDocument.js";
import { isDeviceKind, normalizeDeviceName } from "../document/pairingGroup.js";
import { MAX_SYNC_NOTE_TEXT_LENGTH } from "../note/limits.js";
import type { TextSelection } from "../note/types.js";
import { assertSecurePairingInvitation } from "../v2/invitation/pairingInvitation.js";
import {
  hasBoundedNesting,
  isAbsentOr,
  isBoolean,
  isBoundedIdentifier,
  isFiniteNonNegative,
  isListOfDistinctIdentifiers,
  isRecord,
  isSixDigits,
  isTrue,
  isWholeNumber,
} from "../values/primitives.js";
import { ASSET_CLIENT_RULES } from "./assetTransfer.js";
import type { ClientMessage } from "./clientMessage.js";
import { AUXILIARY_TOKEN_PATTERN, DEVICE_CREDENTIAL_PATTERN } from "./desktopIdentity.js";

/** Removed devices that a hello may name. */
export const MAX_SYNC_REVOKED_DEVICE_IDS = 4096;

/**
 * Values stay unknown, so each rule has to test a field before relying on its type.
 */
type Fields = Record<string, unknown>;
/**
 * Most rules leave out the second parameter; only document updates use it. That is also why the
 * one-parameter attachment rules fit into the table.
 */
type Rule = (message: Fields, validPins: ValidPins) => boolean;

/**
 * The normalized name is only compared with null and then dropped, so the message keeps the name
 * as it was sent.
 */
const isDeviceName = (value: unknown): boolean => normalizeDeviceName(value) !== null;
/**
 * The type is tested first because `RegExp.test` turns its argument into text, so a list holding
 * one matching string could pass.
 */
const isCredential = (value: unknown): boolean =>
  typeof value === "string" && DEVICE_CREDENTIAL_PATTERN.test(value);
const isAuxiliaryToken = (value: unknown): boolean =>
  typeof value === "string" && AUXILIARY_TOKEN_PATTERN.test(value);
/**
 * Only these three numbers pass: 45,000 fails, and so does the text "30000".
 */
const isIntervalInMilliseconds = (value: unknown): boolean =>
  value === 15_000 || value === 30_000 || value === 60_000;

/**
 * The end is tested first because it then serves as the upper bound of the start. With an end of
 * 10, a start of 4 passes and a start of 11 fails; equal values pass as an empty selection.
 */
export const isValidTextSelectionForSync = (value: unknown): value is TextSelection =>
  isRecord(value) &&
  isWholeNumber(value.end, MAX_SYNC_NOTE_TEXT_LENGTH) &&
  isWholeNumber(value.start, value.end) &&
  // The relay shows the selection to the others as it came.
  hasBoundedNesting(value);

const namesHistoryEntry = ({ historyId }: Fields): boolean => isBoundedIdentifier(historyId);
/**
 * For types whose envelope says it all; further fields are neither read nor refused.
 */
const hasNothingElse: Rule = () => true;

/** What each type requires beyond the envelope. */
const RULES: { readonly [Type in Exclude<ClientMessage["type"], "ping">]: Rule } = {
  // Optional fields may be missing, but one that is present has to pass its test, or the whole
  // hello is refused. Flags tested with `isTrue` are either true or left out; false doesn't stand
  // for absent.
  hello: (message) =>
    isDeviceKind(message.deviceKind) &&
    isDeviceName(message.deviceName) &&
    isAbsentOr(message.deviceId, isBoundedIdentifier) &&
    isAbsentOr(message.deviceCredential, isCredential) &&
    isAbsentOr(message.clientRole, (role) => role === "primary" || role === "auxiliary") &&
    isAbsentOr(message.auxiliaryToken, isAuxiliaryToken) &&
    isAbsentOr(message.reauthorize, isTrue) &&
    isAbsentOr(message.revokedDeviceIds, (ids) =>
      isListOfDistinctIdentifiers(ids, MAX_SYNC_REVOKED_DEVICE_IDS),
    ) &&
    isAbsentOr(message.sharesDocuments, isTrue),
  "document:update": (message, validPins) =>
    isAbsentOr(message.unknownBase, isTrue) &&
    !(message.unknownBase && message.baseDocument !== undefined) &&
    isAbsentOr(message.transient, isTrue) &&
    isAbsentOr(message.autoClearIntervalMs, isIntervalInMilliseconds) &&
    isAbsentOr(message.deletedPinIds, (ids) => isListOfDistinctIdentifiers(ids, MAX_SYNC_PINS)) &&
    isValidChangedDocument(message.document, validPins) &&
    isAbsentOr(message.baseDocument, (base) => isValidChangedDocument(base, validPins)),
  "presence:update": (message) =>
    isBoolean(message.isEditing) &&
    isAbsentOr(message.activeNoteId, isBoundedIdentifier) &&
    isAbsentOr(message.selection, isValidTextSelectionForSync),
  "note:auto-delete": ({ expectedDeadline }) => isFiniteNonNegative(expectedDeadline),
  "history:restore": (message) =>
    namesHistoryEntry(message) && isAbsentOr(message.restoredNoteId, isBoundedIdentifier),
  "history:archive": ({ entry }) => isValidAutoDeletedNoteForSync(entry),
  "history:delete": namesHistoryEntry,
  "device:name": ({ deviceName }) => isDeviceName(deviceName),
  "device:rename": ({ targetDeviceId, deviceName }) =>
    isBoundedIdentifier(targetDeviceId) && isDeviceName(deviceName),
  "device:removal-check": ({ requestId, targetDeviceId }) =>
    isBoundedIdentifier(requestId) && isBoundedIdentifier(targetDeviceId),
  "device:remove": ({ targetClientId, targetDeviceId }) =>
    (targetClientId !== undefined || targetDeviceId !== undefined) &&
    isAbsentOr(targetClientId, isBoundedIdentifier) &&
    isAbsentOr(targetDeviceId, isBoundedIdentifier),
  "pairing:invite": ({ inviteCode }) => isSixDigits(inviteCode),
  "mobile:peers:request": hasNothingElse,
  "group:bootstrap:request": hasNothingElse,
  "group:join": ({ requestId, pairingCode, invitation }) =>
    isAbsentOr(requestId, isBoundedIdentifier) &&
    (pairingCode === undefined
      ? isOpenInvitation(invitation)
      : invitation === undefined && isSixDigits(pairingCode)),
  "group:manual:decision": ({ attemptId, approve }) => isBoundedIdentifier(attemptId) && isBoolean(approve),
  "group:manual:cancel": ({ requestId }) => isAbsentOr(requestId, isBoundedIdentifier),
  ...ASSET_CLIENT_RULES,
};

/**
 * Turns the assertion's throw into the boolean that a rule has to return. A "group:join" gets here
 * only without a pairing code; with one, the invitation must be undefined.
 */
function isOpenInvitation(value: unknown): boolean {
  try {
    assertSecurePairingInvitation(value);
    return true;
  } catch {
    // Whatever the assertion throws ends as a refusal, and its reason is dropped.
    return false;
  }
}

/** Whether a message names a room and its sender. Every type but "ping" does. */
export const hasValidClientMessageEnvelope = (message: Fields): boolean =>
  isSixDigits(message.code) && isBoundedIdentifier(message.clientId);

/**
 * Whether the relay handles a parsed value at all. Says nothing of whether the room exists or the sender may do
 * what it asks. A "group:join" passes only while its invitation is open. Saved pins that have passed before aren't tested
 * again.
 */
export function isClientMessage(value: unknown, validPins: ValidPins = new Set()): value is ClientMessage {
  // The record test comes first, since reading `type` from null would throw.
  if (!isRecord(value) || typeof value.type !== "string") return false;
  // A ping has no entry in the table and needs no envelope, so it has to leave before the lookup.
  if (value.type === "ping") return true;
  // The order matters. `Object.hasOwn` keeps out inherited names: a type of "toString" would
  // otherwise find a function on the prototype and call it as a rule. The rule runs last, once the
  // room code and the sender's id have passed.
  return (
    Object.hasOwn(RULES, value.type) &&
    hasValidClientMessageEnvelope(value) &&
    RULES[value.type as keyof typeof RULES](value, validPins)
  );
}
