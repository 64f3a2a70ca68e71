import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SecurePeerRecord } from "@vantorel/protocol/v2";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { createServerDeviceId } from "../../../src/gateway/serverDeviceId.js";
import type { SecureTransportOptions } from "../../../src/model/secureGateway.js";
import { createRelayServer } from "../../../src/server.js";
import { hello, TestClient } from "../../support/relay.js";

export interface DesktopPlace {
  /** Holds all that a desktop keeps, its secrets in plain files. */
  readonly folder: string;
  readonly cloudRelayUrl: string;
  /** Any free one unless given. */
  readonly port?: number;
}

const token = () => randomBytes(32).toString("base64url");

/** What the file holds, or what it holds from now on. */
function keep<Value>(folder: string, name: string, create: () => Value): Value {
  const file = join(folder, name);
  if (!existsSync(file)) writeFileSync(file, JSON.stringify(create()));
  return JSON.parse(readFileSync(file, "utf8"));
}

const readIdentity = (folder: string) =>
  keep(folder, "identity.json", () => ({ key: token(), credential: token() }));

export const storedPeers = (folder: string): SecurePeerRecord[] => keep(folder, "peers.json", () => []);

/** The relay of a desktop with its secure door, in the LAN at the loopback address. */
export async function startDesktopRelay(
  { folder, cloudRelayUrl, port = 0 }: DesktopPlace,
  transport: Partial<SecureTransportOptions> = {},
) {
  const { key, credential } = readIdentity(folder);
  const device = await startTestDevice(Buffer.from(key, "base64url"));
  const serverDeviceId = createServerDeviceId(credential);
  const lanUrls: string[] = [];
  const secureTransport: SecureTransportOptions = {
    native: device.native,
    serverDeviceId,
    serverFingerprintBase64: device.fingerprintBase64,
    cloudRelayUrl,
    lanUrls,
    localBootstrap: {
      sessionId: token(),
      initiatorDeviceId: credential,
      responderDeviceId: serverDeviceId,
      expectedPeerFingerprintBase64: device.fingerprintBase64,
      groupEpoch: 0,
    },
    loadPeers: async () => storedPeers(folder),
    savePeers: async (peers) => writeFileSync(join(folder, "peers.json"), JSON.stringify(peers)),
    ...transport,
  };
  const relay = await createRelayServer(port, {
    listenHost: "127.0.0.1",
    stateFile: join(folder, "relay-state.json"),
    secureTransport,
  });
  lanUrls.push(`ws://127.0.0.1:${relay.port}/sync/v2`);
  return {
    port: relay.port,
    secureTransport,
    async close() {
      await relay.close();
      device.close();
    },
  };
}

/** The desktop's main window, in the room "123456". */
export class DesktopWindow {
  private constructor(readonly client: TestClient) {}

  static async open({ port, folder }: { port: number; folder: string }): Promise<DesktopWindow> {
    const client = await TestClient.connect(port);
    client.send(hello("main-window", { deviceCredential: readIdentity(folder).credential }));
    await client.next("snapshot");
    return new DesktopWindow(client);
  }

  send(message: object): void {
    this.client.send({ code: "123456", clientId: "main-window", ...message });
  }

  /** The link that goes with the six digits. */
  async invite(inviteCode: string): Promise<string> {
    this.send({ type: "pairing:invite", inviteCode });
    for (;;) {
      const answer = await this.client.next("pairing:invite:ready");
      // Another answer tells that a phone has come in by earlier digits.
      if (answer.inviteCode !== inviteCode) continue;
      if (!answer.pairingUrl) throw new Error("The invitation was refused.");
      return answer.pairingUrl;
    }
  }

  /** Answers the next question about a phone; resolves to the name that it gives itself. */
  async decide(approve: boolean): Promise<string> {
    for (;;) {
      const { pending } = await this.client.next("group:manual:request");
      if (!pending) continue;
      const { attemptId, deviceName } = pending;
      this.send({ type: "group:manual:decision", attemptId, approve });
      return deviceName;
    }
  }
}
