import type { GroupMailboxWatch } from "../mailbox/groupMailboxWatch.js";

/** What deliveries and introductions remember while the mesh runs. */
export interface DeliveriesState {
  /** Ids of deliveries that have arrived somewhere, the oldest first. */
  readonly observedRouteReceipts: Set<string>;
  readonly mailboxWatches: Map<string, GroupMailboxWatch>;
  readingMailboxes: boolean;
  /** Somebody has asked for another reading meanwhile. */
  mailboxReadAgain: boolean;
  /** Introductions that couldn't leave are not tried again before this time. */
  introductionRetryAt: number;
  introductionFailures: number;
  /** Routes are being made for members that have none. */
  completingMesh: boolean;
}

export const createDeliveriesState = (): DeliveriesState => ({
  observedRouteReceipts: new Set(),
  mailboxWatches: new Map(),
  readingMailboxes: false,
  mailboxReadAgain: false,
  introductionRetryAt: 0,
  introductionFailures: 0,
  completingMesh: false,
});
