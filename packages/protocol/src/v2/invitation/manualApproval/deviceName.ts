import { isBoundedText } from "../../../values/primitives.js";
import { secureError } from "../../errors.js";

const MAX_DEVICE_NAME_LENGTH = 40;

/** What a device without a name of its own is called. */
export const UNNAMED_DEVICE = "Vantorel device";

/** The name as it is shown, without blanks at its ends. Throws for one that is empty, too long or unprintable. */
export function manualPairingDeviceName(value: unknown): string {
  const name = typeof value === "string" ? value.trim() : "";
  // The untrimmed text is tested too: a tab at either end is no blank.
  if (!isBoundedText(name, MAX_DEVICE_NAME_LENGTH) || !isBoundedText(value, Number.POSITIVE_INFINITY))
    throw secureError("invalid_manual_pairing_device_name");
  return name;
}
