/*
 * Checks which messages isRelayMessage accepts from the relay. The table gives, per type, one
 * complete message followed by fields that spoil it, and the test lays each of those over the
 * complete one. Samples shared by several types stand above the table. A second test covers values
 * and types that must not pass at all.
 */
import { expect, test } from "vitest";
import { isRelayMessage } from "../../src/index.js";
import { historyEntry, liveDocument } from "../document/samples.js";

/**
 * A group without members passes, but one member without fields spoils it, and in a snapshot so
 * does null in place of the group.
 */
const group = { schemaVersion: 1, groupId: "g", revision: 0, members: [] };
/**
 * An empty device name passes here, but each peer is checked: one without isEditing spoils the
 * whole snapshot.
 */
const peer = {
  clientId: "c",
  deviceId: "d",
  clientRole: "primary",
  deviceKind: "mobile",
  deviceName: "",
  appActive: true,
  isEditing: false,
};
/**
 * The time until clearing may be null. Ids of 300 characters pass here, although a client's
 * "history:delete" is refused at 129.
 */
const snapshot = {
  sandboxPairingRequired: false,
  code: "123456",
  autoClearRemainingMs: null,
  assetToken: "t",
  document: liveDocument(),
  autoDeletedNotes: [historyEntry("h".repeat(300), 1)],
  consumedHistoryIds: ["h"],
  deletedPinIds: ["p".repeat(300)],
  peers: [peer],
  group,
};
/**
 * The remaining time may be a fraction, but it can't be left out.
 */
const updated = {
  document: liveDocument(),
  deletedPinIds: [],
  updatedBy: "relay",
  autoClearRemainingMs: 1.5,
};
/**
 * Serves "history:deleted" as well, where the restoredNoteId does no harm.
 */
const restored = {
  historyId: "h",
  restoredNoteId: "n",
  document: liveDocument(),
  autoDeletedNotes: [],
  updatedBy: "c",
};
/**
 * The time 1 is long past and still passes, so expiry isn't judged here; the text "1" is refused
 * for its type.
 */
const pending = { attemptId: "a", deviceName: "", expiresAt: 1 };
const removed = { targetClientId: "c", targetDeviceId: "d", removedBy: "c", disposition: "revoked" };

/** Per type: a message with all its fields, then fields that spoil it. */
const CASES: Record<string, [complete: object, ...spoiled: object[]]> = {
  snapshot: [
    snapshot,
    { document: liveDocument({ version: -1 }) },
    { document: undefined },
    { autoDeletedNotes: [{}] },
    { deletedPinIds: [1] },
    { peers: [{ ...peer, isEditing: undefined }] },
    { group: null },
    { code: "12345" },
  ],
  error: [
    { code: "room_full", message: "Full." },
    { code: "other", message: "" },
  ],
  pong: [{}],
  "document:updated": [
    { ...updated, transient: true },
    { document: {} },
    { autoClearRemainingMs: undefined },
    { updatedBy: "" },
  ],
  "presence:updated": [
    { clientId: "c", isEditing: true, selection: { start: 0, end: 1 }, activeNoteId: "n" },
    { selection: { start: 2, end: 1 } },
    { isEditing: null },
  ],
  "history:updated": [{ autoDeletedNotes: [] }, { autoDeletedNotes: null }],
  "history:restored": [restored, { document: null }, { restoredNoteId: undefined }],
  "history:deleted": [restored, { historyId: undefined }],
  "peers:updated": [{ peers: [peer] }, { peers: [null] }],
  "group:updated": [{ group, updatedBy: "c" }, { group: { ...group, members: [{}] } }],
  "group:bootstrap": [{ state: {}, profiles: [{}] }, { state: null }, { profiles: [1] }],
  "group:join:result": [{ requestId: "r", accepted: false, message: "No." }, { accepted: "true" }],
  "group:manual:request": [{ pending }, { pending: undefined }, { pending: { ...pending, expiresAt: "1" } }],
  "group:manual:code": [{ pairingCode: "000000" }, { pairingCode: 0 }],
  "pairing:invite:ready": [
    { inviteCode: "000000", accepted: true, pairingUrl: "u", reason: "No." },
    { pairingUrl: null },
    { reason: {} },
  ],
  "mobile:peers": [{ profiles: [] }, { profiles: [{ version: 2 }] }],
  "device:removed": [removed, { targetDeviceId: null }, { disposition: "left" }],
  "asset:upload:ack": [{ transferId: "t", nextIndex: 1 }, { nextIndex: -1 }],
};

test.each(Object.entries(CASES))("%s", (type, [complete, ...spoiled]) => {
  expect(isRelayMessage({ type, ...complete })).toBe(true);
  // Types without spoiling fields, such as pong, skip this loop. In the label, fields that are
  // undefined don't show.
  for (const fields of spoiled)
    expect(isRelayMessage({ type, ...complete, ...fields }), JSON.stringify(fields)).toBe(false);
});

test("only listed types pass", () => {
  // "asset:other" shows that the prefix of the asset messages isn't enough, and "constructor" that
  // inherited names don't count.
  for (const value of [null, [], "pong", {}, { type: 1 }, { type: "constructor" }, { type: "asset:other" }])
    expect(isRelayMessage(value), JSON.stringify(value)).toBe(false);
});
