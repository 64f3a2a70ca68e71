export * from "./clockSample.js";
export * from "./groupPresence.js";
export * from "./groupReplicaChannel.js";
export * from "./groupSyncNode.js";
export * from "./messages.js";
export type { ReplicaConnection } from "./replica/channelPeer.js";
export type { ChangeSource, GroupReplicaChannelOptions } from "./replica/channelState.js";
export * from "./socketConnection.js";
export { joinNoteVersions } from "./texts/joinVersions.js";
