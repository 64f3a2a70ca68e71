import { createHash, randomBytes, randomInt, scrypt } from "node:crypto";

const QR_SECRET_BYTES = 32;
const QR_SECRET_CHARACTERS = 43;

const LABEL = "vantorel pairing commitment v1\0";

/**
 * About 25 ms and 16 MiB for each guess. A commitment can't take longer at both ends of a pairing, and one
 * that took less would give a six-digit code away at once to whoever learns it.
 */
const CODE_COST = { N: 16_384, r: 8, p: 1 };

/** Six digits, never with a leading zero: people and forms drop those. */
export const generatePairingCode = (): string => String(randomInt(100_000, 1_000_000));

export const generateQrSecret = (): string => randomBytes(QR_SECRET_BYTES).toString("base64url");

/** A text that is equal for equal secrets. A long random secret can't be guessed and needs no stretching. */
export async function commitToSecret(secret: string): Promise<string> {
  if (secret.length >= QR_SECRET_CHARACTERS)
    return createHash("sha256").update(LABEL).update(secret).digest("base64url");
  return new Promise((resolve, reject) => {
    scrypt(secret, LABEL, 32, CODE_COST, (error, key) =>
      error ? reject(error) : resolve(key.toString("base64url")),
    );
  });
}
