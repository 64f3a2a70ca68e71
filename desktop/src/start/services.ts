import type { SecurePeerRecord, SecureReconnectProfile } from "@vantorel/protocol/v2";
import type { RelayServerHandle } from "@vantorel/relay";
import type { DesktopSavedSession } from "@vantorel/renderer/bridge/desktopBridge";
import type { DesktopShell } from "@vantorel/shell";
import type { IdentityState, SecurePeerSummaryItem } from "../bridge/identityRequests.js";
import type { SessionState } from "../bridge/sessionRequests.js";
import { createDesktopCryptoService, type DesktopCryptoService } from "../crypto/cryptoService.js";
import { createDesktopIdentityStore } from "../storage/identityStore.js";
import { createSecurePeerStore, type SecurePeerStore } from "../storage/securePeerStore.js";

/**
 * What runs behind the windows. Each part is there from its start to the end of the process, or absent: one that
 * fails is logged once and not tried again, and the features that need it say that they are unavailable.
 */
export class DesktopServices implements IdentityState, SessionState {
  readonly identityStore;
  readonly #shell: DesktopShell;
  desktopCryptoService: DesktopCryptoService | null = null;
  securePeerStore: SecurePeerStore | null = null;
  securePeerSummary: readonly SecurePeerSummaryItem[] = Object.freeze([]);
  localSecureProfileBase: Omit<SecureReconnectProfile, "roomCode"> | null = null;
  readSavedDesktopSession: (() => DesktopSavedSession | null) | null = null;
  relay: RelayServerHandle | null = null;

  constructor(
    shell: DesktopShell,
    readonly runsWithoutRelay: boolean,
  ) {
    this.#shell = shell;
    this.identityStore = createDesktopIdentityStore({ secretStore: shell.secrets, userData: shell.userData });
  }

  /** Never fails. What went wrong with keys and peers stays out of the log: it may tell of secrets. */
  async start(): Promise<void> {
    await this.#startCrypto();
    await this.#loadPeers();
    if (!this.runsWithoutRelay) await this.#createIdentity();
  }

  async #startCrypto(): Promise<void> {
    let service: DesktopCryptoService | undefined;
    try {
      service = createDesktopCryptoService({ app: this.#shell, secretStore: this.#shell.secrets });
      await service.initialize();
      this.desktopCryptoService = service;
    } catch {
      console.error("Vantorel native secure transport is unavailable.");
      await service?.close().catch(() => {});
    }
  }

  async #loadPeers(): Promise<void> {
    try {
      const { secrets: secretStore, userData } = this.#shell;
      const store = createSecurePeerStore({ secretStore, userData });
      this.updateSecurePeerSummary((await store.load()).peers);
      this.securePeerStore = store;
    } catch {
      console.error("Vantorel secure paired-device storage is unavailable.");
    }
  }

  /** Relay and windows go by the same identity, so it exists before either asks. */
  async #createIdentity(): Promise<void> {
    try {
      if (!this.desktopCryptoService || !this.securePeerStore) throw new Error("native_crypto_unavailable");
      await this.identityStore.getOrCreate();
    } catch (error) {
      console.error("Could not start the bundled relay:", error);
    }
  }

  updateSecurePeerSummary(peers: readonly SecurePeerRecord[]): void {
    this.securePeerSummary = Object.freeze(
      peers.map(({ deviceId, fingerprintBase64, groupEpoch, createdAt }) =>
        Object.freeze({ deviceId, fingerprintBase64, groupEpoch, createdAt }),
      ),
    );
  }

  get isRunning(): boolean {
    return this.relay !== null || this.desktopCryptoService !== null;
  }

  /** Ends everything that runs, whatever fails meanwhile; the failures are returned. */
  async close(): Promise<unknown[]> {
    const closes = await Promise.allSettled([this.relay?.close(), this.desktopCryptoService?.close()]);
    this.relay = null;
    this.desktopCryptoService = null;
    return closes.flatMap((close) => (close.status === "rejected" ? [close.reason] : []));
  }
}
