import { existsSync } from "node:fs";
import { join } from "node:path";
import tls from "node:tls";
import { createCloudRelay } from "@vantorel/cloud-relay";
import { ownCertificate } from "@vantorel/cloud-relay/certificate";
import {
  CLOUD_RELAY_CONFIG_FILE_NAME,
  loadCloudRelayPublicConfig,
  parseCloudRelayUrl,
} from "./cloudRelayPublicConfig.js";

/** Where devices meet that can't see each other; no device pairs without one, even in the local network. */
export interface CloudRelayAccess {
  readonly url: string;
  /** Ends the relay if it is this application's own. */
  close(): Promise<void>;
}

/** Between the ports of an application's two relays, so that applications side by side need one number each. */
const PORT_DISTANCE = 10_000;
const HIGHEST_PORT = 65_535;

/**
 * The cloud relay that this process was given, else the one that the build names; without either, a relay for the devices
 * that reach this computer anyway.
 */
export async function findCloudRelay(
  programFolder: string,
  userData: string,
  relayPort: number,
  given = process.env.VANTOREL_CLOUD_RELAY,
): Promise<CloudRelayAccess> {
  const config = join(programFolder, CLOUD_RELAY_CONFIG_FILE_NAME);
  if (!given && !existsSync(config)) return startOwnCloudRelay(join(userData, "cloud-relay"), relayPort);
  const url = given ? parseCloudRelayUrl(given) : loadCloudRelayPublicConfig(config).cloudRelayUrl;
  if (!url) throw new Error("cloud_relay_config_unavailable");
  return { url, close: async () => {} };
}

const MIB = 2 ** 20;
/**
 * Enough for all devices of one user. Every account of this computer reaches the relay: this one keeps its half of the disk
 * and the memory, whatever the others send.
 */
const OWN_RELAY_LIMITS = {
  storedBytes: 64 * MIB,
  uploadBytes: 16 * MIB,
  uploadBytesPerAddress: 8 * MIB,
  bufferedBytes: MIB / 2,
  socketsPerAddress: 128,
};

/** Its address is the same at every start: paired phones remember it. */
async function startOwnCloudRelay(folder: string, relayPort: number): Promise<CloudRelayAccess> {
  const port = relayPort + (relayPort + PORT_DISTANCE > HIGHEST_PORT ? -PORT_DISTANCE : PORT_DISTANCE);
  const certificate = await ownCertificate(folder);
  const relay = await createCloudRelay({
    port,
    tls: certificate,
    dataFolder: folder,
    limits: OWN_RELAY_LIMITS,
    isPersonal: true,
  });
  trustCertificate(certificate.cert, port);
  console.error(`This computer is its own cloud relay: ${relay.url}, certificate ${certificate.certFile}`);
  return relay;
}

/**
 * Makes this process accept the certificate on one port of this computer, and nowhere else. NODE_EXTRA_CA_CERTS counts
 * only when it was set before the process started, and the clients here (`fetch` and `ws`) have no option in common.
 */
export function trustCertificate(certificate: string, port: number): void {
  const { createSecureContext } = tls;
  tls.createSecureContext = (options) => {
    const dialled = (options ?? {}) as tls.SecureContextOptions & { host?: string; port?: number | string };
    const isOwn = dialled.host === "127.0.0.1" && Number(dialled.port) === port && !dialled.ca;
    return createSecureContext(isOwn ? { ...options, ca: certificate } : options);
  };
}
