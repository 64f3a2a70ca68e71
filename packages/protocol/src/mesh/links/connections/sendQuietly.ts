import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { MESH, type MeshLinkMessage } from "../../protocol.js";

type Fields<Message> = Message extends MeshLinkMessage ? Omit<Message, "protocol"> : never;

/** Sends a message whose loss harms nothing: it is said again, or the link has ended. */
export function sendQuietly(connection: GroupPeerConnection, message: Fields<MeshLinkMessage>): void {
  connection.send({ protocol: MESH, ...message }).catch(() => {});
}
