/*
 * Checks how signed update manifests are verified: what a valid one yields, and with which error
 * each deviation is refused. Most cases take the valid payload or policy, change one thing and
 * sign afterwards, so that they get past the signature and reach the check they are about. The
 * order of versions and the canonical JSON, on which the verification builds, are tested at the
 * end.
 */
import { describe, expect, test } from "vitest";
import {
  assertUpdaterResultMatchesManifest,
  canonicalJson,
  compareSemver,
  type UpdatePolicy,
  validatePolicy,
  verifySignedUpdateManifest,
} from "../../src/updates/updateManifest.js";
import { artifact, at, DAY, MINUTE, now, payload, policy, signed, trustedKey } from "./signedManifest.js";

/**
 * Stands for version 1.0.0 on an arm64 Mac at the fixed time, unless `context` overrides a part of
 * that.
 */
const verify = (raw: string | Uint8Array, context = {}) =>
  verifySignedUpdateManifest(raw, policy, {
    currentVersion: "1.0.0",
    platform: "darwin",
    arch: "arm64",
    now,
    ...context,
  });

test("a signed manifest allows exactly the release that it names", () => {
  // Three edges in one manifest: text that JSON writers may escape differently, a publishing time
  // at the five minutes of clock difference that are still accepted, and a recovery key in its
  // last valid millisecond.
  const decision = verify(signed(payload({ note: "ü/\u2028", publishedAt: at(5 * MINUTE) }), "recovery"));
  expect(decision).toMatchObject({ comparison: 1, updateAvailable: true, allowDowngrade: false });
  // The checksum was signed in lower case and is handed out in upper case.
  expect(decision.artifact).toEqual(artifact("2.0.0", { sha256: "AB".repeat(32) }));
  // Build metadata has no part in the order, so 2.0.0+5 counts as 2.0.0 and there is nothing to
  // install.
  expect(verify(signed(payload()), { currentVersion: "2.0.0+5" }).updateAvailable).toBe(false);

  const { sha512 } = decision.artifact;
  const found = { version: "2.0.0", files: [{ url: "a/Vantorel.zip", sha512 }] };
  expect(assertUpdaterResultMatchesManifest(found, decision)).toBe(true);
  for (const other of [null, { ...found, version: "2.0.1" }])
    expect(() => assertUpdaterResultMatchesManifest(other, decision)).toThrow("feed version does not match");
  // No list at all, the right checksum under another name, and the right name without its
  // checksum: name and checksum must both fit.
  for (const files of [undefined, [{ url: "a/Other.zip", sha512 }], [{ url: "Vantorel.zip", sha512: "" }]])
    expect(() => assertUpdaterResultMatchesManifest({ ...found, files }, decision)).toThrow(
      "feed artifact does not",
    );
});

test("a manifest that was changed after signing is refused, whichever field it was", () => {
  const envelope = JSON.parse(signed(payload()));
  // The fields are read from the payload itself, so one that is added to the helper later is
  // covered too.
  for (const field of Object.keys(payload())) {
    const tampered = { ...envelope, payload: { ...envelope.payload, [field]: "changed" } };
    expect(() => verify(JSON.stringify(tampered)), field).toThrow("authentication failed");
  }
  // The payload is intact here, but the signature is checked against the key that the envelope
  // names.
  expect(() => verify(JSON.stringify({ ...envelope, keyId: "recovery" }))).toThrow("authentication failed");
});

const rollback = { fromVersions: ["3.0.0"], reason: "Loses notes on start", expiresAt: at(DAY) };

// Limits are tested right at their edge. 131,072 blanks pass the size check and fail as JSON, and
// one more fails for its size; times miss by one millisecond. A 64-byte signature ends in two
// equals signs in base64, so taking one away spoils the encoding. A null rollback is refused as
// well, because 2.0.0 is no downgrade from 1.0.0. Linux is refused as a platform, whereas Windows
// is known and merely finds no artifact.
test.each<[string, string, object?]>([
  ["size is invalid", ""],
  ["size is invalid", " ".repeat(131_073)],
  ["not valid JSON", " ".repeat(131_072)],
  ["envelope is invalid", "[]"],
  ["identity is invalid", '{"schemaVersion":1,"payload":{}}'],
  ["key is not trusted", signed(payload(), "old")],
  ["outside its validity window", signed(payload(), "recovery"), { now: now + 1 }],
  ["signature is invalid", signed(payload()).replace('=="}', '="}')],
  ["targets another product", signed(payload({ appId: "other" }))],
  ["channel is invalid", signed(payload({ channel: "beta" }))],
  ["semantic version", signed(payload({ version: "2.0" }))],
  ["commit is invalid", signed(payload({ commit: "abc" }))],
  ["Update publishedAt must be a canonical", signed(payload({ publishedAt: "2030-06-01T12:00:00Z" }))],
  ["Update expiresAt must be an ISO", signed(payload({ expiresAt: 5 }))],
  ["expired", signed(payload({ expiresAt: at(-1) }))],
  ["excessive lifetime", signed(payload({ publishedAt: at(0), expiresAt: at(30 * DAY + 1) }))],
  ["from the future", signed(payload({ publishedAt: at(5 * MINUTE + 1) }))],
  ["only valid for a downgrade", signed(payload({ rollback: null }))],
  ["not supported on this platform", signed(payload()), { platform: "linux" }],
  ["one exact platform artifact", signed(payload({ artifacts: [artifact(), artifact()] }))],
  ["one exact platform artifact", signed(payload({ artifacts: [null] })), { platform: "win32" }],
])("a manifest is refused: %s", (message, raw, context) => {
  expect(() => verify(raw, context)).toThrow(message);
});

describe("an older version", () => {
  // Makes the signed 2.0.0 the older version, which gives the comparison of -1.
  const running = { currentVersion: "3.0.0" };
  test("is installed with a signed emergency rollback only", () => {
    expect(verify(signed(payload({ rollback })), running)).toMatchObject({
      comparison: -1,
      allowDowngrade: true,
    });
  });
  // The reason is padded with blanks from 11 characters to 13. The last row's rollback ends one
  // millisecond after the manifest that carries it.
  test.each([
    [undefined, "explicit signed emergency rollback"],
    [{ ...rollback, fromVersions: ["3.0.1"] }, "explicit signed emergency rollback"],
    [{ ...rollback, reason: " too short!! " }, "explicit signed emergency rollback"],
    [{ ...rollback, expiresAt: at(-1) }, "expired or outlives"],
    [{ ...rollback, expiresAt: at(DAY + 1) }, "expired or outlives"],
  ])("is refused without a valid one", (wrong, message) => {
    // For undefined the whole argument is undefined, so the payload takes its default and has no
    // rollback field at all.
    expect(() => verify(signed(payload(wrong && { rollback: wrong })), running)).toThrow(message);
  });
});

// Port 444 on the same host is already another origin. The artifact's feedUrl ends in a slash, so
// as a url it names a directory and no file.
test.each([
  [{ file: "../x" }, "filename is invalid"],
  [{ bytes: 4 * 1024 ** 3 + 1 }, "size is invalid"],
  [{ sha256: "ab" }, "SHA-256 is invalid"],
  [{ sha512: artifact().sha512.slice(0, -2) }, "SHA-512 is invalid"],
  [{ url: "http://updates.example/releases/a" }, "credential-free HTTPS"],
  [{ url: "https://updates.example:444/releases/a" }, "outside the pinned update origin"],
  [{ url: `${artifact().url}?a` }, "cannot contain a query"],
  [{ url: "https://updates.example/other/a" }, "/releases/ namespace"],
  [{ url: artifact().feedUrl }, "immutable file"],
  [{ feedUrl: artifact().url }, "versioned directory"],
  [{ feedUrl: artifact("2.0.1").feedUrl }, "signed immutable release identity"],
  [{ url: `${artifact().feedUrl}Other.zip` }, "signed feed directory and filename"],
])("an artifact with %o is refused", (changes, message) => {
  expect(() => verify(signed(payload({ artifacts: [artifact("2.0.0", changes)] })))).toThrow(message);
});

// The loose value type lets a row hold what UpdatePolicy forbids, such as schema version 2. In the
// row with the revoked key there are two entries, but just one that can be used.
test.each<[Partial<Record<keyof UpdatePolicy, unknown>>, string]>([
  [{ schemaVersion: 2 }, "schema is invalid"],
  [{ appId: "other" }, "app ID is invalid"],
  [{ channel: "nightly" }, "channel is invalid"],
  [{ manifestUrl: "https://updates.example/channels/beta.json" }, "pinned channel endpoint"],
  [{ trustedKeys: [trustedKey("primary", "active")] }, "primary and an offline recovery key"],
  [
    { trustedKeys: [trustedKey("primary", "active"), trustedKey("old", "revoked")] },
    "two currently usable keys",
  ],
  [{ trustedKeys: [trustedKey("primary", "active"), trustedKey("primary", "active")] }, "duplicate key ID"],
])("a policy is refused: %o", (changes, message) => {
  // The unchanged policy passes, so the error below comes from the row's change alone.
  expect(validatePolicy(policy, now)).toBe(policy);
  expect(() => validatePolicy({ ...policy, ...changes }, now)).toThrow(message);
});

test("versions are ordered by precedence", () => {
  // Numeric parts compare as numbers, so beta.2 stands before beta.11, and below words, so alpha.1
  // stands before alpha.beta. The two long numbers are 2^53 and its successor, which turn into the
  // same value when read as a JavaScript number.
  const ascending = [
    "1.0.0-alpha",
    "1.0.0-alpha.1",
    "1.0.0-alpha.beta",
    "1.0.0-beta",
    "1.0.0-beta.2",
    "1.0.0-beta.11",
    "1.0.0-rc.1",
    "1.0.0",
    "1.0.1-9007199254740992",
    "1.0.1-9007199254740993",
    "1.10.0",
    "2.0.0",
  ];
  // Compares each version with each, itself included. `at` is an index here and hides the imported
  // function; for the places 3 and 7 the result must be sign(3 - 7) = -1.
  for (const [at, left] of ascending.entries())
    for (const [other, right] of ascending.entries())
      expect(compareSemver(left, right), `${left} ${right}`).toBe(Math.sign(at - other));
  expect(compareSemver("1.0.0+a", "1.0.0+b")).toBe(0);
  for (const wrong of ["1.0", "01.0.0", "1.0.0-01", "1.0.0-", "v1.0.0", "1.0.0\n"])
    expect(() => compareSemver(wrong, "1.0.0"), wrong).toThrow("not a supported semantic version");
});

test("a number that no JSON text can hold is never signed", () => {
  // JSON.parse reads 1e999 as Infinity, which JSON.stringify would write as null, so the signed
  // text would not hold the value.
  expect(() => canonicalJson({ size: JSON.parse("1e999") })).toThrow("non-finite numbers");
});
