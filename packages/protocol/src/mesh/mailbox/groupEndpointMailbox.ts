import { isGroupControlMemberRef, projectRef, sameRef } from "../../group/control/replica.js";
import type { GroupControlMemberRef } from "../../group/records.js";
import { decodeBase64Url, encodeBase64Url } from "../../v2/base64.js";
import { isSecretToken } from "../../v2/identifiers.js";
import { isAbsentOr, isBoundedText, isRecord } from "../../values/primitives.js";
import type { GroupEndpointMailbox } from "../records.js";

const MAX_SESSION_LENGTH = 256;
const KEY_BYTES = 32;

/** 32 bytes in the one text that stands for them. */
export const validKey = (value: unknown): value is string =>
  isSecretToken(value) && encodeBase64Url(decodeBase64Url(value)!) === value;

/** Whether a route's session and its two ends are well formed. */
export const validScope = (
  value: unknown,
): value is Pick<GroupEndpointMailbox, "sessionId" | "local" | "remote"> =>
  isRecord(value) &&
  isBoundedText(value.sessionId, MAX_SESSION_LENGTH) &&
  isGroupControlMemberRef(value.local) &&
  isGroupControlMemberRef(value.remote) &&
  value.local.deviceId !== value.remote.deviceId;

export const isGroupEndpointMailbox = (value: unknown): value is GroupEndpointMailbox =>
  validScope(value) &&
  validKey((value as Partial<GroupEndpointMailbox>).receiveKey) &&
  isAbsentOr((value as Partial<GroupEndpointMailbox>).sendKey, validKey);

/** The keys of a route: those that exist, or a new one for what this end receives. */
export function ensureGroupEndpointMailbox(
  existing: GroupEndpointMailbox | undefined,
  scope: Pick<GroupEndpointMailbox, "sessionId" | "local" | "remote">,
  randomBytes: (count: number) => Uint8Array,
): GroupEndpointMailbox {
  if (!validScope(scope)) throw new Error("The endpoint mailbox scope is invalid.");
  const { sessionId, local, remote } = scope;
  if (existing) {
    const isSameRoute =
      isGroupEndpointMailbox(existing) &&
      existing.sessionId === sessionId &&
      sameRef(existing.local, local) &&
      sameRef(existing.remote, remote);
    if (!isSameRoute) throw new Error("The endpoint mailbox enrollment does not match.");
    return existing;
  }
  const key = randomBytes(KEY_BYTES);
  if (key.length !== KEY_BYTES) throw new Error("Invalid endpoint mailbox randomness.");
  return {
    sessionId,
    local: projectRef(local),
    remote: projectRef(remote),
    receiveKey: encodeBase64Url(key),
  };
}

/** Takes in the key that the other end has drawn. It never changes: nobody can put another one in its place. */
export function acceptGroupEndpointMailboxKey(
  existing: GroupEndpointMailbox,
  sendKey: string,
  sender: GroupControlMemberRef,
): GroupEndpointMailbox {
  const isSender =
    isGroupEndpointMailbox(existing) && isGroupControlMemberRef(sender) && sameRef(existing.remote, sender);
  if (!isSender) throw new Error("The endpoint mailbox sender is not authenticated.");
  if (!validKey(sendKey)) throw new Error("The endpoint mailbox key is invalid.");
  if (existing.sendKey !== undefined && existing.sendKey !== sendKey)
    throw new Error("The endpoint mailbox key changed for an existing enrollment.");
  return { ...existing, sendKey };
}
