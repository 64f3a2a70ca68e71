import type { ClientRole, HelloMessage } from "@vantorel/protocol";
import { isLoopbackAddress } from "../model/addresses.js";
import { isPairingAttemptBlocked, recordFailedPairingAttempt } from "../model/attemptLimiter.js";
import type { ApplicationConnection } from "../model/connection.js";
import { type Refusal, refuse } from "../model/refusal.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { createRoom } from "../rooms/createRoom.js";
import { resolveAuthenticatedDesktopRoom } from "../rooms/members.js";
import { resolvePairingRoom } from "../rooms/pairingInvites.js";
import { schedulePersistence } from "../state/persistence.js";
import { PAIRING_UNAVAILABLE, PIN_BOARD_DEVICE_NAME } from "./helloRules.js";

/** Older windows name no role; the board is told by its name. */
export const resolveClientRole = (requested: ClientRole | undefined, deviceName: string): ClientRole =>
  requested ?? (deviceName === PIN_BOARD_DEVICE_NAME ? "auxiliary" : "primary");

/**
 * Finds the room that a hello leads to, or makes one for this computer's own main window. The connection points
 * at it from then on, also when a later step refuses the hello.
 */
export function resolveHelloRoom(
  relay: RelayState,
  connection: ApplicationConnection,
  hello: HelloMessage,
  role: ClientRole,
): RelayRoom | Refusal {
  const { rooms, pairingInvites, attempts, options } = relay;
  const now = options.now();
  const isOwnDesktop =
    role === "primary" && hello.deviceKind === "desktop" && isLoopbackAddress(connection.remoteAddress);

  const { securePairingHelloCode: pairingCode, securePairingDurableRoomCode: pairingRoom = "" } =
    connection.socket;
  // Who has just paired shows by which code: it leads into that invitation's room, and no other code into any.
  if (pairingCode !== undefined)
    connection.room = hello.code === pairingCode ? rooms.get(pairingRoom) : undefined;
  else
    connection.room =
      hello.deviceKind === "mobile"
        ? resolvePairingRoom(rooms, pairingInvites, hello.code, now)
        : rooms.get(hello.code);
  if (isOwnDesktop && hello.deviceId !== undefined && hello.deviceCredential !== undefined) {
    const found = resolveAuthenticatedDesktopRoom(
      rooms,
      connection.room,
      hello.deviceId,
      hello.deviceCredential,
    );
    if (found.conflict)
      return refuse(
        "device_already_connected",
        "Vantorel could not safely choose this computer’s existing group. Pairing was left unchanged.",
      );
    connection.room = found.room;
  }
  if (!connection.room && isOwnDesktop) {
    connection.room = createRoom(hello.code, hello.revokedDeviceIds ?? [], now);
    rooms.set(hello.code, connection.room);
    schedulePersistence(relay);
  }
  if (connection.room) return connection.room;
  recordFailedPairingAttempt(
    attempts.hello,
    connection.pairingAttemptKey,
    options.pairingAttemptWindowMs,
    now,
  );
  return PAIRING_UNAVAILABLE;
}

/** Whether this address has guessed too many codes of late; a correct one doesn't help it then. */
export const isHelloBlocked = (
  { attempts, options }: RelayState,
  { pairingAttemptKey }: ApplicationConnection,
): boolean =>
  isPairingAttemptBlocked(
    attempts.hello,
    pairingAttemptKey,
    options.pairingAttemptLimit,
    options.pairingAttemptWindowMs,
    options.now(),
  );
