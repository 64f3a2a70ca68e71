import type { VantorelNativeCrypto } from "../crypto/nativeCryptoTypes.js";

const CODES = 1_000_000;

/** A new six-digit code that isn't among the retired ones: who has seen one of those must not get in by it. */
export async function drawPairingCode(
  native: Pick<VantorelNativeCrypto, "generatePairingCode">,
  retired: ReadonlySet<string>,
  randomBytes: (count: number) => Uint8Array,
): Promise<string> {
  let code = await native.generatePairingCode();
  while (retired.has(code)) {
    const random = new DataView(Uint8Array.from(randomBytes(4)).buffer).getUint32(0);
    // From 1 to 999,999 further on: never the same code again.
    code = String((Number(code) + 1 + (random % (CODES - 1))) % CODES).padStart(6, "0");
  }
  return code;
}
