import { type AssetRelayMessage, isPassingAssetRefusal } from "@vantorel/protocol";

/** The relay has said no. Its message is a sentence for the user. */
export class AssetTransferRefusal extends Error {
  override readonly name = "AssetTransferRefusal";
  /** It has no room just now. */
  readonly isFull: boolean;

  constructor(refusal: AssetRelayMessage) {
    super("message" in refusal ? refusal.message : "");
    this.isFull = "code" in refusal && refusal.code === "storage_unavailable";
  }
}

const RETRYABLE = /connection closed|connection changed|transfer timed out|reconnect vantorel/i;

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : "");

/** Whether a transfer failed by its connection alone and goes on with the next one. */
export const isRetryableSecureTransferError = (failure: unknown): boolean =>
  !(failure instanceof AssetTransferRefusal) && RETRYABLE.test(messageOf(failure));

/** Whether the relay would take it if it had room. */
export const isFullRelay = (failure: unknown): boolean =>
  failure instanceof AssetTransferRefusal && failure.isFull;

/** These refusals speak of one transfer that went wrong, not of what it carried. */
const ABOUT_THE_TRANSFER = /^Attachment (transfer|chunk|session|resume) /;

/** Whether the relay will refuse the same attachment again, however often it is sent. */
export const isDefiniteRefusal = (failure: unknown): boolean =>
  failure instanceof AssetTransferRefusal &&
  !isFullRelay(failure) &&
  !isPassingAssetRefusal(failure.message) &&
  !ABOUT_THE_TRANSFER.test(failure.message);
