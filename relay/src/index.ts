export { createServerDeviceId } from "./gateway/serverDeviceId.js";
export { createGroupService } from "./groupBridge/groupService.js";
export type { GroupBridgeParts } from "./groupBridge/options.js";
export * from "./http/addresses.js";
export { getRelayDiscoveryTxt, PRIMARY_LAN_DISCOVERY_SERVICE_TYPE } from "./http/lanAdvertisement.js";
export { isAllowedNativeLanV2Origin, isAllowedRelayOrigin } from "./http/origins.js";
export type { RelayServerOptions } from "./options.js";
export { createRelayServer, type RelayServerHandle } from "./server.js";
export * from "./transportPolicy.js";
