import { hostname } from "node:os";
import { V2_BOOTSTRAP_CAPABILITIES, VANTOREL_V2_PROTOCOL } from "@vantorel/protocol/v2";
import { Bonjour } from "bonjour-service";
import { getStableHostName } from "../model/addresses.js";
import {
  advertisedPath,
  type RelayTransportPolicy,
  validateRelayTransportPolicy,
} from "../model/transportPolicy.js";

export const PRIMARY_LAN_DISCOVERY_SERVICE_TYPE = "vantorel";

/** What the relay tells about itself in the local network. Throws for an invalid policy. */
export function getRelayDiscoveryTxt(transportPolicy: RelayTransportPolicy): Record<string, string> {
  const policy = validateRelayTransportPolicy(transportPolicy);
  const version = policy.allowLegacyV1 ? "1" : "2";
  return {
    path: advertisedPath(policy),
    protocol: VANTOREL_V2_PROTOCOL,
    versionMin: version,
    versionMax: version,
    capabilities: policy.allowLegacyV1 ? "" : V2_BOOTSTRAP_CAPABILITIES.join(","),
  };
}

export interface LanAdvertisement {
  /** Withdraws the service; resolves when the network has been told. */
  close(): Promise<void>;
}

/** Announces the relay over multicast DNS. The relay runs on without it, so failures are only logged. */
export function advertiseRelay(port: number, policy: RelayTransportPolicy): LanAdvertisement | undefined {
  try {
    const advertiser = new Bonjour({}, (error: Error) =>
      console.warn("Vantorel LAN discovery warning:", error.message),
    );
    advertiser.publish({
      name: `Vantorel on ${hostname()}`,
      host: `${getStableHostName()}.local`,
      type: PRIMARY_LAN_DISCOVERY_SERVICE_TYPE,
      port,
      protocol: "tcp",
      disableIPv6: true,
      txt: getRelayDiscoveryTxt(policy),
    });
    return {
      close: () =>
        new Promise((resolve) => advertiser.unpublishAll(() => advertiser.destroy(() => resolve()))),
    };
  } catch (error) {
    console.warn("Vantorel could not advertise LAN discovery:", error);
    return undefined;
  }
}
