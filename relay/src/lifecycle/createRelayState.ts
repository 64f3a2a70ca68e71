import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FileSystem } from "@vantorel/files";
import { SerialQueue } from "@vantorel/protocol";
import { ManualPairingApproval } from "@vantorel/protocol/v2";
import { cleanupInterruptedAssetWrites } from "../assets/folders.js";
import { openAssetStore } from "../assets/store.js";
import { consolidatePersistedDesktopShadowRooms } from "../consolidation/consolidateAtStart.js";
import { announceManualPairing } from "../group/ownWindows.js";
import type { RelayOptions } from "../model/options.js";
import { resolveAdvertisedUrls } from "../model/transportPolicy.js";
import type { RelayServices } from "../relayServices.js";
import type { RelayState } from "../relayState.js";
import { healStoredRooms } from "../rooms/healStoredRooms.js";
import { skipLostVersions } from "../rooms/skipLostVersions.js";
import { openPersistence, persistNow } from "../state/persistence.js";
import { loadRooms } from "../state/stateFile.js";

/** The relay as its options and its files tell it, before anybody is connected. */
export async function createRelayState(
  options: RelayOptions,
  services: Omit<RelayServices, "createSecureGateway">,
  port: number,
): Promise<RelayState> {
  const configuredUrls = {
    publicRelayUrl: options.publicRelayUrl ?? process.env.PUBLIC_RELAY_URL,
    stableRelayUrl: options.stableRelayUrl ?? process.env.STABLE_RELAY_URL,
  };
  const urls = resolveAdvertisedUrls(configuredUrls, options.transportPolicy, port);
  const { rooms, persistence, assetStore } = await openStoredState(options, services.fileSystem);
  const known: Omit<RelayState, "assets"> = {
    options,
    rooms,
    persistence,
    assetStore,
    pairingInvites: new Map(),
    roomMutationBarriers: new Map(),
    attempts: { http: new Map(), hello: new Map(), secureUpgrade: new Map() },
    ...urls,
    closing: false,
    manualApproval: new ManualPairingApproval((pending) => announceManualPairing(relay, pending)),
    group: {
      service: services.group,
      joinRequests: new Map(),
      runningJoins: new Map(),
      applicationQueue: new SerialQueue(),
    },
  };
  const relay = Object.assign(known, { assets: services.createAssetTransfers(known) });
  skipLostVersions(rooms, options.now());
  // Before anybody hears of the new numbers: else the next power cut could take them as well. With a full disk people go on. A
  // file of an earlier version gets today's form with that, without credentials in the clear.
  if (rooms.size > 0) await persistNow(relay);
  return relay;
}

/** Loads the rooms and opens the asset folder, both tidied up after whatever ended the relay before. */
async function openStoredState(
  options: RelayOptions,
  fileSystem: FileSystem | undefined,
): Promise<Pick<RelayState, "rooms" | "persistence" | "assetStore">> {
  const { stateFile, recoverInvalidStateFile } = options;
  const stored = await loadRooms(stateFile, recoverInvalidStateFile === true, options.now(), fileSystem);
  const persistence = stateFile ? await openPersistence(stateFile, stored, fileSystem) : undefined;
  const { rooms } = stored;
  healStoredRooms(rooms);
  const directory =
    options.assetDirectory ?? (stateFile ? join(dirname(stateFile), "assets") : ".nuvrel-assets");
  await mkdir(directory, { recursive: true });

  // Before rooms are merged: that reads their assets, and takes a half-written one for a damaged one.
  await cleanupInterruptedAssetWrites(directory);
  const folder = { directory, verificationCache: new Map() };
  await consolidatePersistedDesktopShadowRooms(rooms, folder);
  return { rooms, persistence, assetStore: await openAssetStore(folder, options, rooms) };
}
