/*
 * Checks that closing the desktop services waits for each of them: when the crypto service
 * rejects, the relay's slower close still finishes, and the failure comes back in a list instead
 * of as a rejection.
 */
import type { RelayServerHandle } from "@vantorel/relay";
import type { DesktopShell } from "@vantorel/shell";
import { expect, test } from "vitest";
import type { DesktopCryptoService } from "../../src/crypto/cryptoService.js";
import { DesktopServices } from "../../src/start/services.js";
import { plainStore } from "../support/secretStore.js";

test("a service that fails to close doesn't keep the relay from saving", async () => {
  const shell = { secrets: plainStore, userData: "/unused" } as DesktopShell;
  const services = new DesktopServices({
    shell,
    programFolder: "",
    relayPort: 0,
    runsWithoutRelay: true,
    mayForgetDevices: async () => false,
  });
  const failure = new Error("worker");
  let saved = false;
  services.desktopCryptoService = { close: () => Promise.reject(failure) } as DesktopCryptoService;
  const close = async () => {
    // The delay puts the save well after the rejection, so `saved` is true only if `close` didn't
    // settle at the first failure.
    await new Promise((done) => setTimeout(done, 20));
    saved = true;
  };
  services.relay = { close } as RelayServerHandle;
  expect(await services.close()).toEqual([failure]);
  expect(saved).toBe(true);
});
