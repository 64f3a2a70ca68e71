import type { ClientMessage, RelayErrorCode } from "@vantorel/protocol";
import { findLocalDeviceId } from "../group/ownWindows.js";
import type { ApplicationConnection } from "../model/connection.js";
import type { RelayRoom, RoomConnection } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { sendError } from "../rooms/broadcast.js";
import { findOwnConnection } from "../rooms/members.js";

export type MessageOf<Type extends ClientMessage["type"]> = Extract<ClientMessage, { type: Type }>;

/** One message of an admitted client, as its handler sees it. */
export interface ClientRequest {
  readonly relay: RelayState;
  readonly connection: ApplicationConnection;
  readonly room: RelayRoom;
  readonly clientId: string;
}

/** The sender's entry in the room; undefined once another connection has taken it over. */
export const findSender = ({ room, clientId, connection }: ClientRequest): RoomConnection | undefined =>
  findOwnConnection(room, clientId, connection.socket);

export const isPrimarySender = (request: ClientRequest): boolean =>
  findSender(request)?.clientRole === "primary";

export const ONLY_MAIN_WINDOW_CONNECTS = "Group connection is available from the main desktop window.";

/** Whether the message comes from this computer's own main window. */
export function isLocalMainWindow(request: ClientRequest): boolean {
  const sender = findSender(request);
  return (
    sender?.clientRole === "primary" && sender.deviceId === findLocalDeviceId(request.relay, request.room)
  );
}

export const answerError = (
  { connection }: ClientRequest,
  message: string,
  code: RelayErrorCode = "invalid_message",
): void => sendError(connection.socket, code, message);
