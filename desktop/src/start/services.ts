import { join } from "node:path";
import { getSystemErrorMap } from "node:util";
import { errorCode } from "@vantorel/files";
import { activeGroupControlMembers, isGroupSyncState } from "@vantorel/protocol/group";
import { isGroupMeshJournal } from "@vantorel/protocol/mesh";
import { createVantorelNativeCrypto, type SecurePeerRecord } from "@vantorel/protocol/v2";
import { createRelayServer, getSecureLanUrls, type RelayServerHandle } from "@vantorel/relay";
import type { DesktopSavedSession } from "@vantorel/renderer/bridge/desktopBridge";
import type { DesktopShell } from "@vantorel/shell";
import type { IdentityState, SecurePeerSummaryItem } from "../bridge/identityRequests.js";
import type { SessionState } from "../bridge/sessionRequests.js";
import { createDesktopCryptoService, type DesktopCryptoService } from "../crypto/cryptoService.js";
import { findDamagedFiles, putAside } from "../storage/damagedFiles.js";
import {
  GROUP_CHECKPOINT_FILE_NAME,
  MESH_JOURNAL_FILE_NAME,
  SECURE_PEER_FILE_NAME,
} from "../storage/dataFiles.js";
import { createDesktopIdentityStore } from "../storage/identityStore.js";
import { createMeshJournal } from "../storage/meshJournal.js";
import { createSecurePeerStore } from "../storage/securePeerStore.js";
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
  /** Asks whether to go on, although what is known of other devices can't be read. */
  mayForgetDevices(): Promise<boolean>;
}

/** Of the stores' failures: what nothing but a reset repairs. */
const LOST_IDENTITY: readonly unknown[] = [
  "CRYPTO_IDENTITY_CORRUPT",
  "CRYPTO_IDENTITY_MISSING_WITH_SAVED_STATE",
  "IDENTITY_CORRUPT",
  "IDENTITY_MISSING_WITH_SAVED_STATE",
];

/**
 * What runs behind the windows. Each part is there from its start to the end of the process, or absent: one that
 * fails is logged once and not tried again, and the features that need it say that they are unavailable.
 */
export class DesktopServices implements IdentityState, SessionState, ResetState {
  readonly identityStore;
  readonly runsWithoutRelay: boolean;
  readonly #options: ServiceOptions;
  desktopCryptoService: DesktopCryptoService | null = null;
  securePeerSummary: readonly SecurePeerSummaryItem[] = Object.freeze([]);
  localSecureProfileBase: LocalSecureProfileBase | null = null;
  readSavedDesktopSession: (() => DesktopSavedSession | null) | null = null;
  relay: RelayServerHandle | null = null;
  hasStarted = false;
  isIdentityLost = false;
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
    if (!this.runsWithoutRelay) await this.#startRelay();
    this.hasStarted = true;
  }

  /** What went wrong with the key stays out of the log: it may tell of secrets. */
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
    const { packaged, secrets: secretStore, userData } = shell;
    const crypto = this.desktopCryptoService;
    if (!crypto) throw new Error("native_crypto_unavailable");
    const { deviceCredential } = await this.identityStore.getOrCreate();
    const identity = crypto.getIdentityMetadata();
    if (!identity) throw new Error("native_crypto_unavailable");

    const profile = createLocalSecureProfile(deviceCredential, identity.fingerprint, port);
    const peerStore = createSecurePeerStore({ secretStore, userData });
    const meshJournal = createMeshJournal({ secretStore, userData, isJournal: isGroupMeshJournal });
    const sessionOptions = {
      stateFile: join(userData, GROUP_CHECKPOINT_FILE_NAME),
      fingerprintBase64: profile.remoteFingerprintBase64,
      validateState: isGroupSyncState,
      activeMembers: activeGroupControlMembers,
    };
    const known = {};
    this.readSavedDesktopSession = () => readDesktopSavedSession(sessionOptions, known);
    await this.#forgetDamaged({
      [SECURE_PEER_FILE_NAME]: peerStore.load,
      [MESH_JOURNAL_FILE_NAME]: meshJournal.loadJournal,
      [GROUP_CHECKPOINT_FILE_NAME]: this.readSavedDesktopSession,
    });
    const { peers } = await peerStore.load().catch(() => {
      console.error("Vantorel secure paired-device storage is unavailable.");
      throw new Error("native_crypto_unavailable");
    });
    this.updateSecurePeerSummary(peers);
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
        deviceCredential,
        localProfile: profile,
        loadPeers: async () => (await peerStore.load()).peers,
        savePeers: async (peers) => {
          await peerStore.save({ schemaVersion: 2, peers });
          this.updateSecurePeerSummary(peers);
        },
        meshJournal,
        environment: process.env,
      }),
      { group: createComputerGroups(process.env) },
    );
  }

  /** A damaged file is never written over: it is put aside, if the user wants that, or nothing starts. */
  async #forgetDamaged(files: Record<string, () => unknown>): Promise<void> {
    const damaged = await findDamagedFiles(files);
    if (damaged.length === 0) return;
    if (!(await this.#options.mayForgetDevices())) throw new Error(`Damaged: ${damaged.join(", ")}`);
    // The links are those of the group, and without it nobody knows whose they are.
    if (damaged.includes(GROUP_CHECKPOINT_FILE_NAME)) damaged.unshift(MESH_JOURNAL_FILE_NAME);
    await putAside(this.#options.shell.userData, damaged);
  }

  #noteLoss(error: unknown): void {
    if (LOST_IDENTITY.includes(errorCode(error))) this.isIdentityLost = true;
  }

  updateSecurePeerSummary(peers: readonly SecurePeerRecord[]): void {
    this.securePeerSummary = Object.freeze(
      peers.map(({ deviceId, fingerprintBase64, groupEpoch, createdAt }) =>
        Object.freeze({ deviceId, fingerprintBase64, groupEpoch, createdAt }),
      ),
    );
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
