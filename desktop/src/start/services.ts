import { join } from "node:path";
import { getSystemErrorMap } from "node:util";
import { activeGroupControlMembers, isGroupSyncState } from "@vantorel/protocol/group";
import { isGroupMeshJournal } from "@vantorel/protocol/mesh";
import { createVantorelNativeCrypto, type SecurePeerRecord } from "@vantorel/protocol/v2";
import { createRelayServer, getSecureLanUrls, type RelayServerHandle } from "@vantorel/relay";
import type { DesktopSavedSession } from "@vantorel/renderer/bridge/desktopBridge";
import type { DesktopShell } from "@vantorel/shell";
import type { IdentityState, SecurePeerSummaryItem } from "../bridge/identityRequests.js";
import type { SessionState } from "../bridge/sessionRequests.js";
import { createDesktopCryptoService, type DesktopCryptoService } from "../crypto/cryptoService.js";
import { GROUP_CHECKPOINT_FILE_NAME } from "../storage/dataFiles.js";
import { createDesktopIdentityStore } from "../storage/identityStore.js";
import { createMeshJournal } from "../storage/meshJournal.js";
import { createSecurePeerStore, type SecurePeerStore } from "../storage/securePeerStore.js";
import type { ResetState } from "./appReset.js";
import { type CloudRelayAccess, findCloudRelay } from "./cloudRelay.js";
import { createComputerGroups } from "./computerGroups.js";
import { createLocalSecureProfile, type LocalSecureProfileBase } from "./localSecureProfile.js";
import { createRelayOptions } from "./relayOptions.js";
import { readDesktopSavedSession } from "./sessionRecovery.js";

export interface ServiceOptions {
  shell: DesktopShell;
  /** The folder of the main process, where the build leaves its settings. */
  programFolder: string;
  relayPort: number;
  runsWithoutRelay: boolean;
}

/** Of the stores' failures: what nothing but a reset repairs. */
const LOST_IDENTITY: readonly unknown[] = [
  "CRYPTO_IDENTITY_CORRUPT",
  "CRYPTO_IDENTITY_MISSING_WITH_SAVED_STATE",
  "IDENTITY_CORRUPT",
  "IDENTITY_MISSING_WITH_SAVED_STATE",
];
const LOST_PEERS: unknown = "SECURE_PEER_STORE_CORRUPT";

/**
 * What runs behind the windows. Each part is there from its start to the end of the process, or absent: one that
 * fails is logged once and not tried again, and the features that need it say that they are unavailable.
 */
export class DesktopServices implements IdentityState, SessionState, ResetState {
  readonly identityStore;
  readonly runsWithoutRelay: boolean;
  readonly #options: ServiceOptions;
  desktopCryptoService: DesktopCryptoService | null = null;
  securePeerStore: SecurePeerStore | null = null;
  securePeerSummary: readonly SecurePeerSummaryItem[] = Object.freeze([]);
  localSecureProfileBase: LocalSecureProfileBase | null = null;
  readSavedDesktopSession: (() => DesktopSavedSession | null) | null = null;
  relay: RelayServerHandle | null = null;
  hasStarted = false;
  isIdentityLost = false;
  arePeersLost = false;
  #cloudRelay: CloudRelayAccess | null = null;

  constructor(options: ServiceOptions) {
    const { secrets: secretStore, userData } = options.shell;
    this.#options = options;
    this.runsWithoutRelay = options.runsWithoutRelay;
    this.identityStore = createDesktopIdentityStore({ secretStore, userData });
  }

  /** Fails only with a sentence about what the user can mend outside of the application. */
  async start(): Promise<void> {
    await this.#startCrypto();
    await this.#loadPeers();
    if (!this.runsWithoutRelay) await this.#startRelay();
    this.hasStarted = true;
  }

  /** What went wrong with keys and peers stays out of the log: it may tell of secrets. */
  async #startCrypto(): Promise<void> {
    const { shell } = this.#options;
    let service: DesktopCryptoService | undefined;
    try {
      service = createDesktopCryptoService({ app: shell, secretStore: shell.secrets });
      await service.initialize();
      this.desktopCryptoService = service;
    } catch (error) {
      this.#noteLoss(error);
      console.error("Vantorel native secure transport is unavailable.");
      await service?.close().catch(() => {});
    }
  }

  async #loadPeers(): Promise<void> {
    try {
      const { secrets: secretStore, userData } = this.#options.shell;
      const store = createSecurePeerStore({ secretStore, userData });
      this.updateSecurePeerSummary((await store.load()).peers);
      this.securePeerStore = store;
    } catch (error) {
      this.#noteLoss(error);
      console.error("Vantorel secure paired-device storage is unavailable.");
    }
  }

  async #startRelay(): Promise<void> {
    try {
      await this.#createRelay();
    } catch (error) {
      const sentence = describePortFailure(error, this.#options.relayPort);
      if (sentence) throw new Error(sentence, { cause: error });
      this.#noteLoss(error);
      console.error("Could not start the bundled relay:", error);
    }
  }

  async #createRelay(): Promise<void> {
    const { shell, programFolder, relayPort: port } = this.#options;
    const { packaged, userData } = shell;
    const { desktopCryptoService: crypto, securePeerStore: peerStore } = this;
    if (!crypto || !peerStore) throw new Error("native_crypto_unavailable");
    const { deviceCredential } = await this.identityStore.getOrCreate();
    const identity = crypto.getIdentityMetadata();
    if (!identity) throw new Error("native_crypto_unavailable");

    const profile = createLocalSecureProfile(deviceCredential, identity.fingerprint, port);
    this.readSavedDesktopSession = () =>
      readDesktopSavedSession({
        stateFile: join(userData, GROUP_CHECKPOINT_FILE_NAME),
        fingerprintBase64: profile.remoteFingerprintBase64,
        validateState: isGroupSyncState,
        activeMembers: activeGroupControlMembers,
      });
    this.readSavedDesktopSession(); // a damaged one must not be written over
    this.#cloudRelay = await findCloudRelay(programFolder, userData, port);
    this.localSecureProfileBase = profile;
    this.relay = await createRelayServer(
      port,
      createRelayOptions({
        packaged,
        userData,
        port,
        cloudRelayUrl: this.#cloudRelay.url,
        lanUrls: packaged ? getSecureLanUrls(port) : [],
        native: createVantorelNativeCrypto(
          async () => ({ available: true, ...identity }),
          (operation, args) => crypto.invokeTrusted(operation, args),
          "uint8array",
        ),
        localProfile: profile,
        loadPeers: async () => (await peerStore.load()).peers,
        savePeers: async (peers) => {
          await peerStore.save({ schemaVersion: 2, peers });
          this.updateSecurePeerSummary(peers);
        },
        meshJournal: createMeshJournal({
          secretStore: shell.secrets,
          userData,
          isJournal: isGroupMeshJournal,
        }),
        environment: process.env,
      }),
      { group: createComputerGroups(process.env) },
    );
  }

  #noteLoss(error: unknown): void {
    const { code } = Object(error) as { code?: unknown };
    if (LOST_IDENTITY.includes(code)) this.isIdentityLost = true;
    if (code === LOST_PEERS) this.arePeersLost = true;
  }

  updateSecurePeerSummary(peers: readonly SecurePeerRecord[]): void {
    this.securePeerSummary = Object.freeze(
      peers.map(({ deviceId, fingerprintBase64, groupEpoch, createdAt }) =>
        Object.freeze({ deviceId, fingerprintBase64, groupEpoch, createdAt }),
      ),
    );
  }

  get isRunning(): boolean {
    return this.relay !== null || this.#cloudRelay !== null || this.desktopCryptoService !== null;
  }

  /** Ends everything that runs, whatever fails meanwhile; the failures are returned. */
  async close(): Promise<unknown[]> {
    const closes = await Promise.allSettled([
      this.relay?.close(),
      this.#cloudRelay?.close(),
      this.desktopCryptoService?.close(),
    ]);
    this.relay = null;
    this.#cloudRelay = null;
    this.desktopCryptoService = null;
    return closes.flatMap((close) => (close.status === "rejected" ? [close.reason] : []));
  }
}

/** What to do about a port that the system has refused; null for every other failure. */
function describePortFailure(error: unknown, relayPort: number): string | null {
  const { syscall, port, errno = 0 } = Object(error) as NodeJS.ErrnoException & { port?: number };
  if (syscall !== "listen") return null;
  const reason = getSystemErrorMap().get(errno)?.[1];
  return `Port ${port} can't be used (${reason}): end the program that has it, or set VANTOREL_PORT, which is ${relayPort} now, to another number.`;
}
