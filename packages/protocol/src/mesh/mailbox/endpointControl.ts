import type { GroupControlMemberRef } from "../../group/records.js";
import {
  assertSecureReconnectProfile,
  type SecureReconnectProfile,
} from "../../v2/transport/reconnectProfile.js";
import { digestToken, secureRelayPeerFromFingerprint } from "../../v2/transport/relayAdmission.js";
import type { GroupEndpointMailbox, GroupMailboxRecord } from "../records.js";
import { isGroupEndpointMailbox } from "./groupEndpointMailbox.js";
import { openGroupMailbox, sealGroupMailbox } from "./mailboxRecord.js";

// Each direction of a route has a mailbox of its own, whose admission both ends derive from that direction's key.

/** Keep apart what is derived from the same keys. All members must have the same texts. */
const CONTROL = "vantorel.group.endpoint.control.v1";
const CONTROL_ADMISSION = "vantorel.group.endpoint.control.admission.v1";

const NO_KEY = "The endpoint control key has not been exchanged.";

const contextOf = (
  { sessionId }: GroupEndpointMailbox,
  sender: GroupControlMemberRef,
  recipient: GroupControlMemberRef,
): string =>
  JSON.stringify([
    CONTROL,
    sessionId,
    ...[sender, recipient].flatMap((end) => [end.deviceId, end.enrollmentId, end.fingerprintBase64]),
  ]);

const sendContext = (mailbox: GroupEndpointMailbox) => contextOf(mailbox, mailbox.local, mailbox.remote);
const receiveContext = (mailbox: GroupEndpointMailbox) => contextOf(mailbox, mailbox.remote, mailbox.local);

/** Seals a notice for the other end of the route. */
export function sealEndpointControl(
  value: unknown,
  mailbox: GroupEndpointMailbox,
  randomBytes: (count: number) => Uint8Array,
): GroupMailboxRecord {
  if (!isGroupEndpointMailbox(mailbox) || !mailbox.sendKey) throw new Error(NO_KEY);
  return sealGroupMailbox(value, mailbox.sendKey, sendContext(mailbox), randomBytes);
}

/** The notice in a record from the other end. Throws for any other record. */
export function openEndpointControl(record: GroupMailboxRecord, mailbox: GroupEndpointMailbox): unknown {
  if (!isGroupEndpointMailbox(mailbox)) throw new Error("The endpoint mailbox is invalid.");
  return openGroupMailbox(record, mailbox.receiveKey, receiveContext(mailbox));
}

/** The way to the mailbox for the other end's notices. */
export const endpointControlSendProfile = (profile: SecureReconnectProfile, mailbox: GroupEndpointMailbox) =>
  endpointControlProfile(profile, mailbox, "send");

/** The way to the mailbox for this end's notices. */
export const endpointControlReceiveProfile = (
  profile: SecureReconnectProfile,
  mailbox: GroupEndpointMailbox,
) => endpointControlProfile(profile, mailbox, "receive");

function endpointControlProfile(
  profile: SecureReconnectProfile,
  mailbox: GroupEndpointMailbox,
  direction: "send" | "receive",
): SecureReconnectProfile {
  assertSecureReconnectProfile(profile);
  const { relayAdmission } = profile;
  const isOfRoute =
    isGroupEndpointMailbox(mailbox) &&
    mailbox.sessionId === profile.sessionId &&
    mailbox.local.deviceId === profile.localDeviceId &&
    mailbox.remote.deviceId === profile.remoteDeviceId &&
    mailbox.remote.fingerprintBase64 === profile.remoteFingerprintBase64 &&
    secureRelayPeerFromFingerprint(mailbox.local.fingerprintBase64) === relayAdmission.peer;
  if (!isOfRoute) throw new Error("The endpoint control route does not match its enrollment.");
  const isSending = direction === "send";
  const key = isSending ? mailbox.sendKey : mailbox.receiveKey;
  if (!key) throw new Error(NO_KEY);
  const context = isSending ? sendContext(mailbox) : receiveContext(mailbox);
  const derive = (purpose: "session" | "access") =>
    digestToken(JSON.stringify([CONTROL_ADMISSION, purpose, key, context]));
  return {
    ...profile,
    relayAdmission: { session: derive("session"), access: derive("access"), peer: relayAdmission.peer },
  };
}
