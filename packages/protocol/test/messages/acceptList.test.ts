/*
 * Checks which messages from a client isClientMessage lets through. A table holds, per type, field
 * sets that pass and field sets that are refused, many of them one step to either side of a limit.
 * The first test puts each set into a valid envelope, and also spoils the envelope of the accepted
 * ones. The second covers what the table can't: the ping, values that are no messages, and types
 * that aren't listed.
 */
import { expect, test } from "vitest";
import { isClientMessage } from "../../src/index.js";
import { historyEntry, liveDocument } from "../document/samples.js";

/**
 * Gives distinct ids, id0, id1 and so on, so a refusal of ids(4097) comes from the count and not
 * from a duplicate; duplicates have cases of their own.
 */
const ids = (count: number) => Array.from({ length: count }, (_, index) => `id${index}`);
/**
 * As long as a credential must at least be: 32 characters pass and 31 are refused. With a plus
 * sign in front it is refused too, although it is then long enough.
 */
const credential = "a".repeat(32);
/**
 * The table is built when the module loads, so the accepted invitation holds for one minute from
 * then. The refused one expired a millisecond before it was made.
 */
const invitation = (fields: object = {}) => ({
  version: 2,
  roomCode: "123456",
  invitationId: "invitation-000001",
  serverDeviceId: "desktop-000000001",
  expiresAt: Date.now() + 60_000,
  qrSecret: "s".repeat(43),
  rendezvous: "r".repeat(43),
  serverFingerprint: `${"f".repeat(22)}==`,
  lanUrls: [],
  ...fields,
});
/**
 * Blanks around a name are accepted, but a name of nothing else is refused.
 */
const hello = { deviceKind: "mobile", deviceName: " Phone " };
/**
 * The three numbers have to agree: 32,769 bytes are one full chunk of 32,768 and one more byte,
 * hence 2 chunks. A count of 3 is refused, and so is a chunk size of 16,384. An empty file has 0
 * chunks.
 */
const upload = {
  transferId: "t",
  assetId: "a",
  kind: "file",
  name: "a.txt",
  mimeType: "text/plain",
  byteLength: 32_769,
  chunkBytes: 32_768,
  chunkCount: 2,
};
/**
 * The extra fields of a download start hang together: windowChunks and startIndex are refused
 * without acknowledgedChunks. A window of 8 passes, while 0 and 9 don't.
 */
const download = { requestId: "r", assetId: "a" };
/**
 * Four base64 characters hold three bytes. A full chunk of 32,768 bytes takes 43,692 characters
 * and so fits into the accepted 44,000; the next possible length, 44,004, is refused. Missing
 * padding, the URL alphabet and a line break are refused as well.
 */
const chunk = { transferId: "t", index: 0, dataBase64: "AAA=" };

/** Per type: messages that pass, then messages that don't. */
const CASES: Record<string, [accepted: object[], refused: object[]]> = {
  hello: [
    [
      hello,
      {
        ...hello,
        deviceId: "d",
        deviceCredential: credential,
        clientRole: "auxiliary",
        auxiliaryToken: credential,
        reauthorize: true,
        revokedDeviceIds: ids(4096),
      },
    ],
    [
      { deviceName: "Phone" },
      { ...hello, deviceName: "  " },
      { ...hello, deviceCredential: "a".repeat(31) },
      { ...hello, deviceCredential: `+${credential}` },
      { ...hello, auxiliaryToken: "a".repeat(129) },
      { ...hello, reauthorize: false },
      { ...hello, clientRole: "third" },
      { ...hello, revokedDeviceIds: ["a", "a"] },
      { ...hello, revokedDeviceIds: ids(4097) },
    ],
  ],
  "document:update": [
    [
      { document: liveDocument(), baseDocument: liveDocument(), deletedPinIds: ids(2000), transient: true },
      { document: liveDocument(), unknownBase: true, autoClearIntervalMs: 15_000 },
    ],
    [
      {},
      { document: liveDocument({ version: -1 }) },
      { document: liveDocument(), baseDocument: null },
      { document: liveDocument(), baseDocument: liveDocument(), unknownBase: true },
      { document: liveDocument(), unknownBase: false },
      { document: liveDocument(), transient: false },
      { document: liveDocument(), autoClearIntervalMs: 45_000 },
      { document: liveDocument(), deletedPinIds: ids(2001) },
      { document: liveDocument(), deletedPinIds: ["a", "a"] },
    ],
  ],
  "presence:update": [
    [{ isEditing: false, activeNoteId: "n", selection: { start: 0, end: 1_000_000 } }],
    [
      { isEditing: 1 },
      { isEditing: true, selection: { start: 2, end: 1 } },
      { isEditing: true, selection: { start: 0, end: 1_000_001 } },
      {
        isEditing: true,
        selection: { start: 0, end: 0, future: JSON.parse("[".repeat(9999) + "]".repeat(9999)) },
      },
    ],
  ],
  "note:auto-delete": [[{ expectedDeadline: 1.5 }], [{ expectedDeadline: "1" }]],
  "history:restore": [
    [{ historyId: "h" }, { historyId: "h", restoredNoteId: "n" }],
    [{ restoredNoteId: "n" }],
  ],
  "history:archive": [[{ entry: historyEntry("h", 1) }], [{ entry: historyEntry("", 1) }]],
  "history:delete": [[{ historyId: "h" }], [{ historyId: "a".repeat(129) }]],
  "device:name": [[{ deviceName: "a" }], [{ deviceName: "a".repeat(41) }]],
  "device:rename": [[{ targetDeviceId: "d", deviceName: "a" }], [{ deviceName: "a" }]],
  "device:removal-check": [[{ requestId: "r", targetDeviceId: "d" }], [{ requestId: "r" }]],
  "device:remove": [
    [{ targetClientId: "c" }, { targetDeviceId: "d" }],
    [{}, { targetClientId: "c", targetDeviceId: null }],
  ],
  "pairing:invite": [[{ inviteCode: "000000" }], [{ inviteCode: "00000" }]],
  "mobile:peers:request": [[{}], []],
  "group:bootstrap:request": [[{ unknown: 1 }], []],
  "group:join": [
    [{ pairingCode: "123456" }, { requestId: "r", invitation: invitation() }],
    [
      {},
      { pairingCode: "123456", invitation: invitation() },
      { pairingCode: "12345" },
      { invitation: invitation({ expiresAt: Date.now() - 1 }) },
      { invitation: null },
    ],
  ],
  "group:manual:decision": [[{ attemptId: "a", approve: false }], [{ attemptId: "a" }]],
  "group:manual:cancel": [[{}, { requestId: "r" }], [{ requestId: "" }]],
  "asset:head": [[download], [{ ...download, assetId: "../a" }]],
  "asset:download:start": [
    [download, { ...download, acknowledgedChunks: true, windowChunks: 8, startIndex: 0 }],
    [
      { ...download, acknowledgedChunks: true, windowChunks: 9 },
      { ...download, acknowledgedChunks: true, windowChunks: 0 },
      { ...download, windowChunks: 8 },
      { ...download, startIndex: 0 },
    ],
  ],
  "asset:download:ack": [
    [{ requestId: "r", transferId: "t", nextIndex: 0 }],
    [{ requestId: "r", transferId: "t", nextIndex: -1 }],
  ],
  "asset:upload:start": [
    [upload, { ...upload, byteLength: 0, chunkCount: 0, resumable: true }],
    [
      { ...upload, chunkCount: 3 },
      { ...upload, chunkBytes: 16_384 },
      { ...upload, name: "a\n" },
      { ...upload, kind: undefined },
    ],
  ],
  "asset:upload:chunk": [
    [chunk, { ...chunk, dataBase64: "" }, { ...chunk, dataBase64: "A".repeat(44_000) }],
    ["AAA", "AA-_", "AAA\n", "A===", "A".repeat(44_004)].map((dataBase64) => ({ ...chunk, dataBase64 })),
  ],
  "asset:upload:finish": [[{ transferId: "t" }], [{}]],
  "asset:transfer:cancel": [[{ transferId: "t" }], [{}]],
};

// Types with an empty list of refusals, such as "group:bootstrap:request", are tested on their
// accepted messages and the broken envelopes alone.
test.each(Object.entries(CASES))("%s", (type, [accepted, refused]) => {
  const envelope = { type, code: "000000", clientId: "c" };
  for (const fields of accepted) {
    // The label is cut because some accepted fields are huge, such as 4,096 ids or 44,000
    // characters of data.
    expect(isClientMessage({ ...envelope, ...fields }), JSON.stringify(fields).slice(0, 200)).toBe(true);
    // Spread last, so that it replaces a good part of the envelope. The third code has six digits,
    // but Arabic ones: a check that took any Unicode digit would let it through.
    for (const broken of [{ code: "12345" }, { code: "123456\n" }, { code: "١٢٣٤٥٦" }, { clientId: "" }])
      expect(isClientMessage({ ...envelope, ...fields, ...broken })).toBe(false);
  }
  // Labelled by its place in the list, counted from 0, so the selection with 9,999 nested arrays
  // needn't be turned into text.
  for (const [index, fields] of refused.entries())
    expect(isClientMessage({ ...envelope, ...fields }), `refused message ${index}`).toBe(false);
});

test("only a ping needs no envelope, and only listed types pass", () => {
  const envelope = { code: "123456", clientId: "c" };
  // A ping passes without a clientId and even with a number as its code, which would spoil the
  // messages above.
  expect(isClientMessage({ type: "ping", code: 1 })).toBe(true);
  for (const value of [null, [], "ping", {}, envelope])
    expect(isClientMessage(value), JSON.stringify(value)).toBe(false);
  // "constructor" and "__proto__" exist on every ordinary object, so a plain lookup of the type in
  // a table would find something for them. "Ping" shows that case matters.
  for (const type of [1, "Ping", "constructor", "__proto__", "sandbox:pairing:prepare"])
    expect(isClientMessage({ ...envelope, type }), String(type)).toBe(false);
});
