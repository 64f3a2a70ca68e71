import { isGroupControlMemberRef } from "../../group/control/replica.js";
import { decodeBase64Url, encodeBase64Url } from "../../v2/base64.js";
import { isSecretToken } from "../../v2/identifiers.js";
import { isAbsentOr, isBoundedText, isRecord } from "../../values/primitives.js";
import type { GroupEndpointMailbox } from "../records.js";

const MAX_SESSION_LENGTH = 256;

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
