import { deepEqual } from "@vantorel/protocol";
import { emptyGroupMeshJournal } from "@vantorel/protocol/mesh";
import { assertSandboxRelayEndpointAllowed } from "@vantorel/protocol/v2";
import type { BridgeState, StoredGroup } from "../bridgeState.js";
import { exchangeGroup, runOnce } from "../goAlone.js";
import { openCheckpoint } from "../openCheckpoint.js";
import { retiredSourceEnding } from "./importBinding.js";
import { createSandboxPairingCommit, PAIRING_COMMIT_ENDING } from "./pairingCommit.js";

/**
 * Ends the quarantine: the desktop goes on with all its notes in a group of its own, and the old one is put aside.
 * Resolves at once when there is nothing to do; whoever asks while it runs waits for the same end.
 */
export async function prepareSandboxPairing(bridge: BridgeState): Promise<void> {
  if (bridge.exchange || bridge.isQuarantined) await runOnce(bridge, () => leaveQuarantine(bridge));
}

async function leaveQuarantine(bridge: BridgeState): Promise<void> {
  const { environment, relayUrl } = bridge.options;
  if (bridge.isClosing || bridge.busy > 0)
    throw new Error("Vantorel is saving local data. Try Connect again.");
  assertSandboxRelayEndpointAllowed(environment, relayUrl);

  let failure: unknown;
  await exchangeGroup(bridge, async (former) => {
    await storeCommit(bridge, former).catch((error) => {
      failure = error;
    });
    // What couldn't be finished is completed or taken back as after a kill.
    return openCheckpoint(bridge);
  });
  if (failure && bridge.isQuarantined) throw failure;
}

/** After a kill between any two of these steps, the next start finds the old group or the new one, never a mixture. */
async function storeCommit(bridge: BridgeState, former: StoredGroup): Promise<void> {
  const { files, options } = bridge;
  const commit = createSandboxPairingCommit(former, bridge);
  const { archiveSuffix, source, target } = commit;
  const checkOpen = () => {
    if (bridge.isClosing) throw new Error("Vantorel closed before sandbox pairing could finish.");
  };
  // What is put aside and compared later must be what lies there, also after an attempt that failed half-way.
  await files.write(source);
  await options.saveJournal(former.journal);
  await options.archiveJournal(archiveSuffix, { requireVerified: true });
  const archive = retiredSourceEnding(archiveSuffix);
  await files.writeOnce(source, archive);
  if (!deepEqual(await files.read(archive), source))
    throw new Error("The original sandbox document source could not be verified.");
  await files.write(commit, PAIRING_COMMIT_ENDING);
  checkOpen();
  await options.saveJournal(emptyGroupMeshJournal());
  checkOpen();
  await files.write(target);
}
