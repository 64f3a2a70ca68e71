/*
 * Drives the native crypto wrapper with a fake invoke function that gives one fixed reply. The
 * tests look at both directions: how binary arguments are handed to invoke in each mode, and which
 * shapes of reply are turned into results or refused.
 */
import { createVantorelNativeCrypto } from "@vantorel/protocol/v2";
import { describe, expect, it, vi } from "vitest";

const unused = async () => null;

/**
 * The reply is the same for whichever operation is called, so a test picks the one that fits the
 * method it calls. The returned invoke is the spy itself, for checks on what was sent.
 */
const bridge = (reply: unknown, mode: "uint8array" | "base64" = "uint8array") => {
  const invoke = vi.fn(async (_operation: string, _args?: readonly unknown[]) => reply);
  return { invoke, native: createVantorelNativeCrypto(unused, invoke, mode) };
};

describe("binary arguments", () => {
  // The callers' side stays the same in both modes: "AQ==" goes out as the byte 1 in the first and
  // as text in the second, while a reply of bytes is accepted in either.
  it("travel as bytes or as the callers' text, by mode", async () => {
    const asBytes = bridge({ handle: "h", message: Uint8Array.of(1) });
    expect(await asBytes.native.reconnectInitiatorFinish("h", "AQ==", "Ag==")).toEqual({
      handle: "h",
      messageBase64: "AQ==",
    });
    expect(asBytes.invoke).toHaveBeenCalledWith("reconnectInitiatorFinish", [
      "h",
      Uint8Array.of(1),
      Uint8Array.of(2),
    ]);

    const asText = bridge(Uint8Array.of(3), "base64");
    expect(await asText.native.channelSeal("h", Uint8Array.of(1))).toEqual(Uint8Array.of(3));
    expect(asText.invoke).toHaveBeenCalledWith("channelSeal", ["h", "AQ=="]);
  });

  it("that are malformed fail before anything is sent", async () => {
    const { invoke, native } = bridge(null);
    await expect(native.clientFinish("h", "AB==")).rejects.toThrow("Non-canonical");
    // Decoding comes before the call, so a bad message can't use up the handle.
    expect(invoke).not.toHaveBeenCalled();
  });
});

describe("replies", () => {
  it.each([
    [{ available: true, publicKey: Uint8Array.of(0), fingerprintBase64: "AQ==" }, true],
    ['{"available":true,"publicKeyBase64":"AA==","fingerprintBase64":"AQ=="}', true],
    [{ available: "true", publicKey: "AA==" }, false],
    [null, false],
  ])("the status %j is available: %s", async (status, available) => {
    // The status comes from the first function; invoke plays no part in it.
    const native = createVantorelNativeCrypto(async () => status, unused, "uint8array");
    expect(await native.status()).toEqual(
      available
        ? { available, publicKeyBase64: "AA==", fingerprintBase64: "AQ==" }
        : { available, reason: "native-crypto-unavailable" },
    );
  });

  it("of a handle take the base64 message first, and may come as JSON", async () => {
    // The two fields differ on purpose: "AA==" in the result shows which one was taken.
    const reply = JSON.stringify({ handle: "h", messageBase64: "AA==", message: "AQ==" });
    expect(await bridge(reply).native.clientNoiseStart("k")).toEqual({ handle: "h", messageBase64: "AA==" });
  });

  it("of another form are refused", async () => {
    const refusal = new TypeError("Invalid native cryptographic response.");
    await expect(bridge([]).native.clientNoiseStart("k")).rejects.toThrow(refusal);
    await expect(bridge(-1).native.invitationRemainingAttempts("i")).rejects.toThrow(refusal);
    await expect(bridge(7).native.generateQrSecret()).rejects.toThrow(refusal);
    // In byte mode even well-formed base64 is refused where bytes are due.
    await expect(bridge("AA==").native.channelOpen("c", Uint8Array.of(1))).rejects.toThrow(refusal);
  });
});
