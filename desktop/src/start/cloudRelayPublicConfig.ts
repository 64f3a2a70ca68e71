import { readFileSync } from "node:fs";
import { isRecord } from "@vantorel/protocol";

/** Written by the build, beside the main process. */
export const CLOUD_RELAY_CONFIG_FILE_NAME = "cloud-relay-public-config.generated.json";

/** The normalised address of a cloud relay, or null: only an encrypted one without any extras will do. */
export function parseCloudRelayUrl(value: unknown): string | null {
  if (typeof value !== "string" || value.trim() !== value || !URL.canParse(value)) return null;
  const { protocol, hostname, username, password, pathname, href } = new URL(value);
  // A "?" or "#" with nothing behind it leaves no trace in the parsed address.
  const isBare = !username && !password && !/[?#]/.test(value);
  return protocol === "wss:" && hostname && isBare && pathname === "/v2/connect" ? href : null;
}

/** What the build has fixed; an empty record when the file is missing or anything in it is wrong. Never fails. */
export function loadCloudRelayPublicConfig(path: string): { readonly cloudRelayUrl?: string } {
  try {
    const config: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (!isRecord(config) || Object.keys(config).join() !== "cloudRelayUrl") return {};
    const cloudRelayUrl = parseCloudRelayUrl(config.cloudRelayUrl);
    return cloudRelayUrl ? { cloudRelayUrl } : {};
  } catch {
    return {};
  }
}
