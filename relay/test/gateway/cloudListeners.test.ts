import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { createCloudListeners, type SecurePeerRecord } from "@vantorel/protocol/v2";
import { expect, test, vi } from "vitest";
import { createCloudListenerRules, keepPeerReachable } from "../../src/gateway/cloudListeners.js";
import { beginGatewayShutdown } from "../../src/gateway/shutdown.js";
import { createGatewayState } from "../../src/gateway/state.js";
import type { SecureGatewayOptions } from "../../src/model/secureGateway.js";

const token = (letter: string) => letter.repeat(43);

test("a computer that starts before its network asks the cloud relay again, ever less often, until it quits", async () => {
  let calls = 0;
  const network = createServer((socket) => {
    calls++;
    socket.destroy();
  }).listen(0, "127.0.0.1");
  await once(network, "listening");
  const { port } = network.address() as AddressInfo;
  const peer: SecurePeerRecord = {
    deviceId: "phone-0123456789",
    fingerprintBase64: "AAAAAAAAAAAAAAAAAAAAAA==",
    groupEpoch: 0,
    session: token("s"),
    access: token("a"),
    peer: "p".repeat(22),
    listenerRemovalSecret: token("r"),
    lanUrls: [],
    createdAt: 1,
  };
  const options = { cloudRelayUrl: `wss://127.0.0.1:${port}/v2/connect` } as SecureGatewayOptions;
  const state = createGatewayState(options, (state) =>
    createCloudListeners(createCloudListenerRules(state, () => {})),
  );
  state.peers.set(peer.session, peer);

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  let planned: unknown;
  /** Until the call that was due has failed and the next one is planned. */
  const untilPlanned = async () => {
    while (state.registrationTimers.get(peer.session) === planned)
      await new Promise((resolve) => setImmediate(resolve));
    planned = state.registrationTimers.get(peer.session);
  };
  try {
    keepPeerReachable(state, peer);
    await untilPlanned();
    for (const pauseMs of [30_000, 60_000, 120_000]) {
      const before = calls;
      vi.advanceTimersByTime(pauseMs - 1);
      expect(state.registrationTimers.get(peer.session)).toBe(planned);
      vi.advanceTimersByTime(1);
      await untilPlanned();
      expect(calls).toBe(before + 1);
    }
    beginGatewayShutdown(state, 1001, "Gateway closing");
    expect(state.registrationTimers.size).toBe(0);
  } finally {
    vi.useRealTimers();
    network.close();
  }
});
