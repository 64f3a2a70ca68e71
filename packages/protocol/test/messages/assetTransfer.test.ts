/*
 * Checks which messages about attachments isAssetRelayMessage accepts from the relay. Per type, a
 * table holds one valid set of fields and several changes, each of which must spoil it. As the
 * table is keyed by the message union itself, a type added there without an entry here fails the
 * type check.
 */
import { expect, test } from "vitest";
import { type AssetRelayMessage, isAssetRelayMessage } from "../../src/index.js";

type Fields = Record<string, unknown>;

const ids = { requestId: "r", transferId: "t" };
/**
 * 32,769 bytes need two chunks of 32,768, so a chunkCount of 1 is refused. The hash is 64 hex
 * digits in lower case; capitals are refused in "asset:upload:complete".
 */
const meta = {
  ...ids,
  assetId: "a",
  kind: "image",
  name: "a.png",
  mimeType: "image/png",
  byteLength: 32_769,
  chunkBytes: 32_768,
  chunkCount: 2,
  sha256: "0f".repeat(32),
};
const news = { assetId: "a", size: 0, mimeType: "image/png", kind: "image" };

/** What each type needs, then what breaks it. */
const CASES: Record<AssetRelayMessage["type"], [Fields, Fields[]]> = {
  "asset:head:result": [{ requestId: "r", assetId: "a", exists: false }, [{ exists: undefined }]],
  "asset:upload:ready": [{ transferId: "t", nextIndex: 0 }, [{ nextIndex: -1 }, { transferId: "" }]],
  "asset:upload:ack": [{ transferId: "t", nextIndex: 1 }, [{ nextIndex: 0.5 }]],
  "asset:upload:complete": [
    { transferId: "t", assetId: "a", sha256: meta.sha256, created: true },
    [{ sha256: "0F".repeat(32) }, { created: 1 }],
  ],
  "asset:download:meta": [
    meta,
    [{ chunkCount: 1 }, { chunkBytes: 16_384 }, { name: "a\n" }, { sha256: "" }, { requestId: undefined }],
  ],
  "asset:download:chunk": [{ ...ids, index: 0, dataBase64: "QQ==" }, [{ dataBase64: "QQ" }, { index: "0" }]],
  "asset:download:complete": [ids, [{ transferId: undefined }]],
  "asset:transfer:error": [
    { code: "not_found", message: "Attachment not found." },
    [{ code: "other" }, { message: undefined }, { requestId: 1 }],
  ],
  "asset:available": [news, [{ size: -1 }, { mimeType: "png" }, { kind: "other" }]],
};

test.each(Object.entries(CASES))("%s", (type, [valid, breaks]) => {
  expect(isAssetRelayMessage({ type, ...valid })).toBe(true);
  // The change is spread last and wins, and undefined stands for a field left out. JSON leaves
  // such fields out, so a failure of { exists: undefined } is labelled "{}".
  for (const broken of breaks)
    expect(isAssetRelayMessage({ type, ...valid, ...broken }), JSON.stringify(broken)).toBe(false);
});

test("only what the relay says of attachments passes", () => {
  // "toString" is inherited by ordinary objects and must not count as a listed type.
  // "asset:upload:finish" is a client's message, which the relay doesn't send.
  for (const value of [
    null,
    "asset:available",
    { type: "toString" },
    { type: "asset:upload:finish", ...ids },
  ])
    expect(isAssetRelayMessage(value)).toBe(false);
});
