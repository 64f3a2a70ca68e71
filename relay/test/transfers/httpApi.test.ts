/*
 * Puts assets into a started relay over HTTP and gets them back, checking statuses, headers and
 * error sentences. Before each test a socket client says hello and receives an asset token. The
 * requests carry that token with the client's id, so they work for as long as the socket lives. A
 * fresh relay per test lets the tests reuse the id a, and the same socket also hears the news of
 * stored assets.
 */
import { request } from "node:http";
import { afterEach, beforeEach, expect, test } from "vitest";
import { sha256 } from "../support/assetClient.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../support/relay.js";

let relay: TestRelay;
let client: TestClient;
let identity: Record<string, string>;
beforeEach(async () => {
  relay = await startRelay({ maxAssetSizeBytes: 1000 });
  client = await relay.connect();
  client.send(hello("one"));
  const { assetToken } = await client.next("snapshot");
  identity = { "X-Nuvrel-Client-Id": "one", "X-Nuvrel-Asset-Token": assetToken };
});
afterEach(() => relay.close());

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489", "hex");

/**
 * Headers given by a test come after the identity and replace it where the names match, which is
 * how a wrong token gets sent. Node's fetch takes a stream as body only with duplex set to half.
 */
const call = (
  method: string,
  path: string,
  headers: Record<string, string> = {},
  body?: Buffer | ReadableStream,
) =>
  fetch(`http://127.0.0.1:${relay.port}${path}`, {
    method,
    headers: { ...identity, ...headers },
    body: body as never,
    duplex: "half",
  } as RequestInit);

const describe = (content: Buffer, more: Record<string, string> = {}) => ({
  "Content-Type": "image/png",
  "X-Nuvrel-Asset-Kind": "image",
  "X-Nuvrel-Asset-Size": `${content.length}`,
  ...more,
});
const put = (assetId: string, content: Buffer, more?: Record<string, string>) =>
  call("PUT", `/api/assets/${assetId}?code=123456`, describe(content, more), content);

test("an image is stored once, announced each time and shown where it is", async () => {
  const stored = {
    assetId: "a",
    kind: "image",
    mimeType: "image/png",
    size: PNG.length,
    sha256: sha256(PNG),
  };
  // The second round sends the same bytes under the same id: 200 and created false instead of 201,
  // yet the socket is told again.
  for (const [status, created] of [
    [201, true],
    [200, false],
  ] as const) {
    // Of this Windows path only it's.png survives in the disposition header, with the apostrophe
    // as %27 because a bare one separates the parts of filename*.
    const response = await put("a", PNG, { "X-Nuvrel-Asset-Name": "C:\\me\\it's.png" });
    expect([response.status, await response.json()]).toEqual([status, { ...stored, created }]);
    expect(await client.next("asset:available")).toMatchObject({ assetId: "a", size: PNG.length });
  }

  for (const method of ["GET", "HEAD"]) {
    const response = await call(method, "/api/assets/a?code=123456");
    expect(Object.fromEntries(response.headers)).toMatchObject({
      "content-type": "image/png",
      "content-length": `${PNG.length}`,
      "content-disposition": "inline; filename*=UTF-8''it%27s.png",
      etag: `"${sha256(PNG)}"`,
      "cache-control": "private, max-age=31536000, immutable",
    });
    expect(response.headers.has("content-security-policy")).toBe(false);
    expect(Buffer.from(await response.arrayBuffer()).equals(method === "GET" ? PNG : Buffer.alloc(0))).toBe(
      true,
    );
  }
});

test("everything else is only handed out as a download", async () => {
  // No name is sent here, so the id a serves as the file name.
  await put("a", PNG, { "X-Nuvrel-Asset-Kind": "file" });
  const { headers } = await call("GET", "/api/assets/a?code=123456");
  expect(headers.get("content-disposition")).toBe("attachment; filename*=UTF-8''a");
  expect(headers.get("content-security-policy")).toBe("sandbox; default-src 'none'");
});

const ASSET = "/api/assets/a?code=123456";
// A row's sentence shows which check answers first: with 1001 bytes and the kind other it is the
// size, 413, and not the kind. An encoded slash stays part of the id and makes it invalid, while a
// plain one leads to a path that isn't found.
test.each<[string, string, Record<string, string>, number, string]>([
  ["GET", "/api/assets/a/b?code=123456", {}, 404, "Not found"],
  ["GET", "/api/assets/a%2Fb?code=123456", {}, 400, "Asset id is invalid."],
  ["GET", "/api/assets/%E0%A4%A?code=123456", {}, 400, "Asset id is invalid."],
  ["GET", "/api/assets/a?code=12345", {}, 401, "A valid room code is required."],
  ["GET", "/api/assets/a?code=654321", {}, 404, "Room not found."],
  [
    "GET",
    ASSET,
    { "X-Nuvrel-Asset-Token": "other" },
    401,
    "An authenticated live device session is required.",
  ],
  ["GET", ASSET, { "X-Nuvrel-Client-Id": "other" }, 401, "An authenticated live device session is required."],
  ["GET", ASSET, {}, 404, "Asset not found."],
  ["DELETE", ASSET, {}, 405, "Method not allowed."],
  ["PUT", ASSET, { "X-Nuvrel-Asset-Size": "-1" }, 411, "X-Nuvrel-Asset-Size is required."],
  ["PUT", ASSET, { "X-Nuvrel-Asset-Size": `${2 ** 53}` }, 400, "Declared asset size is invalid."],
  [
    "PUT",
    ASSET,
    { "X-Nuvrel-Asset-Size": "1001", "X-Nuvrel-Asset-Kind": "other" },
    413,
    "Asset exceeds the maximum local asset size.",
  ],
  ["PUT", ASSET, { "X-Nuvrel-Asset-Kind": "other" }, 400, "X-Nuvrel-Asset-Kind must be image or file."],
  ["PUT", ASSET, { "Content-Type": "text/plain; charset=utf-8" }, 400, "Content-Type is invalid."],
  ["PUT", ASSET, { "Content-Type": "text/plain" }, 400, "Image assets require an image Content-Type."],
  ["PUT", ASSET, { "X-Nuvrel-Asset-Size": "1" }, 400, "Content-Length does not match X-Nuvrel-Asset-Size."],
  ["PUT", ASSET, { "Content-Type": "image/gif" }, 415, "Image Content-Type does not match its bytes."],
  ["PUT", "/api/assets/nul?code=123456", {}, 400, "Asset id is invalid."],
])("%s %s with %j gets %i", async (method, path, headers, status, error) => {
  const response =
    method === "PUT"
      ? await call(method, path, describe(PNG, headers), PNG)
      : await call(method, path, headers);
  expect([response.status, await response.json()]).toEqual([status, { error }]);
  if (status === 405) expect(response.headers.get("allow")).toBe("PUT, GET, HEAD, OPTIONS");
});

test.each([
  [-1, "Asset body exceeds its declared size."],
  [1, "Asset body does not match its declared size."],
])("a body whose length is %i away from what was declared is refused", async (difference, error) => {
  const size = { "X-Nuvrel-Asset-Size": `${PNG.length + difference}` };
  // A stream goes out without Content-Length, so the mismatch shows up only as the body is read.
  // With -1 there is one byte more than declared, with 1 there is one byte less.
  const response = await call("PUT", ASSET, describe(PNG, size), new Blob([PNG]).stream());
  expect([response.status, await response.json()]).toEqual([400, { error }]);
  // 201 and not 200: the refused body has left nothing under this id.
  expect((await put("a", PNG)).status).toBe(201);
});

test("an upload that breaks off leaves the way free for the next", async () => {
  const headers = { ...identity, ...describe(PNG) };
  const broken = request({ port: relay.port, path: ASSET, method: "PUT", headers });
  broken.on("error", () => {});
  // Destroying in the callback lets the five bytes be written first. The empty error listener
  // above is needed because a destroyed request emits an error, which would otherwise be thrown.
  broken.write(PNG.subarray(0, 5), () => broken.destroy());
  expect((await put("a", PNG)).status).toBe(201);
});

test("who has left can't ask any more", async () => {
  client.socket.close();
  // Until the relay notices the closed socket the answer is 404 for the missing asset, hence the
  // polling.
  await expect.poll(async () => (await call("GET", ASSET)).status).toBe(401);
});
