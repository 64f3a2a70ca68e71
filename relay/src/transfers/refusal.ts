import {
  type AssetTransferError,
  type AssetTransferErrorCode,
  PASSING_ASSET_REFUSALS,
} from "@vantorel/protocol";
import { findAssetRefusal } from "../model/assets.js";

const ERROR_CODES: Record<number, AssetTransferErrorCode> = {
  404: "not_found",
  409: "integrity_failed",
  507: "storage_unavailable",
};

/** Tells a client why its transfer has failed. What went wrong inside the relay is of no use to it and stays here. */
export function describeRefusal(
  { requestId, transferId }: Pick<AssetTransferError, "requestId" | "transferId">,
  error: unknown,
): AssetTransferError {
  const refusal = findAssetRefusal(error);
  if (!refusal) console.warn("Vantorel attachment transfer failed:", error);
  return {
    type: "asset:transfer:error",
    requestId,
    transferId,
    code: ERROR_CODES[refusal?.status ?? 500] ?? "invalid_transfer",
    message: refusal?.message ?? PASSING_ASSET_REFUSALS.failed,
  };
}
