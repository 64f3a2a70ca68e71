import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SecretStore } from "@vantorel/shell";

/** A secret store with a real key, as an account on Linux has one. */
export function accountStore(key: Uint8Array = randomBytes(32)): SecretStore {
  return {
    accountBound: true,
    isEncryptionAvailable: () => true,
    encryptString(text) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", key, nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decryptString(sealed) {
      const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, 12));
      decipher.setAuthTag(sealed.subarray(12, 28));
      return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString("utf8");
    },
  };
}

/** A store whose ciphertext is the text itself, so that a test can choose the bytes on disk. */
export const plainStore: SecretStore = {
  accountBound: true,
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(text),
  decryptString: (sealed) => Buffer.from(sealed).toString("utf8"),
};
