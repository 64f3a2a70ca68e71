import type { ListenerPeerConnection } from "../../v2/listener/types.js";
import type { Mesh } from "../mesh.js";

/** A joiner gives up that long after its offer; a host, after the last word. */
export const NEGOTIATION_TIMEOUT_MS = 45_000;

/** What the two sides of a merge need of the other folders. */
export type PairingMesh = Mesh<
  | "reconcile"
  | "redialMember"
  | "admitPairing"
  | "requestPendingMergeState"
  | "createMergeDeliveries"
  | "publishIntroductions"
  | "pollIntroductions"
  | "acceptOwnDeliveriesIn"
>;

/** What a host remembers of one computer that has come in. */
export interface HostNegotiation {
  readonly connection: ListenerPeerConnection;
  /** The one thing that it may ask for with a fresh pairing. */
  offeredId?: string;
  hasAskedForBootstrap: boolean;
  /** The merge that this computer has carried out. */
  committedId?: string;
  /** Hears no more of this connection. */
  readonly end: () => void;
}
