/*
 * Checks what the window's bridge refuses by itself and what it passes on to the main process. The
 * bridge is built once over a fake scope that records its asynchronous requests in a shared list,
 * which is emptied before each test. An empty list therefore shows that a refused call went no
 * further than the window.
 */
import { beforeEach, expect, test } from "vitest";
import { createWindowBridge, type DesktopBridge } from "../../src/bridge/desktopBridge.js";

let sent: unknown[][];
const scope = {
  requestSync: () => "",
  // Looks up the list at the time of the call, which is why beforeEach can replace it although the
  // bridge is built once.
  async request(...request: unknown[]) {
    sent.push(request);
    return "answer";
  },
};
beforeEach(() => {
  sent = [];
});

/** Pages may pass anything, whatever the types say. */
type AsPagesSeeIt = {
  [Name in keyof DesktopBridge]: Record<keyof DesktopBridge[Name], (...args: unknown[]) => Promise<unknown>>;
};
const bridge = createWindowBridge(scope, "linux");
/**
 * The cast drops the parameter types, so that the tests can pass numbers for texts and other
 * values that TypeScript would reject.
 */
const { nuvrelClipboard, nuvrelCrypto, nuvrelDesktopIdentity, nuvrelDesktopSettings, ...others } =
  bridge as unknown as AsPagesSeeIt;
const { vantorelDownloads, vantorelSecurePeers } = others;
const png = "data:image/png;base64,";
const rect = { x: 0, y: 0, width: 10, height: 10 };

// Most sizes lie just past a round limit, such as 65,537 bytes for a chunk. The square of 8193 has
// shorter sides than the wide rectangle, but over 67 million pixels, so it tests the area rather
// than one side.
test.each<[string, () => Promise<unknown>, unknown]>([
  ["text that is too long", () => nuvrelClipboard.writeText("x".repeat(1_000_001)), false],
  ["text that is none", () => nuvrelClipboard.writeText(5), false],
  ["another kind of picture", () => nuvrelClipboard.writePng("data:image/jpeg;base64,AAAA"), false],
  ["a picture that is too long", () => nuvrelClipboard.writePng(png.padEnd(89_478_511, "A")), false],
  ["an empty rectangle", () => nuvrelClipboard.captureRect({ ...rect, width: 0 }), false],
  ["a rectangle nowhere", () => nuvrelClipboard.captureRect({ ...rect, x: Number.NaN }), false],
  ["a wide rectangle", () => nuvrelClipboard.captureRect({ ...rect, width: 16_385 }), false],
  ["a huge rectangle", () => nuvrelClipboard.captureRect({ ...rect, width: 8193, height: 8193 }), false],
  ["the start operation", () => nuvrelCrypto.invoke("initializeIdentity"), "invalid_native_crypto_request"],
  ["a fraction", () => nuvrelCrypto.invoke("dropHandle", [0.5]), "invalid_native_crypto_request"],
  ["a short room code", () => vantorelSecurePeers.localProfile("12345"), "invalid_room_code"],
  ["a number as room code", () => vantorelSecurePeers.localProfile(123456), "invalid_room_code"],
  [
    "a chunk before the first",
    () => vantorelDownloads.append("id", -1, new Uint8Array()),
    "invalid_download_chunk",
  ],
  [
    "a large chunk",
    () => vantorelDownloads.append("id", 0, new Uint8Array(65_537)),
    "invalid_download_chunk",
  ],
  [
    "a long id",
    () => vantorelDownloads.append("x".repeat(129), 0, new Uint8Array()),
    "invalid_download_chunk",
  ],
])("%s is refused in the window", async (_name, call, refusal) => {
  // Clipboard calls resolve to false while the others reject with a code; the catch turns both
  // into a value to compare. A call that threw before returning a promise would fail the test.
  expect(await call().catch((error) => error.message)).toBe(refusal);
  expect(sent).toEqual([]);
});

test("what passes is sent as it is, or in the form that the main process knows", async () => {
  // One character fewer than the text refused above, so the two cases enclose the limit.
  await nuvrelClipboard.writeText("x".repeat(1_000_000));
  expect(sent.pop()?.[0]).toBe("nuvrel:clipboard-write-text");
  await nuvrelClipboard.captureRect({ ...rect, x: 0.5 });
  expect(sent.pop()).toEqual(["nuvrel:clipboard-capture-rect", { ...rect, x: 0.5 }]);
  // Just the boolean true would count as true: the number 1 is sent as false.
  await nuvrelDesktopSettings.setAlwaysOnTop(1);
  expect(sent.pop()).toEqual(["nuvrel:set-always-on-top", false]);
  // The credential of 257 characters is replaced by a marker, the short token passes unchanged,
  // and the unknown field is left out.
  await nuvrelDesktopIdentity.getOrCreate({
    deviceCredential: "a".repeat(257),
    auxiliaryToken: "b",
    more: 1,
  });
  expect(sent.pop()).toEqual([
    "nuvrel:identity-get-or-create",
    { deviceCredential: "__invalid__", auxiliaryToken: "b" },
  ]);
});

test("the platform decides who draws the window's buttons; a computer without a name gets one", () => {
  const overlay = (platform: string) =>
    createWindowBridge(scope, platform).nuvrelWindowControls.usesNativeOverlay;
  expect(["win32", "darwin", "linux"].map(overlay)).toEqual([true, true, false]);
  expect(bridge.nuvrelDesktopSettings.deviceName).toBe("Windows PC");
});
