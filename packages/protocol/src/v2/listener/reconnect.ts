/*
 * Lets a computer that is already enrolled come back without an invitation. The first frame must
 * be a reconnect request for the enrolment's session id, which doubles as the route id. The
 * handshake is then answered against the stored fingerprint, and the enrolment is checked once
 * more before the connection takes over the route.
 */
import { secureError } from "../errors.js";
import { answerReconnect } from "../handshakes/answer.js";
import type { SecureReconnectFrame } from "../handshakes/reconnect/frames.js";
import { createSecureReconnectTranscript } from "../handshakes/reconnect/transcript.js";
import { SecureJsonSession } from "../records/secureSession.js";
import { sendReconnectFrame } from "../wire/wireEnvelope.js";
import { runConnection } from "./connection.js";
import { nextCaller, nextFrame } from "./handshake.js";
import type { ListenerRoute, ListenerState } from "./state.js";
import type { SecureListenerEnrollment } from "./types.js";

/** Lets an enrolled computer prove that it is the one, and carries its connection. */
export async function reconnect(
  state: ListenerState,
  route: ListenerRoute,
  enrollment: SecureListenerEnrollment,
): Promise<void> {
  const { profile } = enrollment;
  const { sessionId: routeId, localDeviceId, remoteDeviceId, groupEpoch } = profile;
  const { native, createMessageId } = state.options;
  const first = await nextCaller(state, route);
  // The first envelope comes straight from the inbox without the checks of nextFrame, so kind,
  // route and type are tested here.
  if (
    first.kind !== "reconnect" ||
    first.routeId !== routeId ||
    first.payload.type !== "reconnect.noise.request"
  )
    throw secureError("invalid_secure_listener_reconnect");
  // The profile is this desktop's half, so its remote device is the initiator and its local device
  // the responder.
  const channel = await answerReconnect(
    native,
    createSecureReconnectTranscript({
      sessionId: routeId,
      initiatorDeviceId: remoteDeviceId,
      responderDeviceId: localDeviceId,
      groupEpoch,
    }),
    profile.remoteFingerprintBase64,
    first.payload,
    {
      send: (frame: SecureReconnectFrame) => sendReconnectFrame(route.socket, routeId, frame),
      receive: () => nextFrame(state, route, "reconnect", routeId),
    },
  );
  const session = new SecureJsonSession(channel, createMessageId);
  route.session = session;
  // The peer may have been removed or enrolled anew during the handshake. Comparing the object,
  // not just the key, catches both. Nothing is awaited from here until runConnection sets the
  // route's connection, by which removePeer can then find it.
  if (state.isClosed || state.enrolled.get(routeId) !== enrollment)
    throw secureError("secure_listener_peer_removed");
  // The timer began with the first frame and would otherwise close the running connection.
  clearTimeout(route.timer);
  await runConnection(state, route, {
    routeId,
    session,
    profile,
    greeting: { type: "secure.ready", protocol: 2 },
    freshPairing: false,
    manualPairing: false,
  });
}
