import { isSixDigits } from "@vantorel/protocol";
import { parseSecurePairingInvitationUrl, type SecurePairingInvitation } from "@vantorel/protocol/v2";

export type JoinTarget = { pairingCode: string } | { invitation: SecurePairingInvitation };

/** The device that the user wants to join: by six digits, with or without blanks, or by the link of a QR code. */
export function readJoinTarget(input: string, now: number): JoinTarget | null {
  const digits = input.replace(/\s/g, "");
  if (isSixDigits(digits)) return { pairingCode: digits };
  const invitation = parseSecurePairingInvitationUrl(input.trim(), now);
  return invitation && { invitation };
}
