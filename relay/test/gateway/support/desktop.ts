import { randomBytes } from "node:crypto";
import type { SecurePeerRecord } from "@vantorel/protocol/v2";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { createServerDeviceId } from "../../../src/gateway/serverDeviceId.js";
import type { RelayServerOptions } from "../../../src/options.js";
import type { SecureTransportOptions } from "../../../src/services/secureGateway.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../../support/relay.js";

const token = () => randomBytes(32).toString("base64url");

export interface TestDesktop {
  readonly relay: TestRelay;
  readonly device: TestDevice;
  readonly transport: SecureTransportOptions;
  /** The main window, in the room "123456". */
  readonly window: TestClient;
  /** As the file of the paired devices has them. */
  readonly stored: { peers: readonly SecurePeerRecord[] };
  /** "flow: code" of every handshake that failed. */
  readonly failures: string[];
  close(): Promise<void>;
}

/** A desktop with its main window, reachable in the LAN and at the cloud relay. */
export async function startDesktop(
  cloudRelayUrl: string,
  transport: Partial<SecureTransportOptions> = {},
  options: RelayServerOptions = {},
): Promise<TestDesktop> {
  const device = await startTestDevice();
  const credential = token();
  const serverDeviceId = createServerDeviceId(credential);
  const stored = { peers: [] as readonly SecurePeerRecord[] };
  const failures: string[] = [];
  const lanUrls: string[] = [];
  const secureTransport: SecureTransportOptions = {
    native: device.native,
    serverDeviceId,
    serverFingerprintBase64: device.fingerprintBase64,
    cloudRelayUrl,
    lanUrls,
    localBootstrap: {
      sessionId: token(),
      initiatorDeviceId: "device-window",
      responderDeviceId: serverDeviceId,
      expectedPeerFingerprintBase64: device.fingerprintBase64,
      groupEpoch: 0,
    },
    loadPeers: async () => stored.peers,
    savePeers: async (peers) => {
      stored.peers = peers;
    },
    onDiagnostic: ({ flow, code }) => failures.push(`${flow}: ${code}`),
    ...transport,
  };
  const relay = await startRelay({ secureTransport, ...options });
  lanUrls.push(`ws://127.0.0.1:${relay.port}/sync/v2`);
  const window = await relay.connect();
  window.send(hello("window"));
  await window.next("snapshot");
  return {
    relay,
    device,
    transport: secureTransport,
    window,
    stored,
    failures,
    async close() {
      await relay.close();
      device.close();
    },
  };
}

/** The link that the window gets for its six digits. */
export async function invite({ window }: TestDesktop, inviteCode: string): Promise<string> {
  window.send({ type: "pairing:invite", code: "123456", clientId: "window", inviteCode });
  for (;;) {
    const answer = await window.next("pairing:invite:ready");
    // Another answer tells that a phone has come in by earlier digits.
    if (answer.inviteCode !== inviteCode) continue;
    if (!answer.pairingUrl) throw new Error("The invitation was refused.");
    return answer.pairingUrl;
  }
}
