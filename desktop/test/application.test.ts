/*
 * Runs the built application on a display of its own and checks it through its shell and through
 * scripts evaluated in its pages. The tests share one application and its live note and run in
 * order; a test that ends the application starts another in its place. Changes in a window arrive
 * late, so they are polled for instead of read once. After a failed test an application with a new
 * home takes over. Some tests run the program as a separate process, to see its exit code and
 * output.
 */
import { execFile } from "node:child_process";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { CHANNELS } from "@vantorel/renderer/bridge/desktopBridge";
import type { Rect, ShellWindow } from "@vantorel/shell";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { buildApplication, type RunningApplication, startApplication } from "./support/application.js";

let display: Display;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
/** Holds what the applications store. */
let home: string;
const started: RunningApplication[] = [];
let application: RunningApplication;
let liveNote: ShellWindow;

const until = (condition: () => unknown) => expect.poll(condition, { interval: 10 });
/**
 * Reads home at the time of the call: starts with the same home meet each other or find what was
 * stored, and one with a new home does neither.
 */
const start = async () => {
  const environment = { ...process.env, DISPLAY: display.name };
  const next = await startApplication(folder.path, home, { environment });
  started.push(next);
  return next;
};
/** The window of this view, once its page has drawn the frame. */
const windowOf = (view: "" | "?view=pinboard") =>
  vi.waitFor(
    async () => {
      const address = `vantorel-app://app/index.html${view}`;
      const window = application.shell.windows().find((candidate) => candidate.address === address);
      if (!(await window?.evaluate("document.querySelector('header') !== null")))
        throw new Error("No frame.");
      return window!;
    },
    { interval: 10 },
  );

beforeAll(async () => {
  // Display and folder don't need each other, but the build needs the folder, and the start needs
  // all three.
  [display, folder] = await Promise.all([openDisplay(), temporaryFolder()]);
  home = folder.path;
  await buildApplication(folder.path);
  application = await start();
  liveNote = await windowOf("");
});
afterEach(async ({ task }) => {
  if (task.result?.state !== "fail") return;
  // Whatever runs or hangs now, the next test meets an application that shares nothing with it.
  home = join(folder.path, `home-${started.length}`);
  // The failed application is left alone until afterAll. If one has been started so far, the new
  // home is home-1; the count grows with each start.
  application = await start();
  liveNote = await windowOf("");
});
afterAll(async () => {
  // The applications go first, as they draw on the display and keep their files in the folder.
  // Some have already ended, so quit must bear a second call.
  await Promise.all(started.map((each) => each.quit()));
  await display.close();
  await folder.remove();
});

test("the live note opens in its frame, in the middle of the screen", async () => {
  await until(() => liveNote.state.visible).toBe(true);
  // Centred on a screen of 1600 by 1000: 558 + 484 + 558 is 1600, and 181 + 638 + 181 is 1000.
  expect(liveNote.bounds).toEqual({ x: 558, y: 181, width: 484, height: 638 });
  const labels = "[...document.querySelectorAll('[aria-label]')].slice(0, 4).map((part) => part.ariaLabel)";
  expect(await liveNote.evaluate(labels)).toEqual([
    "Window controls",
    "Minimize window",
    "Expand window",
    "Close window",
  ]);
});

test("both windows begin with all that was stored when their browser was killed before it wrote that to the disk", async () => {
  const deviceId = "localStorage.getItem('nuvrel.desktopDeviceId')";
  await until(() => liveNote.evaluate(deviceId)).toMatch(/^desktop-/);
  const before = await liveNote.evaluate(deviceId);
  // The kill has to wait until this copy holds the id, since the browser's own storage may not
  // have reached the disk by then.
  const keptId = "nuvrelDesktopSession.readStoredRecords().values['nuvrel.desktopDeviceId']";
  await until(() => liveNote.evaluate(keptId)).toBe(before);
  expect(await liveNote.evaluate("nuvrelPinBoard.open()")).toBe(true);
  const board = await windowOf("?view=pinboard");
  // So much that the other window would begin before it is all back.
  await board.evaluate(`(() => {
    const names = Array.from({ length: 40 }, (_, index) => "nuvrel.test." + index);
    const values = Object.fromEntries(names.map((name) => [name, "x".repeat(50_000)]));
    return nuvrelDesktopSession.keepStoredRecords({ storedAt: Date.now() + 1000, values });
  })()`);
  // Finds the browser by its command line, in which the path of home singles out this
  // application's. An entry that is no process, or has ended since the listing, reads as empty and
  // is passed over.
  for (const id of await readdir("/proc")) {
    const command = await readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "");
    if (command.includes(`${home}/data/browser`) && command.includes("--remote-debugging-pipe"))
      process.kill(Number(id), "SIGKILL");
  }
  // Counts in the same evaluation that finds the header, so the number is what the page had once
  // its frame was there. A count below 40 is returned and fails the test; it is not tried again
  // until the records have arrived.
  const countAtStart = (window: ShellWindow) =>
    vi.waitFor(
      async () => {
        const count = "Object.keys(localStorage).filter((key) => key.startsWith('nuvrel.test.')).length";
        const seen = await window.evaluate(`document.querySelector("header") ? ${count} : null`);
        if (seen === null) throw new Error("No frame.");
        return seen;
      },
      { interval: 10 },
    );
  expect(await Promise.all([liveNote, board].map(countAtStart))).toEqual([40, 40]);
  expect(await liveNote.evaluate(deviceId)).toBe(before);
  // Later tests expect the live note to be the only window, so the board has to be gone before
  // this one ends.
  board.close();
  await until(() => board.destroyed).toBe(true);
});

test("a page has its key's service, identity and clipboard through the bridge", async () => {
  expect(await liveNote.evaluate("nuvrelCrypto.status().then((status) => status.fingerprint.length)")).toBe(
    16,
  );
  expect(await liveNote.evaluate("nuvrelCrypto.invoke('generatePairingCode')")).toMatch(/^\d{6}$/);
  expect(await liveNote.evaluate("nuvrelDesktopIdentity.getOrCreate().then(Object.keys)")).toHaveLength(3);
  expect(await liveNote.evaluate("nuvrelClipboard.captureRect({ x: 0, y: 0, width: 90, height: 30 })")).toBe(
    true,
  );
  const pasted = "nuvrelClipboard.readMedia().then(([{ mimeType, data }]) => [mimeType, data.length > 100])";
  expect(await liveNote.evaluate(pasted)).toEqual(["image/png", true]);
});

test("a click on the pairing code copies it", async () => {
  const find = `document.querySelector('[aria-label^="Copy pairing code"]')`;
  await until(() => liveNote.evaluate(`${find} !== null`)).toBe(true);
  await liveNote.evaluate(`${find}.click()`);
  await until(application.shell.clipboard.readText).toMatch(/^\d{6}$/);
});

test("the frame's buttons and a double click on its title bar work; the note grows downwards only", async () => {
  const { bounds } = liveNote;
  await liveNote.evaluate(
    "document.querySelector('header span').dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))",
  );
  await until(() => liveNote.state.maximized).toBe(true);
  await liveNote.evaluate("document.querySelector('[aria-label=\"Expand window\"]').click()");
  await until(() => liveNote.state.maximized).toBe(false);
  await until(() => liveNote.bounds).toEqual(bounds);
  // The height goes from 638 to 688 while x, y and width stay, and 0 takes the 50 away again.
  expect(await liveNote.evaluate("nuvrelWindowControls.setPanelExtension(50)")).toBe(50);
  await until(() => liveNote.bounds).toEqual({ ...bounds, height: 688 });
  await liveNote.evaluate("nuvrelWindowControls.setPanelExtension(0)");
  await until(() => liveNote.bounds).toEqual(bounds);
});

test("the pin board opens from the live note and comes back where it stood, after a restart too", async () => {
  const place: Rect = { x: 200, y: 100, width: 900, height: 600 };
  const openBoard = async () => {
    expect(await liveNote.evaluate("nuvrelPinBoard.open()")).toBe(true);
    const board = await windowOf("?view=pinboard");
    await until(() => board.state.visible).toBe(true);
    return board;
  };
  let board = await openBoard();
  // Not yet moved, the board is centred on the same screen: 240 + 1120 + 240 is 1600, and 150 +
  // 700 + 150 is 1000.
  await until(() => board.bounds).toEqual({ x: 240, y: 150, width: 1120, height: 700 });
  expect(await liveNote.evaluate("nuvrelPinBoard.open()")).toBe(true);
  expect(application.shell.windows()).toHaveLength(2);
  await board.setBounds(place);
  await until(() => board.bounds).toEqual(place);
  board.close();
  await until(() => board.destroyed).toBe(true);
  board = await openBoard();
  await until(() => board.bounds).toEqual(place);

  // Quitting while maximized must not overwrite the place: after the restart the board is
  // maximized again, and leaving that state leads back to the bounds set before.
  await board.setMaximized(true);
  await until(() => board.state.maximized).toBe(true);
  expect(await application.quit()).toBe(0);
  application = await start();
  liveNote = await windowOf("");
  board = await openBoard();
  await until(() => board.state.maximized).toBe(true);
  await board.setMaximized(false);
  await until(() => board.bounds).toEqual(place);
  expect(await board.evaluate("nuvrelPinBoard.showLiveNote()")).toBe(true);
  board.close();
  await until(() => board.destroyed).toBe(true);
});

test("a second start brings the window of the first to the front and ends", async () => {
  await liveNote.minimize();
  await until(() => liveNote.state.visible).toBe(false);
  const second = await start();
  expect(await second.ended).toBe(0);
  await until(() => liveNote.state.visible).toBe(true);
  expect(application.shell.windows()).toHaveLength(1);
});

test("a start that meets the application at its end follows it", async () => {
  const { shell } = application;
  let relaunches = 0;
  // Only counts, so the test itself decides when the next application begins.
  shell.relaunch = () => {
    relaunches++;
  };
  let takesTime = true;
  // Holds the quit back while takesTime is true, which keeps the application at its end until the
  // second start has met it.
  shell.on("before-quit", (holdBack) => takesTime && holdBack());
  shell.quit();
  const second = await start();
  expect(await second.ended).toBe(0);
  expect(relaunches).toBe(1);
  // Now the quit can go through. It has to be over before the next start, which would otherwise
  // meet the ending application as the second did.
  takesTime = false;
  await application.quit();
  application = await start();
  liveNote = await windowOf("");
});

test("of several starts at once any one wins and opens the only window", async () => {
  await application.quit();
  // Four starts share one home. Each that ends takes itself out of the set, so the one left is the
  // winner, whichever it was.
  const running = new Set(await Promise.all(Array.from({ length: 4 }, start)));
  for (const each of running) void each.ended.then(() => running.delete(each));
  await until(() => running.size).toBe(1);
  application = [...running][0]!;
  liveNote = await windowOf("");
  expect(application.shell.windows()).toEqual([liveNote]);
});

test("a page that has left the entry page is refused on every channel", async () => {
  await liveNote.evaluate("history.replaceState(null, '', '?view=other')");
  await until(() => liveNote.address).toContain("other"); // the browser tells a moment later
  // The requests are made while the address is wrong, and allSettled keeps a message for each. The
  // same script sets the address back, so that the tests after this one have a page that is served
  // again.
  const answers = await liveNote.evaluate(`(async () => {
    const rect = { x: 0, y: 0, width: 1, height: 1 };
    const calls = [
      ...["readText", "readHtml", "readMedia"].map((name) => nuvrelClipboard[name]()),
      nuvrelClipboard.writeText(""), nuvrelClipboard.writePng("data:image/png;base64,"), nuvrelClipboard.captureRect(rect),
      nuvrelDesktopSession.sandboxPairingRequired(), nuvrelDesktopSession.keepStoredRecords(),
      nuvrelDesktopSettings.resetApp(), nuvrelDesktopSettings.setAlwaysOnTop(true),
      ...["minimize", "toggleMaximize", "close", "setPanelExtension"].map((name) => nuvrelWindowControls[name]()),
      nuvrelPinBoard.open(), nuvrelPinBoard.showLiveNote(),
      vantorelDownloads.begin(), vantorelDownloads.append("", 0, new Uint8Array()),
      vantorelDownloads.finish(), vantorelDownloads.cancel(),
      vantorelAttachments.append(), vantorelAttachments.read(),
      nuvrelDesktopIdentity.getOrCreate(), nuvrelCrypto.status(), nuvrelCrypto.invoke("generatePairingCode"),
      vantorelSecurePeers.summary(), vantorelSecurePeers.localProfile("123456"),
    ];
    const failures = (await Promise.allSettled(calls)).map(({ reason }) => reason?.message);
    const session = nuvrelDesktopSession.read();
    const prepared = await nuvrelDesktopSession.prepareSandboxPairing().catch((error) => error.message);
    history.replaceState(null, "", "index.html");
    return { failures, session, prepared };
  })()`);
  // Synchronous channels answer with a refusal value instead of failing, like the session's ok:
  // false. One of the others is not among the failures, because prepareSandboxPairing tells its
  // refusal in its own sentence. A new asynchronous channel raises the expected count, so the test
  // fails until the script calls it too.
  const requests = Object.values(CHANNELS).filter((channel) => !("synchronous" in channel));
  expect(answers).toEqual({
    failures: Array(requests.length - 1).fill("Blocked unauthorized IPC sender."),
    session: { ok: false },
    prepared: "Connect could not finish. Existing data was kept. Try again.",
  });
  // The address is right again, yet this channel stays refused: it belongs to the pin board alone.
  expect(await liveNote.evaluate("nuvrelPinBoard.showLiveNote().catch((error) => error.message)")).toBe(
    "Blocked unauthorized IPC sender.",
  );
});

test("a page loads nothing from elsewhere, and all of its own", async () => {
  // Buffered reports include violations from before the observer began, so a blocked file of the
  // page's own could show up beside the image and fail the comparison.
  const refused = `new Promise((done) => {
    const tell = (reports) => done(reports.map(({ body }) => [body.effectiveDirective, body.blockedURL]));
    new ReportingObserver(tell, { types: ["csp-violation"], buffered: true }).observe();
    document.body.style.backgroundImage = "url(http://127.0.0.1:9/)";
  })`;
  expect(await liveNote.evaluate(refused)).toEqual([["img-src", "http://127.0.0.1:9/"]]);
});

test("a page goes nowhere else, opens no window and gets no permission", async () => {
  const { address } = liveNote;
  await liveNote.evaluate("location.href = 'https://other.example/'; 0");
  expect(await liveNote.evaluate("open('https://other.example/')")).toBe(null);
  expect(await liveNote.evaluate("Notification.requestPermission()")).toBe("denied");
  const asked = `new Promise((done) =>
    navigator.geolocation.getCurrentPosition(() => done("told"), ({ code }) => done(code)))`;
  expect(await liveNote.evaluate(asked)).toBe(1); // PERMISSION_DENIED
  expect(liveNote.address).toBe(address);
  expect(application.shell.windows()).toEqual([liveNote]);
});

/** Runs the program itself to its end; gives exit code and output. */
const runProgram = (environment: NodeJS.ProcessEnv) =>
  new Promise<[code: unknown, output: string]>((done) => {
    // Built from single values and not from the whole process.env, so a DISPLAY of the test run
    // doesn't get in. What the caller gives comes last and wins, as the empty PATH does below.
    const env = {
      PATH: process.env.PATH,
      HOME: folder.path,
      TMPDIR: join(folder.path, "temporary"),
      ...environment,
    };
    execFile(process.execPath, [join(folder.path, "desktop/main.js")], { env }, (error, stdout, stderr) =>
      done([error?.code ?? 0, stdout + stderr]),
    );
  });

test("without a display the program says in one sentence what to do", async () => {
  expect(await runProgram({})).toEqual([
    1,
    "Vantorel needs a display: start it in a graphical session, or set DISPLAY.\n",
  ]);
});

test("the self-test needs no display, runs beside the application and leaves nothing behind", async () => {
  await mkdir(join(folder.path, "temporary"));
  for (const NUVREL_SMOKE_VIEW of ["", "settings", "local-only"]) {
    const [code, output] = await runProgram({ NUVREL_SMOKE_TEST: "1", NUVREL_SMOKE_VIEW });
    expect(output).toContain("Vantorel packaged smoke test passed.");
    expect(code).toBe(0);
  }

  // Spoils the built page for whatever starts from this folder from now on, so a test that needs a
  // working window has to come earlier.
  await writeFile(join(folder.path, "renderer/index.html"), "no page of ours");
  expect(await runProgram({ NUVREL_SMOKE_TEST: "1" })).toEqual([
    1,
    expect.stringContaining("a window frame"),
  ]);
  // With an empty PATH the program itself still starts, since execPath is absolute, but it has
  // nowhere to look up a browser by name.
  for (const [setting, sentence] of [
    [{ VANTOREL_CHROMIUM: "/missing" }, "could not be opened"],
    [{ PATH: "" }, "Please install Chromium"],
  ] as const)
    expect(await runProgram({ NUVREL_SMOKE_TEST: "1", ...setting })).toEqual([
      1,
      expect.stringContaining(sentence),
    ]);
  expect(await readdir(join(folder.path, "temporary"))).toEqual([]);
});

test("a reset that can't be completed is told, and nothing opens", async () => {
  await application.quit();
  // Written while no application runs, so that the next one finds a pending reset as it starts.
  // The content is valid JSON without a single field.
  await writeFile(join(home, "data/app-reset-pending.v1.json"), "{}");
  application = await start();
  const told: string[][] = [];
  application.shell.dialogs.error = async (...texts) => void told.push(texts);
  expect(await application.ended).toBe(0);
  expect(told).toEqual([["Reset incomplete", "Restart Vantorel to finish resetting."]]);
  expect(application.shell.windows()).toEqual([]);
});
