import type { IncomingMessage, ServerResponse } from "node:http";
import type { AssetClientMessage, AssetPiece, AssetTransferError, AssetUploadAck } from "@vantorel/protocol";
import type { GroupPeerConnection } from "@vantorel/protocol/v2";
import type { ApplicationConnection } from "./connection.js";

/** How much the asset store may hold; each option of the relay has the same name. */
export interface AssetQuotaPolicy {
  maxAssetSizeBytes: number;
  maxRoomAssetBytes: number;
  maxGlobalAssetBytes: number;
  maxAssetsPerRoom: number;
  maxAssetsGlobal: number;
  minFreeAssetBytes: number;
}

/** A refusal of the asset store, with the HTTP status that tells it to the client. */
export class AssetHttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

const STORAGE_FULL_CODES: unknown[] = ["ENOSPC", "EDQUOT", "EFBIG"];

/** The refusal that a failure stands for, a full disk's included; null for one that says nothing to a client. */
export function findAssetRefusal(error: unknown): AssetHttpError | null {
  if (error instanceof AssetHttpError) return error;
  return STORAGE_FULL_CODES.includes((error as NodeJS.ErrnoException | undefined)?.code)
    ? new AssetHttpError(507, "There is not enough local storage available for this asset.")
    : null;
}

/**
 * The bytes of attachments between the application's own windows and its relay. Both are on this computer: sealing each
 * chunk for the way from one to the other takes the window a hundred times as long as handing it over. The arguments are
 * whatever a page has sent.
 */
export interface WindowAttachments {
  /** Takes chunks of an upload that the window has begun on its connection, and answers as there. */
  append(transferId: unknown, index: unknown, bytes: unknown): Promise<AssetUploadAck | AssetTransferError>;
  /**
   * The asset from that chunk on. What only another computer has is loaded first. Null when this one can't keep it: a
   * client's own download gets it all the same.
   */
  read(roomCode: unknown, assetId: unknown, index: unknown): Promise<AssetPiece | AssetTransferError | null>;
}

/** Attachments as the relay's handlers see them: every transfer, over HTTP, a client's socket or the mesh. */
export interface AssetTransfers {
  /** Answers one request of the HTTP asset API, a 404 for any other path included; may fail. */
  handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void>;
  /** Appends the message to the connection's own chain of transfers and returns at once; never throws. */
  handleMessage(connection: ApplicationConnection, message: AssetClientMessage): void;
  /** Whether an attachment of that room is being written. */
  isWritingTo(roomCode: string): boolean;
  /** Ends what the closed connection had under way; resumable uploads stay. */
  connectionClosed(connection: ApplicationConnection): Promise<void>;
  /** To be called each minute: drops resumable uploads that nobody has touched for 10, and notes what notes hold. */
  cleanUp(): void;
  /** Starts or stops serving attachments to another member of the group. */
  meshConnectionChanged(connection: GroupPeerConnection, online: boolean): void;
  /** Resolves when no other computer of the group loads attachments from here any more. */
  handOver(): Promise<void>;
  /** For the windows of this desktop. */
  readonly windows: WindowAttachments;
  /** Abandons every resumable upload. */
  close(): Promise<void>;
}
