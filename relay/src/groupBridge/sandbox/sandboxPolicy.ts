import type { GroupMeshJournal } from "@vantorel/protocol/mesh";
import type { GroupSyncCheckpoint } from "../checkpoint.js";

/** What keeps the "sandbox" environment away from the groups of the real users, as the bridge asks for it. */
export interface SandboxPolicy {
  /** Completes what was interrupted; gives the checkpoint to go on with. Fails when the files contradict each other. */
  recover(checkpoint: unknown): Promise<unknown>;
  /** Fails when the checkpoint tells of an import that can't be proven. */
  verify(checkpoint: GroupSyncCheckpoint): Promise<void>;
  /** Whether the saved group may not be used here: its mesh never starts. */
  isQuarantined(journal: GroupMeshJournal): boolean;
}

/** In "production" nothing is held back; only a group that was made in a sandbox isn't taken up. */
export const PRODUCTION_POLICY: SandboxPolicy = {
  recover: async (checkpoint) => checkpoint,
  async verify({ sandboxDocumentImport, sandboxDocumentImportArchive, sandboxDocumentImportSourceHash }) {
    const isImported = [
      sandboxDocumentImport,
      sandboxDocumentImportArchive,
      sandboxDocumentImportSourceHash,
    ].some((member) => member !== undefined);
    if (isImported) throw new Error("The saved sandbox document mapping could not be verified.");
  },
  isQuarantined: () => false,
};
