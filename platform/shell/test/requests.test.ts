/*
 * Runs a real headless shell with one window on a served page and checks how requests get from the
 * page's bridge to the handlers and back. The hooks build the state that the tests share: the
 * shell, its window and the port of its request server, which is read from the page itself. Some
 * tests start a server of their own to bring about a refused, broken or failing connection. The
 * test that replaces built-ins leaves them replaced in the shared page, so the order of the tests
 * matters.
 */
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { type AddressInfo, Server } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import type { ShellWindow } from "../src/index.js";
import { openRequestServer } from "../src/requests.js";
import { killBrowser, openShell, type TestShell } from "./openShell.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";

let opened: TestShell;
let window: ShellWindow;
let port = 0;

beforeAll(async () => {
  opened = await openShell({ headless: true });
  const { shell } = opened;
  // The heading echoes the request, so a test can read from the page what the handler was given.
  // The iframe supplies the second frame, whose requests must not count as the window's.
  shell.servePages(async ({ method, address }) =>
    htmlPage(`<h1>${method} ${address}</h1><iframe src="/frame"></iframe>`),
  );
  shell.handle("reverse", (sender, data, note) => {
    // This text is what the page must later see as the error's message.
    if (!(data instanceof Uint8Array)) throw new Error(`not bytes at ${sender.address}`);
    // The copy matters because reverse works in place. The note goes back unchanged, and own tells
    // whether the sender was recognised as this very window.
    return { data: Uint8Array.from(data).reverse(), note, own: sender.window === window };
  });
  shell.handle("nothing", () => undefined);
  // Stays pending for good, so only a broken connection can settle a request to it.
  shell.handle("never", () => new Promise(() => {}));
  // The sender can be absent here, hence the optional access; such a caller gets the fallback text
  // instead of an address.
  shell.handleSync("name", (sender) => (sender?.window === window ? `known at ${sender.address}` : ""));
  window = shell.openWindow(windowOptions());
  await window.load(PAGE);
  port = Number(await window.evaluate("bridge.port"));
});
afterAll(() => opened.close());

test("a window shows a served page", async () => {
  expect(await window.evaluate("document.querySelector('h1').textContent")).toBe(`GET ${PAGE}`);
});

test("bytes travel both ways as bytes", async () => {
  // The doubled backslash leaves the escape for the page's own parser, so the control character
  // arises there. The bytes are spread into a plain array to be compared as numbers, and their
  // type is checked separately.
  const script = `bridge.request("reverse", Uint8Array.of(1, 2, 3), "\\u0001")
    .then(({ data, note, own }) => [data instanceof Uint8Array, [...data], note, own])`;
  expect(await window.evaluate(script)).toEqual([true, [3, 2, 1], "\u0001", true]);
  // String makes a missing answer visible as the text "undefined".
  expect(await window.evaluate("bridge.request('nothing').then(String)")).toBe("undefined");
});

test("a failure reaches the page with its message", async () => {
  const message = (call: string) =>
    window.evaluate(`bridge.request(${call}).catch((error) => error.message)`);
  expect(await message("'reverse', 'text'")).toBe(`not bytes at ${PAGE}`);
  expect(await message("'unknown'")).toContain("unknown");
});

test("a synchronous channel knows the window's main frame and no other", async () => {
  expect(await window.evaluate("bridge.requestSync('name')")).toBe(`known at ${PAGE}`);
  // The request is made with the iframe's own XMLHttpRequest, so it comes from that frame and not
  // from the main one. Passing false makes it synchronous, so the response can be read right after
  // send. The second value shows that the frame has no bridge at all.
  const inFrame = `(() => {
    const request = new (frames[0].XMLHttpRequest)();
    request.open("POST", "/.sync/name", false);
    request.send();
    return [JSON.parse(request.responseText), typeof frames[0].bridge];
  })()`;
  expect(await window.evaluate(inFrame)).toEqual(["", "undefined"]);
});

test("a request needs the window's token and the origin of its page", async () => {
  const origin = "http://vantorel-app.localhost:1";
  const token = String(await window.evaluate("bridge.token"));
  // Settles either way: with "open" if the server lets the socket in, otherwise with the error's
  // message, in which ws names the HTTP status. Without an origin the header is left out.
  const outcome = (protocol: string, from?: string) =>
    new Promise<string>((done) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}`, [protocol], from ? { origin: from } : {});
      socket.on("open", () => {
        socket.close();
        done("open");
      });
      socket.on("error", (error) => done(error.message));
    });
  // The first three cases spoil one thing each: the origin, the token (shifted by a character but
  // as long as before) and the protocol's form. The last has everything right and is refused only
  // because the window's page is still connected.
  for (const [protocol, from] of [
    [`vantorel-shell.${token}`, "https://example.com"],
    [`vantorel-shell.${token.slice(1)}A`, origin],
    ["other", origin],
    ["other"], // as programs connect that are no browser
    [`vantorel-shell.${token}`, origin], // whose one connection the page has
  ] as const)
    expect(await outcome(protocol, from)).toContain("401");
});

test("a page that is back before its last connection breaks off gets in", async () => {
  const pageOrigin = "http://vantorel-app.localhost:1";
  const server = await openRequestServer(async () => null);
  const protocol = `vantorel-shell.${server.admit({ pageOrigin })}`;
  const connect = () => new WebSocket(`ws://127.0.0.1:${server.port}`, [protocol], { origin: pageOrigin });
  // The upgrade response gives access to the raw TCP socket beneath the WebSocket. The error
  // listener is needed because the reset below makes this client emit an error, which would be
  // thrown if nobody listened.
  const [{ socket: last }] = (await once(
    connect().on("error", () => {}),
    "upgrade",
  )) as [IncomingMessage];
  const next = connect();
  // A reset ends the connection without a closing handshake, as a crash would.
  setTimeout(() => last.resetAndDestroy(), 100); // by then the next one waits for it
  // once rejects if an error comes first, so a refusal of the second connection fails the test.
  await once(next, "open");
  server.close();
});

test("a connection that can't be accepted doesn't end the process", async () => {
  // The spy still calls the real listen; it only records on which object, which is how the test
  // gets at the inner server.
  const listen = vi.spyOn(Server.prototype, "listen");
  const server = await openRequestServer(async () => null);
  const [listener] = listen.mock.contexts as Server[];
  listen.mockRestore();
  // An emitter throws an error event that has no listener, so not throwing proves that one is
  // attached.
  expect(() => listener!.emit("error", new Error("accept EMFILE"))).not.toThrow();
  server.close();
});

test("a request arrives though its first attempt to connect fails, as while a broken browser part starts anew", async () => {
  let attempts = 0;
  // The first attempt counts 1, and 1 > 1 is false, so it is refused; the second counts 2 and gets
  // in.
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0, verifyClient: () => ++attempts > 1 });
  server.on("connection", (socket) => socket.on("message", (data) => socket.send(data)));
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  expect(await window.evaluate(`bridge.requestAt(${port}, "echo", "word")`)).toEqual(["word"]);
  server.close();
});

test("after its connection has broken a page connects again, and whatever it has replaced by then learns no token", async () => {
  // Spies on the built-ins through which a socket or token could leak. The index loop in look
  // avoids the array iterator, which is itself spied on, and isLooking stops look from recording
  // its own calls. found has no declaration, so it becomes a global that later scripts can read. A
  // numeric Map key counts as a find too, as does any use of the replaced constructor.
  await window.evaluate(`{
    found = [];
    let isLooking = false;
    const look = (...values) => {
      if (isLooking) return;
      isLooking = true;
      for (let i = 0; i < values.length; i++)
        if (values[i] instanceof WebSocket || String(values[i]).includes(bridge.token)) found.push(String(values[i]));
      isLooking = false;
    };
    const watch = (target, name) => {
      const original = Object.getOwnPropertyDescriptor(target, name);
      const spied = {};
      for (const kind of ["value", "get", "set"]) {
        const run = original[kind];
        if (typeof run === "function")
          spied[kind] = function (...args) { look(this, args[0], args[1]); return run.apply(this, args); };
      }
      Object.defineProperty(target, name, { ...original, ...spied });
    };
    for (const name of ["send", "close", "binaryType", "onmessage", "onopen", "onclose", "readyState", "protocol"])
      watch(WebSocket.prototype, name);
    watch(EventTarget.prototype, "addEventListener");
    watch(Array.prototype, Symbol.iterator);
    const { get } = Map.prototype;
    Map.prototype.get = function (key) { if (typeof key === "number") found.push("calls"); return get.call(this, key); };
    const Original = WebSocket;
    WebSocket = function (...args) { found.push("constructor"); return new Original(...args); };
    WebSocket.prototype = Original.prototype;
    0;
  }`);
  // Not awaited yet: it has to be pending when the connection breaks.
  const lost = window.evaluate("bridge.request('never').catch((error) => error.message)");
  await window.evaluate("bridge.request('nothing')");
  await killBrowser(opened, "network.mojom.NetworkService"); // which holds all connections
  expect(await lost).toContain("broken");
  // This needs a new connection, made while the built-ins are replaced; only after it does an
  // empty found mean something.
  expect(await window.evaluate("bridge.request('nothing').then(String)")).toBe("undefined");
  expect(await window.evaluate("found")).toEqual([]);
});

test("a page that replaces built-in functions doesn't get hold of the bridge's inner functions", async () => {
  // A function's caller property gives the function that called it, but null if that one is
  // strict. Anything found would be the source text of an inner function. The real stringify is
  // put back because later scripts share this page.
  const found = await window.evaluate(`(async () => {
    const found = [];
    const { stringify } = JSON;
    JSON.stringify = function replaced(...args) {
      if (replaced.caller) found.push(String(replaced.caller));
      return stringify(...args);
    };
    await bridge.request("nothing");
    JSON.stringify = stringify;
    return found;
  })()`);
  expect(found).toEqual([]);
});
