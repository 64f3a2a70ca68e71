import { timeStage } from "../../syncTiming.js";
import { decodeNativeBase64, encodeNativeBase64 } from "../base64.js";
import type { BinaryArguments, VantorelNativeCrypto } from "./nativeCryptoTypes.js";
import { asBoolean, asBytes, asHandleMessage, asInteger, asStatus, asString } from "./nativeReplies.js";

/**
 * The operations of the native crypto service over two functions of the hosting process. Replies are
 * normalised; failures of both functions pass through unchanged.
 */
export function createVantorelNativeCrypto(
  readStatus: () => Promise<unknown>,
  invoke: (operation: string, args?: readonly unknown[]) => Promise<unknown>,
  binaryArguments: BinaryArguments,
): VantorelNativeCrypto {
  const message = (base64: string) =>
    binaryArguments === "uint8array" ? decodeNativeBase64(base64) : base64;

  async function passThroughChannel(
    operation: string,
    handle: string,
    bytes: Uint8Array,
  ): Promise<Uint8Array> {
    const argument = timeStage("native.bridgeEncode", () =>
      binaryArguments === "base64" ? encodeNativeBase64(bytes) : bytes,
    );
    const reply = await timeStage("native.bridgeInvoke", () => invoke(operation, [handle, argument]));
    return timeStage("native.bridgeDecode", () => asBytes(reply));
  }

  return {
    status: async () => asStatus(await readStatus()),
    generatePairingCode: async () => asString(await invoke("generatePairingCode")),
    generateQrSecret: async () => asString(await invoke("generateQrSecret")),
    qrSecretCommitment: async (secret) => asString(await invoke("qrSecretCommitment", [secret])),

    createInvitation: async (secret, invitationId, serverDeviceId) =>
      asString(await invoke("createInvitation", [secret, invitationId, serverDeviceId])),
    invitationBeginLogin: async (handle, request, transcript) =>
      asHandleMessage(await invoke("invitationBeginLogin", [handle, message(request), transcript])),
    invitationMarkConsumed: async (handle) => {
      await invoke("invitationMarkConsumed", [handle]);
    },
    invitationRemainingAttempts: async (handle) =>
      asInteger(await invoke("invitationRemainingAttempts", [handle])),

    clientStart: async (secret, transcript) =>
      asHandleMessage(await invoke("clientStart", [secret, transcript])),
    clientFinish: async (handle, response) =>
      asHandleMessage(await invoke("clientFinish", [handle, message(response)])),
    serverFinish: async (handle, finalization) =>
      asString(await invoke("serverFinish", [handle, message(finalization)])),

    clientNoiseStart: async (handle) => asHandleMessage(await invoke("clientNoiseStart", [handle])),
    serverNoiseStart: async (handle, message1) =>
      asHandleMessage(await invoke("serverNoiseStart", [handle, message(message1)])),
    clientNoiseFinish: async (handle, message2) =>
      asHandleMessage(await invoke("clientNoiseFinish", [handle, message(message2)])),
    serverNoiseFinish: async (handle, message3) =>
      asString(await invoke("serverNoiseFinish", [handle, message(message3)])),

    reconnectInitiatorStart: async (transcript) =>
      asHandleMessage(await invoke("reconnectInitiatorStart", [transcript])),
    reconnectResponderStart: async (transcript, message1) =>
      asHandleMessage(await invoke("reconnectResponderStart", [transcript, message(message1)])),
    reconnectInitiatorFinish: async (handle, message2, fingerprint) =>
      asHandleMessage(
        await invoke("reconnectInitiatorFinish", [handle, message(message2), message(fingerprint)]),
      ),
    reconnectResponderFinish: async (handle, message3, fingerprint) =>
      asString(await invoke("reconnectResponderFinish", [handle, message(message3), message(fingerprint)])),

    channelSeal: (handle, plaintext) => passThroughChannel("channelSeal", handle, plaintext),
    channelOpen: (handle, record) => passThroughChannel("channelOpen", handle, record),
    channelPeerFingerprint: async (handle) => asBytes(await invoke("channelPeerFingerprint", [handle])),
    dropHandle: async (handle) => asBoolean(await invoke("dropHandle", [handle])),
  };
}
