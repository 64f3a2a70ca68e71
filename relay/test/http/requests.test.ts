/*
 * Starts a real relay for each test and talks to it over HTTP, WebSocket upgrades and bare TCP
 * sockets. The tests cover what is refused, with which status and in which order the checks take
 * effect: origin, path, limits on attempts and on open handshakes. Every test puts its relay into
 * the shared variable, which is closed after it. Limits are set low and the clock is replaced
 * where a test has to reach them quickly.
 */
import { once } from "node:events";
import { request } from "node:http";
import { connect } from "node:net";
import { afterEach, expect, test } from "vitest";
import type { RelayServerOptions } from "../../src/model/options.js";
import { RELEASE_RELAY_TRANSPORT_POLICY } from "../../src/model/transportPolicy.js";
import { startRelay, TestClient, type TestRelay } from "../support/relay.js";

const RELEASE: RelayServerOptions = {
  transportPolicy: RELEASE_RELAY_TRANSPORT_POLICY,
  publicRelayUrl: "ws://127.0.0.1:8787/sync/v2",
  stableRelayUrl: "ws://127.0.0.1:8787/sync/v2",
};

let relay: TestRelay;
// Runs after a test that has closed its relay itself too, so close has to bear a second call.
afterEach(() => relay.close());

/**
 * Reads the port at the time of the call, so the relay must have been started before.
 */
const get = (path: string, init?: RequestInit) => fetch(`http://127.0.0.1:${relay.port}${path}`, init);

/** The answer to an upgrade that the relay refuses, or to a raw request. */
const upgrade = (path: string, headers: Record<string, string> = {}, localAddress?: string) =>
  new Promise<{ status: number | undefined; retryAfter?: string; socket?: { destroy(): void } }>(
    (resolve) => {
      const sent = request({
        port: relay.port,
        localAddress,
        path,
        agent: false,
        headers: {
          Connection: "Upgrade",
          Upgrade: "websocket",
          "Sec-WebSocket-Key": "dGhlIHNhbXBsZSBub25jZQ==",
          "Sec-WebSocket-Version": "13",
          ...headers,
        },
      });
      // An accepted socket is handed over open. It goes on taking up a place at the relay until
      // somebody closes it.
      sent.on("upgrade", (_, socket) => resolve({ status: 101, socket }));
      sent.on("response", (response) => {
        // The body is thrown away, but has to be read for the response to end.
        response.resume();
        resolve({ status: response.statusCode, retryAfter: response.headers["retry-after"] });
      });
      sent.end();
    },
  );

test("a packaged relay answers plain HTTP with 426 and nothing else", async () => {
  relay = await startRelay(RELEASE);
  for (const [path, method] of [
    ["/health", "GET"],
    ["/api/pair?code=123456", "OPTIONS"],
    ["/anything", "PUT"],
  ] as const) {
    const response = await get(path, { method });
    expect([response.status, response.statusText, await response.text()]).toEqual([
      426,
      "Upgrade Required",
      "",
    ]);
    expect(response.headers.get("cache-control")).toBe("no-store");
    expect(response.headers.get("x-frame-options")).toBe("DENY");
    // Even the OPTIONS request gets no headers that would let a page of another origin in.
    expect(response.headers.get("access-control-allow-methods")).toBeNull();
  }
  expect(await upgrade("/sync")).toMatchObject({ status: 426 });
});

test("a development relay tells its addresses, with the port that was bound", async () => {
  relay = await startRelay();
  expect(await (await get("/health")).json()).toEqual({ ok: true });
  const { publicRelayUrl, stableRelayUrl } = (await (await get("/api/info")).json()) as Record<
    string,
    string
  >;
  // The addresses have to name the port in use, which is known only once the relay listens.
  for (const url of [publicRelayUrl, stableRelayUrl]) expect(url).toMatch(new RegExp(`:${relay.port}/sync$`));
  // The path is compared together with its query, so a known path with a query is an unknown one.
  expect((await get("/health?probe=1")).status).toBe(404);
  expect((await get("//")).status).toBe(400);
});

test("pages of strangers are refused before anything else", async () => {
  relay = await startRelay();
  // The origin is checked before OPTIONS is answered: the stranger gets 403, where the relay's own
  // page gets 204 and its origin back.
  const stranger = await get("/health", { method: "OPTIONS", headers: { Origin: "https://evil.example" } });
  expect([stranger.status, await stranger.json()]).toEqual([403, { error: "Forbidden" }]);
  expect(await upgrade("/sync", { Origin: "https://evil.example" })).toMatchObject({ status: 403 });
  const own = await get("/health", { method: "OPTIONS", headers: { Origin: "vantorel-app://app" } });
  expect([own.status, own.headers.get("access-control-allow-origin")]).toEqual([204, "vantorel-app://app"]);
});

test("guessing pairing codes is stopped, for correct ones too, until the window has passed", async () => {
  // The relay takes its time from here, so the test can pass a minute without waiting.
  let now = 1_000_000;
  relay = await startRelay({ now: () => now, pairingAttemptLimit: 3 });
  // Opens the room 123456, without which there would be no correct code to probe.
  await relay.join("one");
  const probe = async (code: string) => {
    const response = await get(`/api/pair?code=${code}`);
    return [response.status, response.headers.get("retry-after")];
  };
  expect(await probe("123456")).toEqual([200, null]);
  // Three wrong codes fit the limit of three, so the correct probe before them hasn't used up an
  // attempt. The code of five digits counts like the others, or the next probe would still get
  // through.
  for (const code of ["12345", "654321", "654322"]) expect(await probe(code)).toEqual([404, null]);
  expect(await probe("123456")).toEqual([429, "60"]);
  // Exactly the 60 seconds that the refusal named are enough.
  now += 60_000;
  expect(await probe("123456")).toEqual([200, null]);
});

// The query makes the path unknown, while the dots are resolved before the comparison.
test.each([
  ["/other", 404],
  ["/sync/v2?x=1", 404],
  ["/sync/../sync/v2", 101],
])("an upgrade to %s gets %i", async (path, status) => {
  relay = await startRelay();
  expect(await upgrade(path)).toMatchObject({ status });
});

test("secure sockets that say nothing can't be piled up", async () => {
  // The gateway leaves the socket alone, as while it waits for a handshake.
  const gateway = { initialize: async () => {}, accept() {}, close: async () => {} };
  relay = await startRelay({
    maxPendingV2HandshakesPerIp: 2,
    v2HandshakeAttemptLimit: 5,
    secureTransport: {} as never,
    services: { createSecureGateway: () => gateway as never },
  });
  // These two take both places for handshakes that are under way. The third is refused without a
  // time to retry, since a place may come free at any moment.
  const first = await TestClient.connect(relay.port, "/sync/v2");
  await TestClient.connect(relay.port, "/sync/v2");
  expect(await upgrade("/sync/v2")).toEqual({ status: 429, retryAfter: undefined });
  // The first frame ends the silence and frees a place, which one of the polled upgrades then
  // gets.
  first.send("first frame");
  await expect.poll(async () => (await upgrade("/sync/v2")).status).toBe(101);
  // Once the five attempts are used up the refusal is of the other kind, and names the seconds to
  // wait.
  await expect.poll(async () => upgrade("/sync/v2")).toEqual({ status: 429, retryAfter: "60" });
});

test("neither a stranger's page, a crowd in the network nor another account keeps this computer's windows out", async () => {
  const gateway = { initialize: async () => {}, accept() {}, close: async () => {} };
  relay = await startRelay({
    maxPendingV2HandshakesGlobal: 1,
    v2HandshakeAttemptLimit: 2,
    secureTransport: { localBootstrap: { sessionId: "session" } } as never,
    services: { createSecureGateway: () => gateway as never },
  });
  // Three refusals with a limit of two attempts: if they counted, the upgrade from this address
  // further down would get 429.
  for (let count = 0; count < 3; count++)
    expect(await upgrade("/sync/v2", { Origin: "https://evil.example" })).toMatchObject({ status: 403 });
  // Other loopback addresses stand in for other computers. The first takes the single global
  // place, so the second finds the relay full.
  expect(await upgrade("/sync/v2", {}, "127.0.0.2")).toMatchObject({ status: 101 });
  expect(await upgrade("/sync/v2", {}, "127.0.0.3")).toMatchObject({ status: 503 });
  expect(await upgrade("/sync/v2")).toMatchObject({ status: 101 });
  // The loop has no body: it repeats upgrades until this address has used up its attempts.
  while ((await upgrade("/sync/v2")).status !== 429);
  const offer = (name: string) => upgrade("/sync/v2", { "Sec-WebSocket-Protocol": name });
  // With the attempts used up, only the name that contains the session id of the bootstrap still
  // opens the door. A guessed one is treated like no name at all.
  expect(await offer("vantorel.window.guessed")).toMatchObject({ status: 429 });
  expect(await offer("vantorel.window.session")).toMatchObject({ status: 101 });
});

test("who is refused can't keep the connection by never closing it", async () => {
  relay = await startRelay(RELEASE);
  // Half open means that this end stays open when the relay ends its side, as a client would that
  // never closes.
  const stubborn = connect({ port: relay.port, host: "127.0.0.1", allowHalfOpen: true });
  // Writing to a connection that was reset raises an error, which would end the test without a
  // listener. Reading on is needed for the end event to come.
  stubborn.on("error", () => {}).resume();
  stubborn.write("GET /sync HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  await once(stubborn, "end");
  // Writing to a connection that the other side has given up ends it.
  const isEnded = () => {
    stubborn.write("x");
    return stubborn.destroyed;
  };
  await expect.poll(isEnded).toBe(true);
});

test("a relay without a gateway takes no secure client, and links of the group need a group", async () => {
  relay = await startRelay();
  // The upgrade itself succeeds, and the reason arrives as a close code, which a WebSocket client
  // can read.
  const client = await TestClient.connect(relay.port, "/sync/v2");
  expect(await client.closed).toEqual({ code: 1013, reason: "Secure transport unavailable" });
  const offer = `vantorel.group-lan.v2, session.${"s".repeat(43)}`;
  const { status, socket } = await upgrade("/sync/v2", { "Sec-WebSocket-Protocol": offer });
  expect(status).toBe(101);
  // This is a bare socket with no client that would answer a close, so the test ends it itself.
  socket?.destroy();
});

test("a relay that should be secure doesn't start without the key that its phones know", async () => {
  // The start under test fails and so returns nothing to close. This relay gives the shared
  // variable a fresh value for the clean-up.
  relay = await startRelay();
  const secureTransport = { native: { status: async () => ({ available: false }) } } as never;
  await expect(startRelay({ secureTransport })).rejects.toThrow("secure_gateway_identity_mismatch");
});

test("idle connections don't hold up the close", async () => {
  relay = await startRelay();
  // Connects and sends no byte, while the request below leaves a connection open after its answer.
  // Close must wait for neither.
  const silent = connect(relay.port, "127.0.0.1");
  await new Promise((resolve) => silent.once("connect", resolve));
  await get("/health", { keepalive: true });
  const start = performance.now();
  await relay.close();
  expect(performance.now() - start).toBeLessThan(4000); // after five seconds they end by themselves
});
