import {
  createWindowEnvironment as createSealedEnvironment,
  type SessionEnvironment,
} from "../../src/sync/session/environment.js";

/** All of a page's own, but for the way to a relay that takes plain connections; its port stands in the address. */
export const createWindowEnvironment = (): SessionEnvironment => ({
  ...createSealedEnvironment(),
  loadIdentity: async () => ({
    version: 1,
    deviceCredential: "c".repeat(43),
    auxiliaryToken: "t".repeat(43),
  }),
  loadProfile: async () => ({}) as never,
  openSocket: () => new WebSocket(`ws://127.0.0.1:${new URLSearchParams(location.search).get("port")}/sync`),
});
