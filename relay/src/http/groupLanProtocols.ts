import { isSecretToken } from "@vantorel/protocol/v2";

/** The token behind the prefix of the second of exactly two subprotocols; null when the first isn't `protocol`. */
function parseOffer(offered: readonly string[], protocol: string, prefix: string): string | null {
  const [first, second, ...others] = offered;
  const isWellFormed = first === protocol && second?.startsWith(prefix) && others.length === 0;
  return isWellFormed ? second!.slice(prefix.length) : null;
}

/** The link that a desktop of the group wants to open, or null. */
export function parseGroupLanSession(offered: readonly string[]): string | null {
  const id = parseOffer(offered, "vantorel.group-lan.v2", "session.");
  return isSecretToken(id) ? id : null;
}

/** The invitation with which another desktop wants to join the group, or null. */
export function parseGroupPairingLanInvitation(offered: readonly string[]): string | null {
  const id = parseOffer(offered, "vantorel.group-pairing.v1", "invitation.");
  return id?.startsWith("group_") && isSecretToken(id.slice("group_".length)) ? id : null;
}
