/*
 * Covers how a relay starts, cleans up and closes, above all when something goes wrong on the way.
 * Some tests call a single function with a hand-made state, others run a relay on a real port.
 */
import { readdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { cleanUpRelay, ROOM_TTL_MS } from "../src/lifecycle/cleanup.js";
import { runAllSteps } from "../src/lifecycle/close.js";
import type { RelayState } from "../src/relayState.js";
import { createRoom } from "../src/rooms/createRoom.js";
import { createRelayServer } from "../src/server.js";
import { createFakeGateway } from "./support/fakeGateway.js";
import { startRelay } from "./support/relay.js";

test("closing goes on after a failure and reports the first one", async () => {
  const steps: string[] = [];
  // Makes a step that notes its name before it fails, so the list shows which steps ran and in
  // which order.
  const fail = (name: string) => async () => {
    steps.push(name);
    throw new Error(name);
  };
  await expect(runAllSteps([fail("first"), fail("second"), () => steps.push("store")])).rejects.toThrow(
    "first",
  );
  expect(steps).toEqual(["first", "second", "store"]);
});

test("a client that stays silent is dropped, one that answers pings stays", async () => {
  const relay = await startRelay({ peerHeartbeatMs: 20, peerTimeoutMs: 500 });
  const alive = await relay.join("alive");
  const silent = await relay.join("silent");
  // A paused socket reads nothing, so the pings go unanswered although the connection is still
  // open.
  silent.socket.pause();
  const counts = [];
  // The first client sees itself, then both, then itself alone again: 1, 2, 1. The last change
  // comes only when the silent one is dropped.
  for (let change = 0; change < 3; change++) counts.push((await alive.next("peers:updated")).peers.length);
  expect(counts).toEqual([1, 2, 1]);
  expect(alive.socket.readyState).toBe(alive.socket.OPEN);
  // Paused, it doesn't notice that the relay has dropped it, so it's ended by hand.
  silent.socket.terminate();
  await relay.close();
});

test("a room that is stored nowhere ends half an hour after its last client", () => {
  const now = 10_000_000;
  // One millisecond over the limit ends a room, exactly the limit doesn't.
  const rooms = new Map([
    ["111111", createRoom("111111", [], now - ROOM_TTL_MS - 1)],
    ["222222", createRoom("222222", [], now - ROOM_TTL_MS)],
  ]);
  const attempts = { http: new Map(), hello: new Map(), secureUpgrade: new Map() };
  const assets = { cleanUp() {} };
  // Has just the fields that the clean-up is given to work with here, hence the cast.
  const relay = { rooms, attempts, assets, options: { now: () => now } } as unknown as RelayState;
  // With a state file the rooms are stored, so both stay, even the one that is too old. The same
  // call without the file then removes it.
  cleanUpRelay({ ...relay, options: { ...relay.options, stateFile: "rooms.json" } });
  expect(rooms.size).toBe(2);
  cleanUpRelay(relay);
  expect([...rooms.keys()]).toEqual(["222222"]);
});

test("a start that fails leaves nothing running", async () => {
  const gateway = createFakeGateway();
  let isClosed = false;
  const createSecureGateway: typeof gateway.services.createSecureGateway = (options) => ({
    ...gateway.services.createSecureGateway(options),
    // Fails when the gateway already exists, so the failing start has something to close.
    initialize: () => Promise.reject(new Error("secure_gateway_identity_mismatch")),
    async close() {
      isClosed = true;
    },
  });
  const start = startRelay({ secureTransport: {} as never, services: { createSecureGateway } });
  await expect(start).rejects.toThrow("secure_gateway_identity_mismatch");
  // Checked right after the rejection: the gateway must be closed by the time the caller hears of
  // the failure.
  expect(isClosed).toBe(true);
});

test("a second relay on the same files fails at the port, before it touches one", async () => {
  const folder = await temporaryFolder();
  const stateFile = join(folder.path, "relay-state.json");
  const relay = await startRelay({ stateFile });
  // The first one may be writing this very file.
  const underWay = `${stateFile}.1.0123456789ab.tmp`;
  await writeFile(underWay, "");
  // Takes the port of the first relay, so that listening fails. The file must survive this.
  const second = createRelayServer(relay.port, { listenHost: "127.0.0.1", stateFile });
  await expect(second).rejects.toThrow("EADDRINUSE");
  expect(await readdir(folder.path)).toContain(basename(underWay));
  await relay.close();
  await folder.remove();
});
