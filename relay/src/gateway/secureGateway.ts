/*
 * Ties the gateway's parts to one shared state and exposes them as a frozen object. Sockets arrive
 * either through `accept` or from the cloud listeners, and both go to the same handshake with a
 * different origin. `initialize` checks the desktop's key and loads the paired devices. `close`
 * begins the shutdown and then waits for peer changes to settle.
 */
import { createCloudListeners, secureError } from "@vantorel/protocol/v2";
import type { ApplicationRequest, SecureGateway, SecureGatewayOptions } from "../model/secureGateway.js";
import { createCloudListenerRules, keepPeerReachable } from "./cloudListeners.js";
import { createInvitation } from "./invitations.js";
import { publishReadyManualCode } from "./manualCodes.js";
import { createMobilePeerProfiles } from "./mobilePeerProfiles.js";
import { removePeers } from "./peerStore.js";
import { processSecureSocket } from "./processSecureSocket.js";
import { beginGatewayShutdown } from "./shutdown.js";
import { createGatewayState, type GatewayState } from "./state.js";
import { forgetFormerStrangers, revokePeer } from "./strangers.js";

/** What accompanies a socket that came through the cloud relay: never an address of this machine. */
const CLOUD_REQUEST: ApplicationRequest = {
  socket: { remoteAddress: "secure-cloud-relay", setKeepAlive() {} },
};

export function createSecureGateway(options: SecureGatewayOptions): SecureGateway {
  // The listeners' rules need the state and the state needs the listeners, so the state is handed
  // to this callback while it is being made.
  const state = createGatewayState(options, (state) =>
    createCloudListeners(
      createCloudListenerRules(state, (key, socket) => {
        void processSecureSocket(state, socket, CLOUD_REQUEST, "cloud");
        // A key that names no invitation with replaced digits publishes nothing, so this can be
        // called for every socket.
        publishReadyManualCode(state, key);
      }),
    ),
  );
  return Object.freeze<SecureGateway>({
    initialize: () => initialize(state),
    accept(socket, request) {
      // A late socket gets a plain close and no handshake.
      if (state.closed) socket.close(1012, "Gateway closed");
      else void processSecureSocket(state, socket, request, "inbound");
    },
    createInvitation: (roomCode, manualCode) => createInvitation(state, roomCode, manualCode),
    removePeer: (deviceId) => removePeers(state, (peer) => peer.deviceId === deviceId),
    revokePeer: (deviceId, roomCode) => revokePeer(state, deviceId, roomCode),
    async close() {
      // The shutdown has to begin before the wait, which lets a save that is under way finish
      // before `close` resolves.
      beginGatewayShutdown(state, 1001, "Gateway closing");
      await state.peerMutations.settled();
    },
    decideManualPairing: (attemptId, approve) => state.approval.decide(attemptId, approve),
    mobilePeerProfiles: (roomCode, group, deviceId) =>
      createMobilePeerProfiles(roomCode, group, deviceId, options.cloudRelayUrl, [...state.peers.values()]),
  });
}

async function initialize(state: GatewayState): Promise<void> {
  const { native, serverFingerprintBase64, loadPeers } = state.options;
  const status = await native.status();
  // A phone that compares fingerprints would turn every other key away.
  if (!status.available || status.fingerprintBase64 !== serverFingerprintBase64)
    throw secureError("secure_gateway_identity_mismatch");
  // Without `loadPeers` the gateway starts with no paired devices.
  const peers = (await loadPeers?.()) ?? [];
  for (const peer of peers) state.peers.set(peer.session, peer);
  // A second loop, so that all records are in the map before the first device is made reachable
  // and may call.
  for (const peer of peers) keepPeerReachable(state, peer);
  forgetFormerStrangers(state);
}
