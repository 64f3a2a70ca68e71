import type { SecureClientSocket } from "../../v2/transport/clientSocket.js";
import type { GroupMailboxWatch } from "../mailbox/groupMailboxWatch.js";

/** What deliveries, introductions and notices remember while the mesh runs. */
export interface DeliveriesState {
  /** Ids of deliveries that have arrived somewhere, the oldest first. */
  readonly observedRouteReceipts: Set<string>;
  readonly mailboxWatches: Map<string, GroupMailboxWatch>;
  readingMailboxes: boolean;
  /** Somebody has asked for another reading meanwhile. */
  mailboxReadAgain: boolean;
  /** Routes are being made for members that have none. */
  completingMesh: boolean;
  publishingControls: boolean;
  /** Sockets that carry one notice, by the route's session. */
  readonly controlConnections: Map<string, SecureClientSocket>;
  readonly controlDialRetryAt: Map<string, number>;
}

export const createDeliveriesState = (): DeliveriesState => ({
  observedRouteReceipts: new Set(),
  mailboxWatches: new Map(),
  readingMailboxes: false,
  mailboxReadAgain: false,
  completingMesh: false,
  publishingControls: false,
  controlConnections: new Map(),
  controlDialRetryAt: new Map(),
});
