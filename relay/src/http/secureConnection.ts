import type { IncomingMessage } from "node:http";

import { parseGroupLanSession, parseGroupPairingLanInvitation } from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { GroupMesh } from "../model/group.js";
import type { RelayState } from "../relayState.js";
import { singleHeader } from "./origins.js";

/**
 * Passes a socket of "/sync/v2" on: links between desktops of one group to the mesh, told by their subprotocols,
 * everything else to the secure gateway.
 */
export function handleSecureV2Connection(relay: RelayState, socket: WebSocket, request: IncomingMessage) {
  // The close that follows an error is what counts, and whoever takes the socket listens for it.
  socket.on("error", () => {});
  const offered = (singleHeader(request, "sec-websocket-protocol") ?? "")
    .split(",")
    .map((name) => name.trim());

  const offerToMesh = (id: string | null, accept: (mesh: GroupMesh, id: string) => boolean) => {
    const mesh = relay.group.bridge?.mesh;
    if (id === null || !mesh || !accept(mesh, id)) socket.close(4403, "Secure handshake failed");
  };
  if (offered.some((name) => name.startsWith("vantorel.group-pairing.")))
    return offerToMesh(parseGroupPairingLanInvitation(offered), (mesh, invitationId) =>
      mesh.acceptPairingLanSocket(invitationId, socket),
    );
  if (offered.some((name) => name.startsWith("vantorel.group-lan.")))
    return offerToMesh(parseGroupLanSession(offered), (mesh, linkId) => mesh.acceptLanSocket(linkId, socket));

  if (relay.secureGateway) relay.secureGateway.accept(socket, request);
  else socket.close(1013, "Secure transport unavailable");
}
