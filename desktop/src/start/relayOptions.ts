import { join } from "node:path";
import type { SecurePeerRecord, VantorelNativeCrypto } from "@vantorel/protocol/v2";
import {
  INTERNAL_RELAY_TRANSPORT_POLICY,
  RELEASE_RELAY_TRANSPORT_POLICY,
  type RelayServerOptions,
} from "@vantorel/relay";
import { PAGE_ORIGIN } from "@vantorel/shell";
import { DEPLOYMENT_ENVIRONMENT } from "../buildSettings.js";
import {
  ASSET_FOLDER_NAME,
  GROUP_CHECKPOINT_FILE_NAME,
  RELAY_STATE_FILE_NAME,
} from "../storage/dataFiles.js";
import type { MeshJournal } from "../storage/meshJournal.js";
import type { LocalSecureProfileBase } from "./localSecureProfile.js";

/** What start-up has found out by the time the relay starts. */
export interface RelayFacts {
  packaged: boolean;
  /** The application-data folder. */
  userData: string;
  port: number;
  cloudRelayUrl: string;
  /** Where phones find this computer in the local network; none in a development build, which only itself can reach. */
  lanUrls: readonly string[];
  native: VantorelNativeCrypto;
  /** Of this installation. */
  deviceCredential: string;
  /** How the windows will come. */
  localProfile: LocalSecureProfileBase;
  loadPeers(): Promise<readonly SecurePeerRecord[]>;
  savePeers(peers: readonly SecurePeerRecord[]): Promise<void>;
  /** Where the links to other computers are remembered; without it the relay joins no group. */
  meshJournal?: MeshJournal<unknown>;
  /** Of the process; two variables switch diagnostics on. */
  environment: NodeJS.ProcessEnv;
}

/** Everything that the relay is told. A packaged build is open to the local network, to authenticated devices alone. */
export function createRelayOptions(facts: RelayFacts): RelayServerOptions {
  const { packaged, userData, port, localProfile } = facts;
  const advertised = `ws://127.0.0.1:${port}${packaged ? "/sync/v2" : "/sync"}`;
  return {
    listenHost: packaged ? "0.0.0.0" : "127.0.0.1",
    transportPolicy: packaged ? RELEASE_RELAY_TRANSPORT_POLICY : INTERNAL_RELAY_TRANSPORT_POLICY,
    disableLanDiscovery: packaged,
    recoverInvalidStateFile: packaged,
    publicRelayUrl: advertised,
    stableRelayUrl: advertised,
    stateFile: join(userData, RELAY_STATE_FILE_NAME),
    assetDirectory: join(userData, ASSET_FOLDER_NAME),
    environment: DEPLOYMENT_ENVIRONMENT,
    windowOrigin: PAGE_ORIGIN,
    ...(facts.meshJournal && { groupSync: createGroupSyncOptions(facts, facts.meshJournal) }),
    secureTransport: {
      native: facts.native,
      serverDeviceId: localProfile.remoteDeviceId,
      serverFingerprintBase64: localProfile.remoteFingerprintBase64,
      cloudRelayUrl: facts.cloudRelayUrl,
      lanUrls: facts.lanUrls,
      localBootstrap: {
        sessionId: localProfile.sessionId,
        initiatorDeviceId: localProfile.localDeviceId,
        responderDeviceId: localProfile.remoteDeviceId,
        expectedPeerFingerprintBase64: localProfile.remoteFingerprintBase64,
        groupEpoch: localProfile.groupEpoch,
      },
      loadPeers: facts.loadPeers,
      savePeers: facts.savePeers,
      ...(facts.environment.VANTOREL_SECURE_DIAGNOSTICS === "1" && {
        onDiagnostic: ({ flow, code }) => console.warn(`[Vantorel secure diagnostic] ${flow}:${code}`),
      }),
    },
  };
}

const createGroupSyncOptions = (facts: RelayFacts, journal: MeshJournal<unknown>) => ({
  localDeviceCredential: facts.deviceCredential,
  native: facts.native,
  localFingerprintBase64: facts.localProfile.remoteFingerprintBase64,
  relayUrl: facts.cloudRelayUrl,
  lanUrls: facts.lanUrls,
  stateFile: join(facts.userData, GROUP_CHECKPOINT_FILE_NAME),
  ...journal,
  loadPeerFingerprints: facts.loadPeers,
  ...(facts.environment.VANTOREL_GROUP_ROUTE_DIAGNOSTICS === "1" && {
    onTransportChange: (summary: unknown) =>
      console.info(`[Vantorel group route] ${JSON.stringify(summary)}`),
  }),
});
