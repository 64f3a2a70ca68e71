import { isSecretToken } from "../identifiers.js";

/** Marks a socket between desktops as a reconnect of one group session. */
export const GROUP_LAN_PROTOCOL = "vantorel.group-lan.v2";
/** Marks a socket between desktops as an attempt to pair by one group invitation. */
export const GROUP_PAIRING_LAN_PROTOCOL = "vantorel.group-pairing.v1";

const SESSION = "session.";
const INVITATION = "invitation.";

/** Whether an invitation id is that of a desktop's group, which other desktops may pair with directly. */
export const isGroupPairingLanInvitation = (value: unknown): value is string =>
  typeof value === "string" && value.startsWith("group_") && isSecretToken(value.slice("group_".length));

/** The subprotocols of a group session's socket. Throws unless the session id has 43 characters. */
export function groupLanProtocols(sessionId: string): string[] {
  if (!isSecretToken(sessionId)) throw new Error("Invalid group LAN session.");
  return [GROUP_LAN_PROTOCOL, SESSION + sessionId];
}

/** The subprotocols of a socket that pairs by a group invitation. Throws for any other invitation id. */
export function groupPairingLanProtocols(invitationId: string): string[] {
  if (!isGroupPairingLanInvitation(invitationId)) throw new Error("Invalid group LAN invitation.");
  return [GROUP_PAIRING_LAN_PROTOCOL, INVITATION + invitationId];
}

function valueAfter(offered: readonly string[], protocol: string, prefix: string): string | null {
  const [first, second, ...more] = offered;
  if (first !== protocol || more.length > 0 || !second?.startsWith(prefix)) return null;
  return second.slice(prefix.length);
}

/** The session id that a socket's offered subprotocols name, or null. */
export function parseGroupLanSession(offered: readonly string[]): string | null {
  const sessionId = valueAfter(offered, GROUP_LAN_PROTOCOL, SESSION);
  return isSecretToken(sessionId) ? sessionId : null;
}

/** The group invitation id that a socket's offered subprotocols name, or null. */
export function parseGroupPairingLanInvitation(offered: readonly string[]): string | null {
  const invitationId = valueAfter(offered, GROUP_PAIRING_LAN_PROTOCOL, INVITATION);
  return isGroupPairingLanInvitation(invitationId) ? invitationId : null;
}
