/*
 * Runs a real relay in a process of its own and two browser pages that talk to it, then kills it
 * while people type. A killed process can't tidy up, so a new relay knows only what the state file
 * holds. Both starts use the same port and file, which lets the open pages find the relay again.
 * The test follows one text and one pin through the outage, the return and a last reload without a
 * relay.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";
import { join } from "node:path";
import { type PageServer, processEnd, servePage, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let server: PageServer;
let program: string;
let port: number;
let relay: ChildProcess;

beforeAll(async () => {
  folder = await temporaryFolder();
  [server, program] = await Promise.all([
    servePage(join(import.meta.dirname, "../../../renderer"), "test/pages/session.html"),
    bundle(join(import.meta.dirname, "relayProcess.ts"), "relay", folder.path),
  ]);
  // Port 0 lets the system choose a free one. The number is kept because the pages carry it in
  // their address across the restart.
  const finder = createServer().listen(0, "127.0.0.1");
  await once(finder, "listening");
  port = (finder.address() as { port: number }).port;
  finder.close();
});
afterAll(async () => {
  relay.kill("SIGKILL");
  await server.close();
  await folder.remove();
});

async function startRelay(origin: string): Promise<void> {
  const stateFile = join(folder.path, "relay-state.json");
  relay = spawn(process.execPath, [program, String(port), stateFile, origin], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The first output means that the relay answers. Its end counts as well, or a relay that fails
  // at the start would keep the test waiting.
  await Promise.race([once(relay.stdout!, "data"), processEnd(relay)]);
}

const until = (condition: () => unknown) => expect.poll(condition, { interval: 20 });
/** The texts of the live note and of the saved pins. */
const textsOf = (page: Page) =>
  page.evaluate("[session.document.live, ...session.document.pins].map((note) => note.text)");
/** What the pin board's screen would do. */
const savePin = (page: Page, text: string) =>
  page.evaluate(`session.setDocument((document) => {
    const pin = { ...document.live, id: "saved", text: "${text}" };
    return { ...document, pins: [...document.pins, pin] };
  })`);

test("what is typed in both windows while the relay is dead is there once, and the caret stays", async () => {
  const { origin } = new URL(server.address);
  await startRelay(origin);
  const windows = await server.browser.newContext();
  const [main, board] = [await windows.newPage(), await windows.newPage()];
  await main.goto(`${server.address}?port=${port}`);
  await board.goto(`${main.url()}&board`);
  // The other window is slow.
  const devTools = await windows.newCDPSession(board);
  await devTools.send("Emulation.setCPUThrottlingRate", { rate: 6 });

  await main.bringToFront();
  await main.getByRole("textbox").click();
  await main.keyboard.type("one two");
  await until(() => textsOf(board)).toEqual(["one two"]);
  // Puts the caret behind "one", so all later typing must land before " two".
  for (let letter = 0; letter < 4; letter++) await main.keyboard.press("ArrowLeft");

  relay.kill("SIGKILL");
  await processEnd(relay);
  await main.keyboard.type(" and");
  await savePin(board, "offline");
  await main.keyboard.type(" a half");
  // No relay runs here, so the pin saved in the other window came to this one without it.
  await until(() => textsOf(main)).toEqual(["one and a half two", "offline"]);

  await startRelay(origin);
  // Typed without waiting for the connection, so the letters fall into the time in which the page
  // and the new relay find each other.
  await main.keyboard.type(", then");
  const expected = ["one and a half, then two", "offline"];
  await until(() => main.evaluate("session.status")).toBe("connected");
  await until(() => textsOf(board)).toEqual(expected);
  // The caret isn't moved before this: "!" lands behind "then" only if taking in the relay's state
  // left it in place.
  await main.keyboard.type("!");
  await until(() => textsOf(board)).toEqual(["one and a half, then! two", "offline"]);

  // All of it came to the relay, which is dead again when both windows begin anew.
  await board.close();
  // With the other window closed and the relay dead, the reloaded page can only show what the
  // browser itself has kept.
  relay.kill("SIGKILL");
  await main.reload();
  expect(await textsOf(main)).toEqual(["one and a half, then! two", "offline"]);
});
