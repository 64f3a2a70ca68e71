/*
 * Builds the running side of a stored group: a sync node over its checkpoint, presence, and a mesh
 * that carries both to other devices. State flows from the node to the checkpoint files and,
 * through `read`, to the bridge as a view cached per state. The callbacks hang on
 * `bridge.runtime`, so they stay silent until the caller has put the returned runtime there, and
 * again once another has replaced it. Opening makes no links; `startMesh` does that later, and
 * `closeRuntime` ends presence, mesh and node in that order.
 */
import { randomBytes } from "node:crypto";
import { createGroupPresence, GroupSyncNode, type GroupSyncState } from "@vantorel/protocol/group";
import type { MeshFetch } from "@vantorel/protocol/mesh";
import {
  assertSandboxRelayEndpointAllowed,
  createSandboxRelayFetch,
  MAX_SECURE_WIRE_FRAME_BYTES,
} from "@vantorel/protocol/v2";
import { WebSocket } from "ws";
import type { BridgeState, GroupRuntime, SharedContent, StoredGroup } from "./bridgeState.js";
import type { GroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId } from "./identifiers.js";
import { keepLeftOut } from "./mirrorGroup.js";
import { GroupPeers } from "./peers.js";
import { findPresentIds, type PresentIds } from "./roomContent.js";

/**
 * Opens a stored group, without any connection yet; `onState` hears that it has another state, which is stored. Throws when the
 * mesh can't work with what was stored.
 */
export function openRuntime(
  bridge: BridgeState,
  { checkpoint, journal }: StoredGroup,
  onState: () => void,
): GroupRuntime {
  const { callbacks, files, local, now, options, parts, room } = bridge;
  const { environment } = options;
  const localDeviceId = local.deviceId;
  // `runtime` is a const that is assigned further down, so calling this before then throws: node,
  // presence and mesh must not call back while they are being constructed.
  const isCurrent = () => bridge.runtime === runtime;
  const isActive = () => isCurrent() && !bridge.isClosing && !bridge.isRetiring;
  // Asks at the time of the call, not of the wrapping, so a callback handed out once falls silent
  // as soon as the bridge closes, retires or has another runtime.
  const whileActive =
    <Values extends unknown[]>(callback: ((...values: Values) => void) | undefined) =>
    (...values: Values): void => {
      if (isActive()) callback?.(...values);
    };
  const onError = whileActive(callbacks.onError);

  const peers = new GroupPeers(() => runtime.read().view.group.members, callbacks.onPeers);
  // Only `state` is replaced; the checkpoint's other members stay as they were when the group was
  // opened.
  const persist = (state: GroupSyncState, isFromRoom?: boolean) =>
    files.follow({ ...checkpoint, state }, isFromRoom);
  const node = new GroupSyncNode({
    initialState: checkpoint.state,
    localDeviceId,
    createId: createFreshId,
    now,
    writer: checkpoint.writer,
    persist: (state) => persist(state),
    whenSafe: () => files.whenSafe(),
    onState() {
      // Unlike `whileActive`, this lets a state through while the bridge is retiring.
      if (isCurrent() && !bridge.isClosing) onState();
    },
    onPresentationChange: whileActive(callbacks.onPresentationChange),
    onError,
    // Gives false without calling `keepLeftOut` once the runtime is no longer active.
    keepLeftOut: (notes, history) => isActive() && keepLeftOut(bridge, notes, history),
  });
  const presence = createGroupPresence({
    session: createFreshId(),
    admitted: (connection) => isActive() && peers.isAdmitted(connection, node.shared.control, local),
    onPresence(deviceId, state) {
      if (isCurrent()) peers.notePresence(deviceId, state);
    },
  });
  const mesh = parts.createMesh({
    node,
    native: options.native,
    localDeviceId,
    roomCode: room.code,
    relayUrl: options.relayUrl,
    // Members of a group that this environment must not reach don't get in either.
    lanUrls: bridge.isQuarantined ? undefined : options.lanUrls,
    createRawSocket(url, protocols = []) {
      // Comes before the socket is constructed, so an address that makes it throw is never
      // dialled.
      assertSandboxRelayEndpointAllowed(environment, url);
      return new WebSocket(url, [...protocols], {
        perMessageDeflate: false,
        maxPayload: MAX_SECURE_WIRE_FRAME_BYTES,
      });
    },
    fetch: createSandboxRelayFetch(environment, (url, request) => fetch(url, request)) as MeshFetch,
    randomBytes,
    createId: createFreshId,
    journal,
    persist: options.saveJournal,
    now,
    manualApproval: options.manualApproval,
    lanDiagnostics: parts.lanDiagnostics,
    onError,
    onPaired: whileActive(callbacks.onPaired),
    onPairingStarted: whileActive(callbacks.onPairingStarted),
    onPairingEnded: whileActive(callbacks.onPairingEnded),
    onManualPairingWaiting: whileActive(callbacks.onManualPairingWaiting),
    onManualPairingCodeChanged: whileActive(callbacks.onManualPairingCodeChanged),
    onTransportChange: whileActive(options.onTransportChange),
    onConnection(connection, isOnline) {
      // Closing or retiring doesn't matter here: connections that end during either must still be
      // noted and detached.
      if (!isCurrent()) return;
      // Before `attach`, since `admitted` asks `peers` about the connection.
      peers.noteConnection(connection, isOnline, node.shared.control);
      if (isOnline) presence.attach(connection);
      else presence.detach(connection);
      callbacks.onConnection(connection, isOnline);
    },
  });

  let last: { state: GroupSyncState; content: SharedContent } | undefined;
  const runtime: GroupRuntime = {
    checkpoint,
    node,
    mesh,
    presence,
    peers,
    isMeshStarted: false,
    persistRoomChange: (state) => persist(state, true),
    read() {
      const state = node.shared;
      // Compares by identity: two reads of the same state object share one content, and with it
      // the `ids` worked out once; a new state object drops both.
      if (last?.state !== state) last = { state, content: readContent(node, checkpoint) };
      return last.content;
    },
  };
  return runtime;
}

function readContent(node: GroupSyncNode, { documentImports = [] }: GroupSyncCheckpoint): SharedContent {
  const { shared, sharedView: view } = node;
  let ids: PresentIds | undefined;
  return {
    view,
    observed: node.observe(),
    // Most states never need them.
    get ids() {
      // The order counts: `findPresentIds` takes the last mapping that leads to a known id, so
      // where an import and one of the state's own mappings both do, the latter wins.
      ids ??= findPresentIds(view, shared.document, [...documentImports, ...shared.documentMappings]);
      return ids;
    },
  };
}

/** Lets the mesh make its links; nothing when it does already. */
export async function startMesh(runtime: GroupRuntime): Promise<void> {
  if (runtime.isMeshStarted) return;
  await runtime.mesh.start();
  // Set only after `start` has resolved, so after a failure the next call tries again.
  runtime.isMeshStarted = true;
}

/** Resolves when all links have ended and nothing more is being stored. */
export async function closeRuntime({ mesh, node, presence }: GroupRuntime): Promise<void> {
  presence.close();
  await node.drain();
  try {
    // If this fails, the node is still drained and closed, and the error then reaches the caller.
    await mesh.close();
  } finally {
    // What came over them until then.
    await node.drain();
    node.close();
  }
}
