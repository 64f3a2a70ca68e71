import { readFileSync } from "node:fs";
import { join } from "node:path";
import { trustCertificate } from "../../src/start/cloudRelay.js";

/** The address of an application's own cloud relay, whose certificate this process accepts from now on. */
export function trustCloudRelay(folder: string, relayPort: number): string {
  const port = relayPort + 10_000;
  trustCertificate(readFileSync(join(folder, "data/cloud-relay/relay.crt"), "utf8"), port);
  return `wss://127.0.0.1:${port}/v2/connect`;
}
