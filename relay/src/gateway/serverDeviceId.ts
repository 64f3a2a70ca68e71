import { digestToken } from "@vantorel/protocol/v2";

/** Keeps this digest apart from every other use of the credential. Phones know the result for good. */
const LABEL = "vantorel.server-device-id.v1";

/**
 * The id under which phones know this installation. It stands in QR codes and is told to whoever types six digits, so
 * it doesn't give the credential away.
 */
export const createServerDeviceId = (deviceCredential: string): string =>
  `relay-${digestToken(`${LABEL}\0${deviceCredential}`)}`;
