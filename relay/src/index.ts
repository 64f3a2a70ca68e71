export { createServerDeviceId } from "./gateway/serverDeviceId.js";
export { createGroupService } from "./groupBridge/groupService.js";
export type { GroupBridgeParts } from "./groupBridge/options.js";
export { getRelayDiscoveryTxt, PRIMARY_LAN_DISCOVERY_SERVICE_TYPE } from "./http/lanAdvertisement.js";
export { isAllowedNativeLanV2Origin, isAllowedRelayOrigin } from "./http/origins.js";
export * from "./model/addresses.js";
export type { RelayServerOptions } from "./model/options.js";
export * from "./model/transportPolicy.js";
export { createRelayServer, type RelayServerHandle } from "./server.js";
