/*
 * Keeps no state: a request over HTTP is rejected with a 404, a message gets an error in reply,
 * and the other methods have nothing to track or close.
 */
import { send } from "../rooms/broadcast.js";
import { AssetHttpError, type AssetTransfers } from "../services/assets.js";

/** Refuses every transfer: for a relay whose attachments nobody serves. */
export const createNoAssetTransfers = async (): Promise<AssetTransfers> => ({
  async handleRequest() {
    throw new AssetHttpError(404, "Not found");
  },
  handleMessage({ socket }, message) {
    // Both ids go back as they came, so that the sender can tell which transfer failed.
    const { requestId, transferId } = message as { requestId?: string; transferId?: string };
    send(socket, {
      type: "asset:transfer:error",
      requestId,
      transferId,
      code: "storage_unavailable",
      message: "Attachments are not available.",
    });
  },
  isWritingTo: () => false,
  async connectionClosed() {},
  abandonIdleUploads() {},
  meshConnectionChanged() {},
  async close() {},
});
