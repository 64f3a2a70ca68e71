/*
 * Tests the update service with a fake engine, dialogs, fetch and clock, then the manifest's
 * download from a real local server, and last the packaged policy and the cleaning of log texts.
 * The fakes push whatever happens into one list, `done`, so a comparison covers the order of the
 * steps as well as their content. The scheduling tests use fake timers and give the real ones back
 * afterwards, which the download tests need for their time limit.
 */
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Question, UpdateEngine } from "@vantorel/shell";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { fetchManifest } from "../../src/updates/fetchManifest.js";
import {
  createDesktopUpdateService,
  readPackagedUpdatePolicy,
  sanitizeUpdateError,
  type UpdateServiceOptions,
} from "../../src/updates/updateService.js";
import { artifact, now, payload, policy, signed } from "./signedManifest.js";

/**
 * The index of the answer that puts the installation off; 0 installs at once.
 */
const LATER = 1;

// Has to come before the next line: only a context made after the flag is set has a global `gc`.
setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

/** A service whose engine finds what the feed lists, and a record of all that happened. */
function createService(options: Partial<UpdateServiceOptions> = {}, answer = LATER) {
  const done: unknown[] = [];
  const { url, sha512 } = artifact();
  // The feed lists a foreign file first, so the service has to find the signed one and can't just
  // take the first.
  const engine: UpdateEngine = {
    configure: (settings) => void done.push(settings),
    check: async () => ({
      version: "2.0.0",
      files: [
        { url: "Other.zip", sha512: "other" },
        { url, sha512 },
      ],
    }),
    download: async (file) => void done.push(file),
    installOnQuit: (on) => void done.push(on),
    quitAndInstall: () => void done.push("install"),
  };
  const service = createDesktopUpdateService({
    app: { packaged: true, version: "1.0.0" },
    engine,
    dialogs: {
      ask: async ({ message }: Question) => {
        done.push(message);
        return answer;
      },
      error: async (title) => void done.push(title),
    },
    policy,
    // Makes a new response for each call, since a body can be read only once.
    fetch: async () => new Response(signed(payload())),
    logError: (...texts) => void done.push(texts.join(" ")),
    platform: "darwin",
    // The manifest is valid from a day before this time to a day after it; with the real clock the
    // outcome would depend on the date.
    now: () => now,
    ...options,
  });
  return { service, engine, done };
}

test("a verified update is downloaded, the signed file alone, and installed when the user says so", async () => {
  const { url, bytes, sha512, feedUrl: feed } = artifact();
  // Installing on quit is switched off before anything else and on again only after the download.
  // The question comes last, so a user who answers "later" still gets the update on quitting.
  const steps = [
    false,
    { feed, channel: "stable", prerelease: false, downgrade: false },
    { url, bytes, sha512 },
    true,
    "Vantorel 2.0.0 is ready to install.",
  ];
  const later = createService();
  expect(await later.service.checkForUpdates()).toEqual({ status: "downloaded", version: "2.0.0" });
  expect(later.done).toEqual(steps);
  const atOnce = createService({}, 0);
  expect(await atOnce.service.checkForUpdates()).toEqual({ status: "installing", version: "2.0.0" });
  expect(atOnce.done).toEqual([...steps, "install"]);
});

test.each<[string, Partial<UpdateServiceOptions>, string, unknown[]]>([
  ["the running version", { app: { packaged: true, version: "2.0.0" } }, "current", []],
  [
    "a manifest that nobody has signed",
    { fetch: async () => new Response(signed(payload()).replace("2.0.0", "2.0.1")) },
    "error",
    ["Vantorel desktop update check failed: Signed update manifest authentication failed."],
  ],
])("%s leaves the engine alone", async (_name, options, status, done) => {
  const created = createService(options);
  expect(await created.service.checkForUpdates()).toEqual({ status });
  // Not even the first step, switching off the installation on quit, may appear here. No dialog
  // does either, as nobody asked for the check.
  expect(created.done).toEqual(done);
});

test("a feed without the signed file is never downloaded from, and whoever asked is told", async () => {
  const { service, engine, done } = createService();
  // The service holds this same engine object, so the replaced method is the one it calls.
  engine.check = async () => ({ version: "2.0.0", files: [{ url: "Other.zip", sha512: "other" }] });
  expect(await service.checkForUpdates({ interactive: true })).toEqual({ status: "error" });
  // The first two entries, installing on quit switched off and the engine's settings, are skipped.
  // No download may follow them, just the log line and the dialog that an interactive check
  // brings.
  expect(done.slice(2)).toEqual([
    expect.stringContaining("does not match the authenticated manifest"),
    "Could not check for updates",
  ]);
});

describe("checks", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test("run soon after the start and every six hours, one at a time, until they are stopped", async () => {
    let requests = 0;
    // Is replaced by the resolve function of the latest request, so the test decides when the feed
    // replies.
    let answer = (_response: Response) => {};
    const fetch = () => {
      requests++;
      return new Promise<Response>((resolve) => {
        answer = resolve;
      });
    };
    const { service } = createService({ fetch });
    // The second start also reports true but must not add a second schedule, or two requests would
    // be counted below.
    expect([service.start(), service.start()]).toEqual([true, true]);
    await vi.advanceTimersByTimeAsync(8_000);
    expect(requests).toBe(1);
    expect(await service.checkForUpdates()).toEqual({ status: "busy" });
    // The six-hour check comes due while the first request is still open, and is passed over
    // instead of being queued.
    await vi.advanceTimersByTimeAsync(6 * 3_600_000);
    expect(requests).toBe(1);
    // A failed check ends like any other and frees the way for the next one.
    answer(new Response(null, { status: 404 }));
    await vi.advanceTimersByTimeAsync(6 * 3_600_000);
    expect(requests).toBe(2);
    service.stop();
    // Stopping doesn't cancel the second request, which was never answered, so the service is
    // still busy.
    expect(await service.checkForUpdates()).toEqual({ status: "busy" });
    expect(vi.getTimerCount()).toBe(1); // of the request that is still under way
  });

  test("never run in a build that has none", async () => {
    const { service } = createService({ app: { packaged: false, version: "1.0.0" } });
    expect([service.enabled, service.start(), vi.getTimerCount()]).toEqual([false, false, 0]);
    expect(await service.checkForUpdates()).toEqual({ status: "disabled" });
  });
});

describe("the manifest", () => {
  let server: Server;
  let url: string;
  // The bytes that /endless has written, set back to zero by each request.
  let sent: number;
  beforeEach(async () => {
    // /moved must fail instead of leading on to /small. /declared announces 200,000 bytes and
    // writes a single one, so only its header can give it away.
    server = createServer((request, response) => {
      sent = 0;
      if (request.url === "/moved") response.writeHead(302, { location: "/small" }).end();
      else if (request.url === "/missing") response.writeHead(404).end();
      else if (request.url === "/declared") response.writeHead(200, { "content-length": 200_000 }).write("{");
      else if (request.url === "/silent") {
        // Sends the headers and never a body. The fetch itself succeeds, so the time limit has to
        // cover the reading as well.
        response.writeHead(200).flushHeaders();
        const timer = setInterval(collectGarbage, 50); // which must not take the time limit along
        response.on("close", () => clearInterval(timer));
      } else if (request.url === "/endless") {
        // Declares no length, so the excess shows only while the body is being read.
        const timer = setInterval(() => {
          sent += 10_000;
          response.write(Buffer.alloc(10_000));
        }, 1);
        response.on("close", () => clearInterval(timer));
      } else response.end("x".repeat(request.url === "/largest" ? 131_072 : 131_073));
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterEach(() => {
    // close() doesn't end requests under way, and /silent and /endless would keep theirs open.
    server.closeAllConnections();
    server.close();
  });

  test("may be as large as its limit", async () => {
    expect(await fetchManifest(fetch, `${url}/largest`)).toHaveLength(131_072);
  });

  test.each([
    ["/moved", "fetch failed"],
    ["/missing", "Update manifest request failed with status 404."],
    ["/declared", "Update manifest response is too large."],
    ["/larger", "Update manifest response is too large."],
    ["/endless", "Update manifest response is too large."],
    ["/silent", "This operation was aborted"],
  ])("is refused from %s", async (path, message) => {
    await expect(fetchManifest(fetch, url + path, 500)).rejects.toThrow(message);
    // Reading has to stop soon after the limit of 131,072 bytes; the rest allows for chunks that
    // were already on their way.
    expect(sent).toBeLessThan(300_000);
  });
});

test("only a policy that is switched on counts", async () => {
  const folder = await temporaryFolder();
  const read = async (text: string) => {
    await writeFile(join(folder.path, "desktop-update-policy.generated.json"), text);
    return readPackagedUpdatePolicy(folder.path);
  };
  // The file doesn't exist yet, which counts as no policy and is no error.
  expect(readPackagedUpdatePolicy(folder.path)).toBeNull();
  expect(await read(JSON.stringify(policy))).toEqual(policy);
  // Broken JSON, JSON that is no object, and a switch that is text instead of a boolean all give
  // null and don't throw.
  for (const text of ["{", "null", JSON.stringify({ ...policy, enabled: "true" })])
    expect(await read(text)).toBeNull();
  await folder.remove();
});

test("the log names neither addresses nor checksums", () => {
  // Holds an address, 60 hexadecimal digits and enough words to exceed the 240 characters that are
  // kept.
  const error = new Error(`https://a.example/b?c d ${"0aF".repeat(20)} ${"long ".repeat(100)}`);
  const text = sanitizeUpdateError(error);
  expect(text).toMatch(/^\[update-url\] d \[digest\] long /);
  expect(text).toHaveLength(240);
  expect(sanitizeUpdateError("plain")).toBe("plain");
});
