import { errorTreeContainsCode } from "../errors.js";
import { MANUAL_PAIRING_BUSY_CLOSE } from "../invitation/manualControls.js";
import type { EnvelopeInboxRules } from "../wire/envelopeInbox.js";
import { createEnvelopeInbox } from "../wire/envelopeInbox.js";
import { startHandshakeTimer } from "./handshake.js";
import { pair } from "./pair.js";
import { reconnect } from "./reconnect.js";
import type { RouteSocket } from "./routeSocket.js";
import { type ListenerRoute, type ListenerState, report } from "./state.js";

const INBOX_RULES: EnvelopeInboxRules = {
  maxWaiting: 256,
  /** A message may have twice as many records as may wait. */
  pauseAt: 128,
  codes: {
    closed: "secure_listener_closed",
    invalid: "invalid_secure_listener_frame",
    timeout: "secure_listener_handshake_timeout",
    busy: "concurrent_secure_listener_read",
  },
};

/**
 * Lets whoever speaks on the socket come in, and stays with them until the socket closes. A socket at the cloud relay
 * may wait for that without limit; who has called this computer has to speak at once.
 */
export async function serveRoute(
  state: ListenerState,
  socket: RouteSocket,
  transport: ListenerRoute["transport"],
  entrance: ListenerRoute["entrance"],
): Promise<void> {
  const route: ListenerRoute = {
    socket,
    inbox: createEnvelopeInbox(socket, INBOX_RULES),
    transport,
    entrance,
  };
  state.routes.add(route);
  if (transport === "lan") startHandshakeTimer(state, route);
  try {
    await ("invitationId" in entrance ? pair(state, route, entrance) : reconnect(state, route, entrance));
  } catch (error) {
    if (!socket.isStopped) report(state, "secure_listener_connection_failed", error);
    if (errorTreeContainsCode(error, INBOX_RULES.codes.invalid)) socket.close(4403, "Invalid secure frame");
    if (errorTreeContainsCode(error, "manual_pairing_busy"))
      socket.close(MANUAL_PAIRING_BUSY_CLOSE, "Another device is connecting");
  } finally {
    state.routes.delete(route);
    clearTimeout(route.timer);
    socket.close();
    route.inbox.dispose();
    route.session?.close().catch(() => {});
  }
}
