/*
 * Turns a stored checkpoint and journal into a running bridge, in which the sync node, the peer
 * list, presence and the mesh call each other through closures. The node announces each new state
 * to `followGroup`, which lets the mesh reconcile first and then mirrors the group into the room
 * unless the bridge is busy. `read` and `bridge` are constants assigned only after these parts are
 * built, so a callback that reaches for them earlier throws a ReferenceError. `bridge.isClosing`
 * is looked up at the time of a call, which is how one flag silences callbacks handed out long
 * before.
 */
import { randomBytes } from "node:crypto";
import { createGroupPresence, GroupSyncNode, type GroupSyncState } from "@vantorel/protocol/group";
import type { MeshFetch } from "@vantorel/protocol/mesh";
import {
  assertSandboxRelayEndpointAllowed,
  createSandboxRelayFetch,
  MAX_SECURE_WIRE_FRAME_BYTES,
  sandboxRelayPairingRequired,
} from "@vantorel/protocol/v2";
import { WebSocket } from "ws";
import { getLanAddresses } from "../model/addresses.js";
import type { BridgeContext, BridgeState, SharedContent, StoredGroup } from "./bridgeState.js";
import type { GroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId } from "./identifiers.js";
import { keepLeftOut, mirrorGroup } from "./mirrorGroup.js";
import { GroupPeers } from "./peers.js";
import { findPresentIds, type PresentIds } from "./roomContent.js";

/**
 * Opens a stored group, without any connection yet; the room follows it as soon as the bridge isn't busy. Throws when the mesh
 * can't work with what was stored.
 */
export function openGroup(context: BridgeContext, { checkpoint, journal }: StoredGroup): BridgeState {
  const { callbacks, files, local, now, options, parts, room } = context;
  const { environment, relayUrl } = options;
  const localDeviceId = local.deviceId;
  const isQuarantined = sandboxRelayPairingRequired(environment, relayUrl, journal);
  const whileOpen =
    <Values extends unknown[]>(callback: ((...values: Values) => void) | undefined) =>
    (...values: Values): void => {
      if (!bridge.isClosing) callback?.(...values);
    };
  const onError = whileOpen(callbacks.onError);

  const peers = new GroupPeers(() => read().view.group.members, callbacks.onPeers);
  // Only the state is replaced: device id, room code and document imports stay as they were in the
  // checkpoint at opening.
  const persist = (state: GroupSyncState, isFromRoom?: boolean) =>
    files.follow({ ...checkpoint, state }, isFromRoom);
  const node = new GroupSyncNode({
    initialState: checkpoint.state,
    localDeviceId,
    createId: createFreshId,
    now,
    persist: (state) => persist(state),
    whenSafe: () => files.whenSafe(),
    onState: whileOpen(() => followGroup(bridge)),
    onPresentationChange: whileOpen(callbacks.onPresentationChange),
    onError,
    // A closing bridge answers false, the same as `keepLeftOut` does while the room is busy, and
    // leaves the room untouched.
    keepLeftOut: (notes, history) => !bridge.isClosing && keepLeftOut(bridge, notes, history),
  });
  const presence = createGroupPresence({
    session: createFreshId(),
    // Judged by the control state of the moment, so a link that is still open is refused once its
    // member is removed or enrolled anew.
    admitted: (connection) => !bridge.isClosing && peers.isAdmitted(connection, node.shared.control, local),
    onPresence: (deviceId, state) => peers.notePresence(deviceId, state),
  });
  const mesh = parts.createMesh({
    node,
    native: options.native,
    localDeviceId,
    roomCode: room.code,
    relayUrl,
    // Members of a group that this environment must not reach don't get in either.
    lanUrls: isQuarantined ? undefined : options.lanUrls,
    findNetwork: () => getLanAddresses().join(),
    createRawSocket(url, protocols = []) {
      // Comes before the constructor, which begins to connect at once: when this throws, no socket
      // exists.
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
    onPaired: whileOpen(callbacks.onPaired),
    onPairingStarted: whileOpen(callbacks.onPairingStarted),
    onPairingEnded: whileOpen(callbacks.onPairingEnded),
    onManualPairingWaiting: whileOpen(callbacks.onManualPairingWaiting),
    onManualPairingCodeChanged: whileOpen(callbacks.onManualPairingCodeChanged),
    onTransportChange: whileOpen(options.onTransportChange),
    onConnection(connection, isOnline) {
      // Must precede `attach`: `isAdmitted` looks the link up in `peers` and refuses one that
      // isn't noted there.
      peers.noteConnection(connection, isOnline, node.shared.control);
      if (isOnline) presence.attach(connection);
      else presence.detach(connection);
      callbacks.onConnection(connection, isOnline);
    },
    onSilence: (connection, isSilent) => peers.noteSilence(connection, isSilent),
  });

  let last: { state: GroupSyncState; content: SharedContent } | undefined;
  const read = (): SharedContent => {
    const state = node.shared;
    // Compared by identity, so two reads without a change between them return the same object.
    // `mirrorGroup` relies on this when it tests `bridge.shown === shown` to see that nothing is
    // new.
    if (last?.state !== state) last = { state, content: readContent(node, checkpoint) };
    return last.content;
  };
  const bridge: BridgeState = {
    ...context,
    checkpoint,
    isQuarantined,
    node,
    mesh,
    presence,
    peers,
    isMeshStarted: false,
    persistRoomChange: (state) => persist(state, true),
    read,
    shown: read(),
    busy: 1, // until it starts
    isClosing: false,
  };
  return bridge;
}

function readContent(node: GroupSyncNode, { documentImports = [] }: GroupSyncCheckpoint): SharedContent {
  // Taken once here, so ids that are worked out later still belong to this view, even if the node
  // has moved on.
  const { shared, sharedView: view } = node;
  let ids: PresentIds | undefined;
  return {
    view,
    observed: node.observe(),
    // Most states never need them.
    get ids() {
      ids ??= findPresentIds(view, shared.document, [...documentImports, ...shared.documentMappings]);
      return ids;
    },
  };
}

function followGroup(bridge: BridgeState): void {
  const { busy, callbacks, isMeshStarted, mesh } = bridge;
  try {
    if (isMeshStarted) mesh.reconcileNodeChange();
    // With `busy` at 1, as after opening, the change isn't lost: it stays in the node, and the
    // next `mirrorGroup` reads the state of that time.
    if (busy === 0) mirrorGroup(bridge);
  } catch (error) {
    // The state is stored, and the others must get it whatever becomes of this room.
    callbacks.onError(error);
  }
}
