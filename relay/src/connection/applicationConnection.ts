import { setImmediate } from "node:timers/promises";
import { isClientMessage, SerialQueue, trustPins } from "@vantorel/protocol";
import { prepareSandboxFromWindow } from "../group/sandbox.js";
import { dispatchClientMessage } from "../messages/dispatch.js";
import { type ApplicationSocket, MESSAGE_OVERHEAD_BYTES, SOCKET_OPEN } from "../model/applicationSocket.js";
import { getPairingAttemptKey } from "../model/attemptLimiter.js";
import type { ApplicationConnection } from "../model/connection.js";
import { findEncodedDocument } from "../model/encodedDocument.js";
import type { ApplicationRequest } from "../model/secureGateway.js";
import type { RelayState } from "../relayState.js";
import { send, sendError } from "../rooms/broadcast.js";
import { findOwnConnection } from "../rooms/members.js";
import { readShared } from "../rooms/outbox.js";
import { cleanUpClosedConnection } from "./closeCleanUp.js";
import { admitHello } from "./hello.js";
import { hasBoundedHelloIdentifiers } from "./helloRules.js";
import { readMessage } from "./readMessage.js";

/** Before the first keep-alive probe of an idle TCP connection. */
const TCP_KEEP_ALIVE_DELAY_MS = 30_000;

/** What one client may have sent ahead of the relay: two of the largest messages. Above that it has to wait. */
const MAX_UNHANDLED_BYTES = 32 * 1024 * 1024;

/**
 * How long the messages of one client are handled in a row. What others have sent meanwhile is only read when the event
 * loop comes round.
 */
const MAX_TURN_MS = 5;

/** Serves one client from its first message to its end, whichever way its socket came. */
export function handleApplicationConnection(
  relay: RelayState,
  socket: ApplicationSocket,
  request: ApplicationRequest,
): void {
  const { remoteAddress } = request.socket;
  const connection: ApplicationConnection = {
    socket,
    remoteAddress,
    // All that come through the cloud relay have one address, and none may lock the others out.
    pairingAttemptKey: socket.secureDeviceId ?? getPairingAttemptKey(remoteAddress),
    helloTimer: setTimeout(() => {
      if (connection.clientId === undefined && socket.readyState === SOCKET_OPEN)
        socket.close(4408, "Hello required");
    }, relay.options.helloTimeoutMs).unref(),
  };

  socket.transport = request.socket;
  socket.readText = (data, parse) => readInRoom(connection, data, parse);
  const messages = new SerialQueue();
  let unhandledBytes = 0;
  let handlingMs = 0;
  socket.on("message", (data, _isBinary, value) => {
    const size = data.length + MESSAGE_OVERHEAD_BYTES;
    unhandledBytes += size;
    if (unhandledBytes > MAX_UNHANDLED_BYTES) socket.pause();
    void messages.run(async () => {
      if (handlingMs > MAX_TURN_MS) {
        await setImmediate();
        handlingMs = 0;
      }
      const startedAt = performance.now();
      await handleInTurn(relay, connection, data, value);
      handlingMs += performance.now() - startedAt;
      const isHeldBack = unhandledBytes > MAX_UNHANDLED_BYTES;
      unhandledBytes -= size;
      if (isHeldBack && unhandledBytes <= MAX_UNHANDLED_BYTES) socket.resume();
    });
  });
  socket.on("close", () => {
    cleanUpClosedConnection(relay, connection).catch(() => {});
  });
  socket.on("pong", () => markAsSeen(relay, connection));
  socket.on("error", () => {});
  request.socket.setKeepAlive(true, TCP_KEEP_ALIVE_DELAY_MS);
}

/** What the client sends comes mostly from the room. */
const readInRoom = ({ room }: ApplicationConnection, data: Buffer, parse: (text: Buffer) => unknown) =>
  readMessage(data, parse, room && findEncodedDocument(room));

/** Never rejects: a failure is told to the client, and the next message is handled as usual. */
async function handleInTurn(
  relay: RelayState,
  connection: ApplicationConnection,
  data: Buffer,
  known: unknown,
): Promise<void> {
  try {
    const handle = () => handleMessage(relay, connection, data, known);
    await (relay.options.groupSync ? relay.group.applicationQueue.run(handle) : handle());
  } catch (error) {
    console.warn("Vantorel could not handle a message:", error);
    // The cause may hold what others wrote, so the client learns only that nothing happened.
    sendError(
      connection.socket,
      "invalid_message",
      "Vantorel could not safely process that request. No pairing data was changed.",
    );
  }
}

async function handleMessage(
  relay: RelayState,
  connection: ApplicationConnection,
  data: Buffer,
  known: unknown,
): Promise<void> {
  const { socket } = connection;
  const refuse = (message: string) => sendError(socket, "invalid_message", message);

  let value = known;
  try {
    if (known === undefined) value = readInRoom(connection, data, (text) => JSON.parse(text.toString()));
  } catch {
    return refuse("Message is not valid JSON.");
  }
  try {
    value = readShared(socket, value);
  } catch {
    // The next connection begins with whole documents.
    return socket.close(4400, "Unknown document");
  }
  const type = (value as { type?: unknown } | null)?.type;
  if (type === "hello" && connection.clientId !== undefined) {
    refuse("This connection is already authenticated.");
    return socket.close(4409, "Already authenticated");
  }
  if (type === "sandbox:pairing:prepare")
    return prepareSandboxFromWindow(relay, connection, value as Record<string, unknown>);
  if (!isClientMessage(value, trustPins(connection.room?.document.pins)))
    return refuse("Unknown message type.");

  const code = connection.room?.code ?? (value.type === "hello" ? findRoomCode(relay, value.code) : "");
  await relay.roomMutationBarriers.get(code);

  if (value.type === "hello") {
    if (!hasBoundedHelloIdentifiers(value)) return refuse("Pairing identity is invalid.");
    if (socket.secureDeviceId !== undefined && value.deviceId !== socket.secureDeviceId) {
      refuse("The encrypted device identity does not match this session.");
      return socket.close(4403, "Secure identity mismatch");
    }
    return admitHello(relay, connection, value);
  }
  markAsSeen(relay, connection);
  if (value.type === "ping") return send(socket, { type: "pong" });
  return dispatchClientMessage(relay, connection, value);
}

/** The room that a hello's code leads to, as far as that is known before its admission. */
const findRoomCode = ({ rooms, pairingInvites }: RelayState, code: string): string =>
  rooms.has(code) ? code : (pairingInvites.get(code)?.roomCode ?? "");

function markAsSeen(relay: RelayState, { room, clientId, socket }: ApplicationConnection): void {
  const client = findOwnConnection(room, clientId, socket);
  if (client) client.lastSeenAt = relay.options.now();
}
