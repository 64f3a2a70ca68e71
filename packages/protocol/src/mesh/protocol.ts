import type { GroupSyncState } from "../group/records.js";
import { isGroupSyncState } from "../group/syncState.js";
import { isGroupLanEndpoint } from "../v2/transport/addresses.js";
import { isAbsentOr, isBoolean, isRecord, isSha256Hex } from "../values/primitives.js";
import { isListOf, MAX_MERGE_DELIVERIES, validDelivery } from "./journal/isGroupMeshJournal.js";
import type { GroupControlNotice, GroupMeshDelivery, GroupMeshRoute } from "./records.js";

/** Tells these messages from the others that share a link. */
export const MESH = "vantorel.group.mesh.v1";

const MAX_ID_LENGTH = 128;
const MAX_REQUEST_ID_LENGTH = 256;
/** A "routes" message carries at most so many deliveries. */
export const MAX_ANNOUNCED_DELIVERIES = 20;
export const MAX_LAN_URLS = 8;

interface Envelope<Kind extends string> {
  readonly protocol: typeof MESH;
  readonly kind: Kind;
}

// On every link

/** Each side asks now and then whether the other one is still there. */
export type MeshPing = Envelope<"ping">;
export type MeshPong = Envelope<"pong">;

/** Routes to be handed to the members that will use them. */
export interface MeshRoutes extends Envelope<"routes"> {
  readonly deliveries: readonly GroupMeshDelivery[];
}

/** Deliveries that have arrived; what is no id of at most 128 characters is passed over. */
export interface MeshRouteAcks extends Envelope<"route-acks"> {
  readonly ids: readonly unknown[];
}

/** Where the sender is reached in the local network. */
export interface MeshLanEndpoints extends Envelope<"lan-endpoints"> {
  readonly sessionId: string;
  readonly enrollmentId: string;
  readonly urls: readonly string[];
}

interface LanReadiness {
  /** Of the attempt; an answer has that of what it answers. */
  readonly id: string;
  readonly sessionId: string;
  readonly enrollmentId: string;
  readonly recipientEnrollmentId: string;
}
export interface MeshLanReady extends Envelope<"lan-ready">, LanReadiness {}
export interface MeshLanReadyAck extends Envelope<"lan-ready-ack">, LanReadiness {}

/** The key for notices to the sender. */
export interface MeshEndpointMailboxKey extends Envelope<"endpoint-mailbox-key"> {
  readonly sessionId: string;
  readonly key: string;
}
export interface MeshEndpointMailboxKeyAck extends Envelope<"endpoint-mailbox-key-ack"> {
  readonly sessionId: string;
  /** SHA-256 of the key's text. */
  readonly id: string;
}

/** What has become of the group; `id` is the digest of the state in it. */
export interface MeshControlNotice extends Envelope<"control-notice"> {
  readonly id: string;
  readonly notice: GroupControlNotice;
}
export interface MeshControlNoticeAck extends Envelope<"control-notice-ack"> {
  readonly id: string;
}

export interface MeshReadyProbe extends Envelope<"ready-probe"> {
  readonly requestId: string;
}
export interface MeshReadyResult extends Envelope<"ready-result"> {
  readonly requestId: string;
  readonly ready: boolean;
}

/** Asks for the whole group state, which comes as a message of the replica channel. */
export type MeshIntroductionStateRequest = Envelope<"introduction-state-request">;

export type MeshLinkMessage =
  | MeshPing
  | MeshPong
  | MeshRoutes
  | MeshRouteAcks
  | MeshLanEndpoints
  | MeshLanReady
  | MeshLanReadyAck
  | MeshEndpointMailboxKey
  | MeshEndpointMailboxKeyAck
  | MeshControlNotice
  | MeshControlNoticeAck
  | MeshReadyProbe
  | MeshReadyResult
  | MeshIntroductionStateRequest;

// Between two computers whose groups become one. All messages about a merge have its id.

interface PairingEnvelope<Kind extends string> extends Envelope<Kind> {
  readonly id: string;
}

/** The joiner begins with the state of its group. */
export interface MeshOffer extends PairingEnvelope<"offer"> {
  readonly source: GroupSyncState;
}

/** The joiner comes back for a merge that it has agreed to. */
export type MeshResume = PairingEnvelope<"resume">;

/** The host has stored the one group that it makes of both. */
export interface MeshPrepare extends PairingEnvelope<"prepare"> {
  readonly source: GroupSyncState;
  readonly proposal: GroupSyncState;
  readonly deliveries: readonly GroupMeshDelivery[];
}

/** The joiner has come to the same and stored it. */
export type MeshReady = PairingEnvelope<"ready">;

/** From the joiner with a code: it has come to something else. From the host with a text: why it refuses. */
export interface MeshReject extends PairingEnvelope<"reject"> {
  readonly code?: string;
  readonly message?: string;
}

/** The host has forgotten a merge that the joiner rejected. */
export type MeshRejected = PairingEnvelope<"rejected">;

/** The groups are one on the host. */
export interface MeshCommit extends PairingEnvelope<"commit"> {
  readonly proposal: GroupSyncState;
  readonly deliveries: readonly GroupMeshDelivery[];
}

/** They are one on the joiner as well. */
export type MeshCommitted = PairingEnvelope<"committed">;

/** A device asks whether it belongs to the group already. */
export type MeshBootstrapRequest = PairingEnvelope<"bootstrap">;

/** It does: this is what it needs. */
export interface MeshBootstrap extends PairingEnvelope<"bootstrap"> {
  readonly state: GroupSyncState;
  readonly profiles: readonly GroupMeshRoute[];
}

export interface MeshBootstrapUnavailable extends PairingEnvelope<"bootstrap-unavailable"> {
  readonly code: "group_bootstrap_unavailable";
}

export type MeshHostMessage =
  MeshPrepare | MeshReject | MeshRejected | MeshCommit | MeshBootstrap | MeshBootstrapUnavailable;

export type MeshJoinerMessage =
  MeshOffer | MeshResume | MeshReady | MeshReject | MeshCommitted | MeshBootstrapRequest;

/** Every message of the protocol. */
export type GroupMeshMessage = MeshLinkMessage | MeshHostMessage | MeshJoinerMessage;

type Fields = Readonly<Record<string, unknown>>;
type Rules<Message extends { readonly kind: string }> = Readonly<
  Record<Message["kind"], (fields: Fields) => boolean>
>;

const isText = (value: unknown): value is string => typeof value === "string";
const isId = (value: unknown): value is string =>
  isText(value) && value !== "" && value.length <= MAX_ID_LENGTH;
const isAnything = () => true;

const isLanReadiness = ({ id, sessionId, enrollmentId, recipientEnrollmentId }: Fields) =>
  isId(id) && [sessionId, enrollmentId, recipientEnrollmentId].every(isText);

const LINK_RULES: Rules<MeshLinkMessage> = {
  ping: isAnything,
  pong: isAnything,
  routes: ({ deliveries }) => isListOf(deliveries, MAX_ANNOUNCED_DELIVERIES, validDelivery),
  "route-acks": ({ ids }) => Array.isArray(ids),
  "lan-endpoints": ({ sessionId, enrollmentId, urls }) =>
    isText(sessionId) && isText(enrollmentId) && isListOf(urls, MAX_LAN_URLS, isGroupLanEndpoint),
  "lan-ready": isLanReadiness,
  "lan-ready-ack": isLanReadiness,
  "endpoint-mailbox-key": ({ sessionId, key }) => isText(sessionId) && isText(key),
  "endpoint-mailbox-key-ack": ({ sessionId, id }) => isText(sessionId) && isSha256Hex(id),
  // What the notice says is judged by who takes it in.
  "control-notice": ({ id, notice }) => isSha256Hex(id) && isRecord(notice),
  "control-notice-ack": ({ id }) => isSha256Hex(id),
  "ready-probe": ({ requestId }) => isText(requestId) && requestId.length <= MAX_REQUEST_ID_LENGTH,
  "ready-result": ({ requestId, ready }) => isText(requestId) && isBoolean(ready),
  "introduction-state-request": isAnything,
};

const isMergeDeliveries = (value: unknown) => isListOf(value, MAX_MERGE_DELIVERIES, validDelivery);
const isReject = ({ code, message }: Fields) => isAbsentOr(code, isText) && isAbsentOr(message, isText);

const HOST_RULES: Rules<MeshHostMessage> = {
  prepare: ({ source, proposal, deliveries }) =>
    isMergeDeliveries(deliveries) && isGroupSyncState(source) && isGroupSyncState(proposal),
  reject: isReject,
  rejected: isAnything,
  commit: ({ proposal, deliveries }) => isMergeDeliveries(deliveries) && isGroupSyncState(proposal),
  bootstrap: ({ state, profiles }) => isGroupSyncState(state) && Array.isArray(profiles),
  "bootstrap-unavailable": isAnything,
};

const JOINER_RULES: Rules<MeshJoinerMessage> = {
  offer: ({ source }) => isGroupSyncState(source),
  resume: isAnything,
  ready: isAnything,
  reject: isReject,
  committed: isAnything,
  bootstrap: isAnything,
};

const keepsRules = (value: unknown, rules: Readonly<Record<string, (fields: Fields) => boolean>>): boolean =>
  isRecord(value) &&
  value.protocol === MESH &&
  isText(value.kind) &&
  Object.hasOwn(rules, value.kind) &&
  rules[value.kind]!(value);

/** Whether a value is a message as any two linked members exchange them, within its bounds. */
export const isMeshLinkMessage = (value: unknown): value is MeshLinkMessage => keepsRules(value, LINK_RULES);

/** Whether a value is what a host says to its joiner. */
export const isMeshHostMessage = (value: unknown): value is MeshHostMessage =>
  keepsRules(value, HOST_RULES) && isText((value as Partial<MeshHostMessage>).id);

/** Whether a value is what a joiner says to its host. */
export const isMeshJoinerMessage = (value: unknown): value is MeshJoinerMessage =>
  keepsRules(value, JOINER_RULES) && isId((value as Partial<MeshJoinerMessage>).id);
