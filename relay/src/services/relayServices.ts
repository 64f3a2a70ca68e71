import type { CreateAssetTransfers } from "./assets.js";
import type { GroupService } from "./group.js";
import type { CreateSecureGateway } from "./secureGateway.js";

/** The relay's neighbours. `server` names the implementations; handlers know these types only. */
export interface RelayServices {
  createSecureGateway: CreateSecureGateway;
  /** Absent: no room is ever joined to a group's replicated state. */
  group?: GroupService;
  createAssetTransfers: CreateAssetTransfers;
}
