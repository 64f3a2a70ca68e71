import { createId } from "@vantorel/protocol";
import type { AttachmentsBridge } from "../../bridge/desktopBridge.js";
import type { AttachmentChannel, SecureAttachmentConnection } from "./channel.js";
import { isRetryableSecureTransferError } from "./transferErrors.js";
import type { TransferProgressRegistry } from "./transferProgress.js";

/** How often one upload or download is begun, each time where the last attempt was cut. */
export const SECURE_ASSET_TRANSFER_ATTEMPTS = 4;

/** What the transfers of a window share. */
export interface SecureTransfers {
  readonly channel: AttachmentChannel;
  readonly progress: TransferProgressRegistry;
  /** The short way to the relay of this computer. Asked for at each use; a page outside the application has none. */
  attachmentsBridge(): AttachmentsBridge | undefined;
}

/** Attempts a transfer until it succeeds, again only after failures of the connection. */
export async function attemptTransfer<Result>(
  channel: AttachmentChannel,
  attempt: (connection: SecureAttachmentConnection) => Promise<Result>,
): Promise<Result> {
  for (let attempts = 1; ; attempts++) {
    // Outside the block: without a connection for that long, the next one may take for ever.
    const connection = await channel.awaitSecureAttachmentConnection();
    try {
      return await attempt(connection);
    } catch (error) {
      if (attempts === SECURE_ASSET_TRANSFER_ATTEMPTS || !isRetryableSecureTransferError(error)) throw error;
    }
  }
}

/** Whether the relay has the asset. Fails without a connection. */
export async function secureAssetExists({ channel }: SecureTransfers, assetId: string): Promise<boolean> {
  const connection = channel.requireSecureAttachmentConnection();
  const requestId = createId("asset_head");
  const question = { type: "asset:head", requestId, assetId } as const;
  const { exists } = await channel.ask(connection, question, { type: "asset:head:result", requestId });
  return exists;
}
