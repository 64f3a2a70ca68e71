/*
 * Fills in for the relay's storage, removal and attachment operations with versions that keep no
 * state of their own. Most do nothing or answer with a fixed refusal; the remaining time until an
 * automatic clear is still worked out from the room, though no timer is set for it here.
 */
import type { RelayContext, RelayOperations } from "./context.js";
import { findAutoClearDeadline } from "./rooms/autoClearDeadline.js";
import { send } from "./rooms/broadcast.js";
import { AssetHttpError, type AssetTransfers } from "./services/assets.js";

/** A relay that lives in memory: nothing is stored, cleared or removed. */
export const createStandIns = (context: RelayContext): Omit<RelayOperations, "assets"> => ({
  schedulePersistence() {},
  async persistNow() {},
  async enqueuePersistenceOperation() {},
  beginDesktopShadowPersistence: () => () => {},
  cancelScheduledPersistence() {},
  scheduleAutoDelete() {},
  // Null means that there is no deadline. One that has passed gives 0, never a negative number:
  // deadline 5000 at time 7000 yields 0.
  autoClearRemainingMs(document, room) {
    const deadline = findAutoClearDeadline(document, room);
    return deadline === null ? null : Math.max(0, deadline - context.options.now());
  },
  autoDeleteNote() {},
  restoreAutoDeletedNote: () => "refused",
  archiveAutoDeletedNote: () => "refused",
  deleteAutoDeletedNote: () => "refused",
  // Throws at the call itself, while `handleRequest` below rejects its promise.
  performDeviceRemoval() {
    throw new Error("Devices can't be removed.");
  },
  async onListenerRemovalCommitted() {},
  restorePreviouslyPairedDesktopGroup: async () => "notApplicable",
});

/** Refuses every transfer. */
export const createNoAssetTransfers = async (): Promise<AssetTransfers> => ({
  async handleRequest() {
    throw new AssetHttpError(404, "Not found");
  },
  handleMessage({ socket }, message) {
    // The cast checks nothing; both ids go back as they came, so that the sender can match the
    // error to its request.
    const { requestId, transferId } = message as { requestId?: string; transferId?: string };
    const text = "Attachments are not available.";
    send(socket, {
      type: "asset:transfer:error",
      requestId,
      transferId,
      code: "storage_unavailable",
      message: text,
    });
  },
  async connectionClosed() {},
  abandonIdleUploads() {},
  meshConnectionChanged() {},
  async close() {},
});
