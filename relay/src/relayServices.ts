import type { FileSystem } from "@vantorel/files";
import type { AssetTransfers } from "./model/assets.js";
import type { GroupService } from "./model/group.js";
import type { CreateSecureGateway } from "./model/secureGateway.js";
import type { RelayState } from "./relayState.js";

/** The relay's neighbours. `server` names the implementations; handlers know these types only. */
export interface RelayServices {
  createSecureGateway: CreateSecureGateway;
  /** Absent: no room is ever joined to a group's replicated state. */
  group?: GroupService;
  /** For the rooms' files; the disk unless given. */
  fileSystem?: FileSystem;
  /** Called once the rooms are loaded, with all that the relay knows by then. */
  createAssetTransfers(relay: Omit<RelayState, "assets">): AssetTransfers;
}
