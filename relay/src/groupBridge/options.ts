import type { FileSystem } from "@vantorel/files";
import type {
  GroupLanDiagnostics,
  GroupMesh,
  GroupMeshJournal,
  GroupMeshOptions,
  GroupTransportSummary,
} from "@vantorel/protocol/mesh";
import type {
  DeploymentEnvironment,
  ManualPairingApproval,
  SecurePeerRecord,
  VantorelNativeCrypto,
} from "@vantorel/protocol/v2";
import type { GroupSyncOptions } from "../model/group.js";

/** What the main process and the relay tell a bridge. */
export interface GroupBridgeOptions extends GroupSyncOptions {
  readonly native: VantorelNativeCrypto;
  /** The cloud relay. */
  readonly relayUrl: string;
  readonly lanUrls?: readonly string[];
  readonly onTransportChange?: (summary: GroupTransportSummary) => void;
  /** Null when there is none. */
  readonly loadJournal: () => Promise<GroupMeshJournal | null>;
  readonly saveJournal: (journal: GroupMeshJournal) => Promise<void>;
  /** Keeps a copy of the stored journal, once for each suffix. */
  readonly archiveJournal: (suffix: string, options?: { requireVerified?: boolean }) => Promise<void>;
  readonly loadPeerFingerprints: () => Promise<
    readonly Pick<SecurePeerRecord, "deviceId" | "fingerprintBase64">[]
  >;
  readonly manualApproval: ManualPairingApproval;
  readonly environment: DeploymentEnvironment;
  /** A sandbox goes on in a group of its own instead of one of the real users. */
  readonly leavesRealGroup?: boolean;
}

/** What bridges are built with. */
export interface GroupBridgeParts {
  readonly createMesh: (options: GroupMeshOptions) => GroupMesh;
  /** One for the whole process. */
  readonly lanDiagnostics?: GroupLanDiagnostics;
  readonly fileSystem?: FileSystem;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}
