/*
 * Floods a real HTTP server with silent connections and checks that a new request is still
 * answered. An upgraded socket and a request without its answer are opened before the flood and
 * must outlive it, although they are the oldest.
 */
import { once } from "node:events";
import { createServer, get, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { expect, test } from "vitest";
import { spareFileHandles } from "../src/index.js";

test("however many connect and say nothing, others are served, and who waits for an answer or holds a socket stays", async () => {
  const waiting: ServerResponse[] = [];
  const server = createServer(({ url }, response) => {
    if (url === "/slow") waiting.push(response);
    else response.end(url);
  });
  server.on("upgrade", (_request, socket: Socket) =>
    socket.write("HTTP/1.1 101 Switching Protocols\r\n\r\n"),
  );
  spareFileHandles(server);
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const open = async (text = "") => {
    const socket = connect(port, "127.0.0.1");
    await once(socket, "connect");
    if (text) socket.write(text);
    return socket;
  };

  const upgraded = await open(
    "GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n",
  );
  const slow = await open("GET /slow HTTP/1.1\r\nHost: x\r\n\r\n");
  // Both must have left the idle set before the flood, or they would be the first to be ended.
  await once(upgraded, "data");
  await expect.poll(() => waiting.length).toBe(1);
  const silent: Socket[] = [];
  for (let count = 0; count < 1100; count++) silent.push(await open());
  const [answer] = (await once(get({ port, path: "/served" }), "response")) as [IncomingMessage];
  expect(answer.statusCode).toBe(200);
  answer.resume();
  // At most 1024 idle connections plus `upgraded` and `slow` make 1026. Polled, since a destroyed
  // connection counts until it has closed.
  await expect
    .poll(() => new Promise((done) => server.getConnections((_, count) => done(count))))
    .toBeLessThan(1030);
  waiting[0]!.end("slow");
  expect(String((await once(slow, "data"))[0])).toContain("200 OK");
  expect(upgraded.readableEnded).toBe(false);

  for (const socket of [upgraded, slow, ...silent]) socket.destroy();
  server.close();
});
