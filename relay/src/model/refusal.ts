import type { RelayErrorCode } from "@vantorel/protocol";

/** Why a client isn't let in, as it is told. */
export interface Refusal {
  readonly refusal: RelayErrorCode;
  readonly message: string;
}

export const refuse = (refusal: RelayErrorCode, message: string): Refusal => ({ refusal, message });
