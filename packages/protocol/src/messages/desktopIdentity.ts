import { isRecord } from "../values/primitives.js";

/** By what a device proves to its relay that it is the one from before. */
export const DEVICE_CREDENTIAL_PATTERN = /^[A-Za-z0-9_-]{32,256}$/;
export const AUXILIARY_TOKEN_PATTERN = /^[A-Za-z0-9_-]{32,128}$/;
export const DESKTOP_IDENTITY_VERSION = 1;

/** With what the windows of this desktop prove to the relay that they belong to it. The main process keeps it. */
export interface DesktopIdentity {
  version: typeof DESKTOP_IDENTITY_VERSION;
  deviceCredential: string;
  /** With it the main window vouches for the pin-board window. */
  auxiliaryToken: string;
}

/** The whole test of an identity; further keys are tolerated. */
export const isDesktopIdentity = (value: unknown): value is DesktopIdentity =>
  isRecord(value) &&
  value.version === DESKTOP_IDENTITY_VERSION &&
  typeof value.deviceCredential === "string" &&
  DEVICE_CREDENTIAL_PATTERN.test(value.deviceCredential) &&
  typeof value.auxiliaryToken === "string" &&
  AUXILIARY_TOKEN_PATTERN.test(value.auxiliaryToken);
