import { hostname } from "node:os";
import { isRecord, isSixDigits } from "@vantorel/protocol";
import type { SecurePeerRecord, SecureReconnectProfile } from "@vantorel/protocol/v2";
import type { DesktopCryptoService } from "../crypto/cryptoService.js";
import type { DesktopIdentityStore } from "../storage/identityStore.js";
import type { ChannelHandlers } from "./register.js";

/** What a window may know of a paired device. */
export type SecurePeerSummaryItem = Pick<
  SecurePeerRecord,
  "deviceId" | "fingerprintBase64" | "groupEpoch" | "createdAt"
>;

/** What start-up has provided so far; null before that, and for good where it failed. */
export interface IdentityState {
  readonly identityStore: DesktopIdentityStore;
  readonly desktopCryptoService: DesktopCryptoService | null;
  readonly securePeerSummary: readonly SecurePeerSummaryItem[];
  /** How windows reach the local relay; each names its room. */
  readonly localSecureProfileBase: Omit<SecureReconnectProfile, "roomCode"> | null;
}

/** Who this desktop is, and whom it knows. No key ever crosses to a window. */
export const createIdentityRequests = (state: IdentityState) =>
  ({
    "nuvrel:get-device-name": () =>
      hostname()
        .replace(/\.local$/i, "")
        .trim(),
    "nuvrel:identity-get-or-create": (_sender, legacy) => {
      const { deviceCredential, auxiliaryToken } = isRecord(legacy) ? legacy : {};
      return state.identityStore.getOrCreate({ deviceCredential, auxiliaryToken });
    },
    "nuvrel:crypto-status": () => {
      const identity = state.desktopCryptoService?.getIdentityMetadata();
      return identity ? { available: true, ...identity } : { available: false };
    },
    "nuvrel:crypto-invoke": async (_sender, operation, args) => {
      if (!state.desktopCryptoService) throw new Error("native_crypto_unavailable");
      return state.desktopCryptoService.invokeFromRenderer(operation as string, args);
    },
    "nuvrel:secure-peer-summary": () => state.securePeerSummary,
    "nuvrel:secure-local-profile": (_sender, roomCode) => {
      if (!state.localSecureProfileBase || !isSixDigits(roomCode))
        throw new Error("secure_local_profile_unavailable");
      return Object.freeze({ ...state.localSecureProfileBase, roomCode });
    },
  }) satisfies Partial<ChannelHandlers>;
