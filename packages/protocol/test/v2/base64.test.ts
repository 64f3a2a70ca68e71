/*
 * Runs one suite over the base64 functions twice, with the global Buffer and without it. Each pass
 * loads the module afresh under its stub, then compares its texts with those of the real Buffer.
 */
import { describe, expect, it, vi } from "vitest";

const { Buffer } = globalThis;

/**
 * The odd factor makes the bytes pass through all 256 values before they repeat: 13, 180, 91 and
 * so on.
 */
const bytesOf = (length: number) => Uint8Array.from({ length }, (_, index) => (index * 167 + 13) & 0xff);

/** A window has no codec built in. */
describe.each([
  ["in the main process", Buffer],
  ["in a window", undefined],
])("%s", async (_, builtIn) => {
  vi.stubGlobal("Buffer", builtIn);
  // Without this the second pass would get the module that was already loaded with Buffer present.
  vi.resetModules();
  const { decodeBase64Url, decodeNativeBase64, encodeBase64Url, encodeNativeBase64 } = await import(
    "../../src/v2/base64.js"
  );
  vi.unstubAllGlobals();

  it("gives the standard's text for every length, also across its own blocks, and takes it back", () => {
    // 12,288 divides by three and needs no padding; 12,287 ends in one equals sign and 12,289 in
    // two.
    for (const length of [0, 1, 2, 3, 4, 5, 255, 12_287, 12_288, 12_289, 40_000]) {
      const bytes = bytesOf(length);
      const text = encodeNativeBase64(bytes);
      const urlText = encodeBase64Url(bytes);
      expect(text).toBe(Buffer.from(bytes).toString("base64"));
      expect(urlText).toBe(Buffer.from(bytes).toString("base64url"));
      // The empty text is left out because this decoder refuses it, as the list below shows.
      if (length > 0) expect(decodeNativeBase64(text)).toEqual(bytes);
      expect(decodeBase64Url(urlText)).toEqual(bytes);
    }
  });

  describe("padded base64", () => {
    it.each(["", "A", "AAA", "AA=A", "A===", "====", "AA==AAAA", "AA-_", "AAA\n", "AAAé", "AAA\u0141"])(
      "%j is no message",
      (text) => {
        expect(() => decodeNativeBase64(text)).toThrow(
          new TypeError("Invalid native cryptographic message."),
        );
      },
    );

    it("has one text for each message: spare bits must be zero", () => {
      // In "AB==" the B stands for 1, which sets one of the four bits that belong to no byte.
      expect(decodeNativeBase64("AA==")).toEqual(Uint8Array.of(0));
      for (const text of ["AB==", "AAB="])
        expect(() => decodeNativeBase64(text)).toThrow(
          new TypeError("Non-canonical native cryptographic message."),
        );
    });
  });

  it("reads unpadded base64url without judging spare bits, and null for other texts", () => {
    expect(decodeBase64Url("AB")).toEqual(Uint8Array.of(0));
    for (const text of ["A", "AA==", "A+", "A/", "A A", "AAé"]) expect(decodeBase64Url(text)).toBeNull();
  });
});
