/*
 * Runs one headless shell against pages it serves itself and against a small local HTTP server,
 * and checks which navigations a window lets through and what it reports. The tests share the
 * shell and the server, while `openWindow` gives each window its own lists of what was asked,
 * requested and failed. Navigation goes on after the script that began it has returned, so the
 * tests poll those lists or the window's address. Each test closes its windows, because one of
 * them counts the windows of the whole shell.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { LoadFailure, ShellWindow, WindowOptions } from "../src/index.js";
import type { ChromiumWindow } from "../src/windows/chromiumWindow.js";
import { openShell, type TestShell } from "./openShell.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";

let opened: TestShell;
let site: Server;
let siteAddress = "";

beforeAll(async () => {
  opened = await openShell({ headless: true });
  opened.shell.servePages(async ({ address }) => {
    // An answer of 404 and a handler that throws are two ways to fail, and the tests expect the
    // same ERR_FAILED from both.
    if (address.endsWith("/missing")) return new Response(null, { status: 404 });
    if (address.endsWith("/broken")) throw new Error("The disk is broken.");
    return htmlPage(`<a target="_blank" href="https://example.com/a">a</a><a href="mailto:help@example.com">b</a>
      <form target="_blank" action="https://example.com/form"><button>c</button></form>`);
  });
  site = createServer(({ url }, response) => {
    // The first step, to `/away`, is allowed; the redirect leads off the site, so it is asked
    // about separately and refused.
    if (url === "/away") response.writeHead(302, { location: "http://127.0.0.1:1/" });
    else response.writeHead(200, { "content-type": "text/html" });
    response.end(`<h1>${url}</h1>`);
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise((done) => site.once("listening", done));
  siteAddress = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
});
afterAll(async () => {
  site.closeAllConnections();
  site.close();
  await opened.close();
});

/**
 * The given options come last: a test that passes its own `mayNavigate` replaces the recording
 * one, and its `asked` stays empty.
 */
function openWindow(options: Partial<WindowOptions> = {}) {
  const asked: [string, boolean][] = [];
  const requested: string[] = [];
  const failures: LoadFailure[] = [];
  const window = opened.shell.openWindow(
    windowOptions({
      mayNavigate(address, redirect) {
        asked.push([address, redirect]);
        // The slash ends the port: without it, a site at port 4000 would also admit port 40001.
        return address.startsWith(`${siteAddress}/`);
      },
      openRequested: (address) => requested.push(address),
      ...options,
    }),
  );
  window.on("load-failed", (failure) => failures.push(failure));
  return { window, asked, requested, failures };
}

/**
 * JSON.stringify makes the address a quoted string of the script, and the final 0 is the script's
 * result in place of the address.
 */
const go = (window: ShellWindow, address: string) =>
  window.evaluate(`location.href = ${JSON.stringify(address)}; 0`);
/**
 * The lists are filled in place, so a condition such as `() => failures` sees later entries each
 * time it is tried.
 */
const until = (condition: () => unknown) => expect.poll(condition, { interval: 10 });

test("a refused navigation leaves the page where it is", async () => {
  const { window, asked, failures } = openWindow();
  await window.load(PAGE);
  expect(asked).toEqual([]); // what the application loads itself needs no leave
  await go(window, "https://example.com/");
  await until(() => failures).toEqual([
    { code: -3, text: "ERR_ABORTED", address: "https://example.com/", mainFrame: true },
  ]);
  expect(asked).toEqual([["https://example.com/", false]]);
  for (const address of ["about:blank", "data:text/html,x"]) await go(window, address);
  await window.evaluate("location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' })); 0");
  // No event tells that nothing happened, so there is nothing to poll for: a navigation that got
  // through has 100 ms to change the address.
  await window.evaluate("new Promise((done) => setTimeout(done, 100))");
  expect(window.address).toBe(PAGE);
  window.close();
});

test("pages open no windows: the application is told instead", async () => {
  const { window, requested } = openWindow();
  await window.load(PAGE);
  const actions = [
    "window.open('/b')",
    "document.links[0].click()",
    "document.links[1].click()",
    "location.href = 'mailto:other@example.com'",
  ];
  for (const action of actions) await window.evaluate(`${action}; 0`);
  // The form has no fields, and submitting it by GET still appends a query: hence the bare `?` at
  // the end of its address below.
  await window.evaluate("document.querySelector('button').click()");
  // In the order of the actions. The relative `/b` is resolved against the page and arrives in the
  // application's form of the address, not the browser's.
  await until(() => requested).toEqual([
    "vantorel-app://app/b",
    "https://example.com/a",
    "mailto:help@example.com",
    "mailto:other@example.com",
    "https://example.com/form?",
  ]);
  expect(opened.shell.windows()).toHaveLength(1);
  window.close();
});

test("a page whose process has ended is loaded again, and replaced by a sentence the next time", async () => {
  // Admits PAGE, to which the link clicked at the end leads.
  const { window } = openWindow({ mayNavigate: (address) => address === PAGE });
  await window.load(PAGE);
  // Attached only after the first load, so that the reload is what resolves it.
  const loaded = new Promise<void>((done) => window.on("loaded", done));
  const { page } = window as ChromiumWindow;
  page!.devTools.send("Page.crash", {}, page!.sessionId).catch(() => {}); // nobody is left to answer
  await loaded;
  expect(await window.evaluate("[location.pathname, typeof bridge]")).toEqual(["/index.html", "object"]);

  // Again at once: it would go on like that.
  page!.devTools.send("Page.crash", {}, page!.sessionId).catch(() => {});
  const text = () => window.evaluate("document.body.innerText").catch(() => "");
  await until(text).toMatch(/^This window has stopped working several times\.\s+Open it again$/);
  await window.evaluate("document.links[0].click()");
  await until(() => window.address).toBe(PAGE);
  window.close();
});

test("every permission is refused", async () => {
  const { window } = openWindow();
  await window.load(PAGE);
  const states =
    await window.evaluate(`Promise.all(["notifications", "camera", "geolocation", "clipboard-read"]
    .map(async (name) => (await navigator.permissions.query({ name })).state))`);
  expect(states).toEqual(["denied", "denied", "denied", "denied"]);
  // The states above are only read; this asks, and must resolve although nobody is there to answer
  // a prompt.
  expect(await window.evaluate("Notification.requestPermission()")).toBe("denied");
  window.close();
});

test("a website window has no bridge and no storage of the application, and asks before each step", async () => {
  const { window: main } = openWindow();
  await main.load(PAGE);
  await main.evaluate("localStorage.secret = 1");
  const { window, asked, failures } = openWindow({ kind: "website", parent: main });
  await window.load(`${siteAddress}/start`);
  expect(await window.evaluate("typeof bridge")).toBe("undefined");
  // The browser's own name for the application's page. With `no-cors` even an unreadable answer
  // would count as 1, so 0 means that the request itself failed.
  const reach =
    "fetch('http://vantorel-app.localhost:1/index.html', { mode: 'no-cors' }).then(() => 1, () => 0)";
  expect(await window.evaluate(reach)).toBe(0);

  await go(window, `${siteAddress}/next`);
  await until(() => window.address).toBe(`${siteAddress}/next`);
  await go(window, `${siteAddress}/away`);
  await until(() => failures.length).toBe(1);
  // `/start` isn't in the list, as the application loaded it. `/away` stands there twice over:
  // once for itself, once for the target of its redirect.
  expect(asked).toEqual([
    [`${siteAddress}/next`, false],
    [`${siteAddress}/away`, false],
    ["http://127.0.0.1:1/", true],
  ]);
  expect(window.address).toBe(`${siteAddress}/next`);
  // The refused `/away` has left no entry in the history: one step back from `/next` is `/start`.
  window.goBack();
  await until(() => window.address).toBe(`${siteAddress}/start`);
  main.close();
  // Only the parent was closed; its child must go with it.
  await until(() => window.destroyed).toBe(true);
});

test.each(["missing", "broken"])(
  "a page of the application that is %s fails to load, and says so",
  async (name) => {
    const { window, failures } = openWindow();
    const address = `vantorel-app://app/${name}`;
    await expect(window.load(address)).rejects.toThrow("ERR_FAILED");
    // One entry exactly: the failure rejects the load and is reported as an event once.
    expect(failures).toEqual([{ code: -2, text: "ERR_FAILED", address, mainFrame: true }]);
    await window.load(PAGE);
    window.close();
  },
);

test("a page that can't be loaded fails with the reason and never counts as loaded", async () => {
  const { window, failures } = openWindow({ kind: "website" });
  // Counts over both loads: the 1 expected at the end comes from the data address, so the failed
  // load has added nothing.
  let loaded = 0;
  window.on("loaded", () => loaded++);
  const address = "https://example.com/"; // no host outside this machine is reachable
  await expect(window.load(address)).rejects.toThrow("ERR_NAME_NOT_RESOLVED");
  expect(failures).toEqual([{ code: -105, text: "ERR_NAME_NOT_RESOLVED", address, mainFrame: true }]);
  await window.load("data:text/html,<h1>Try again</h1>");
  expect(loaded).toBe(1);
  window.close();
});
