import { send } from "../rooms/broadcast.js";
import { answerError, type ClientRequest, findSender } from "./clientRequest.js";

/** The sender when it is the main client of the very device that its handshake proved. */
function findAuthenticatedPrimary(request: ClientRequest) {
  const sender = findSender(request);
  const isProven =
    sender?.clientRole === "primary" && request.connection.socket.secureDeviceId === sender.deviceId;
  return isProven ? sender : undefined;
}

/** What a paired device needs to take part in the group itself. */
export function sendGroupBootstrap(request: ClientRequest): void {
  const sender = findAuthenticatedPrimary(request);
  const bootstrap = sender && request.room.sharing?.bridge.bootstrapFor(sender.deviceId);
  if (bootstrap) send(sender.socket, { type: "group:bootstrap", ...bootstrap });
}

/** With these, phones of one group reach each other while the desktop is away. */
export function sendMobilePeers(request: ClientRequest) {
  const { relay, room } = request;
  const sender = findAuthenticatedPrimary(request);
  if (sender?.peer.deviceKind !== "mobile" || !relay.secureGateway)
    return answerError(request, "An authenticated phone is required.");
  const profiles = relay.secureGateway.mobilePeerProfiles(room.code, room.group, sender.deviceId);
  send(sender.socket, { type: "mobile:peers", profiles });
}
