/*
 * Checks a reset in its two halves: a request leaves a marker in the data folder, and the next
 * start finds it, wipes the data and takes the marker away last. The tests work on a real
 * temporary folder, and some wrap the file system to make a step fail or to record the order.
 * createAppReset is tested on top of that, as it leaves the group, writes the marker, relaunches
 * and quits.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { realFileSystem } from "@vantorel/files";
import type { RelayServerHandle } from "@vantorel/relay";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import {
  completeAppReset,
  createAppReset,
  type ResetState,
  requestAppReset,
} from "../../src/start/appReset.js";
import { hasRetainedDesktopState, RESET_FILE } from "../../src/storage/dataFiles.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
/**
 * Counts the calls of clearPageData. pages is shared by all tests, so beforeEach has to set this
 * back to zero.
 */
let cleared: number;
const pages = {
  async clearPageData() {
    cleared++;
  },
};
beforeEach(async () => {
  folder = await temporaryFolder();
  cleared = 0;
});
afterEach(() => folder.remove());

/**
 * Two of these names only resemble what goes: Assets differs from the folder assets by its
 * capital, and the last is the marker's name with an ending. The reset must compare names exactly.
 */
const kept = [
  "Assets",
  "installation-identity.v1.bin",
  "protocol-v2-identity.bin",
  "app-reset-pending.v1.json.old",
];
/**
 * Leftovers with a longer name, a removed copy and a temporary file, have to go along with the
 * files they belong to.
 */
const wiped = [
  "group-mesh-v1.bin",
  "group-mesh-v1.bin.removed-0123456789abcdef01234567.bin",
  "group-sync-v1.json",
  "pin-board-window-state.json",
  "live-note-window-state.json",
  "protocol-v2-peers.bin",
  "relay-state.json",
  "relay-state.json.1.ab.tmp",
];

async function fill(): Promise<void> {
  for (const name of [...kept, ...wiped]) await writeFile(join(folder.path, name), "{}");
  // The folder isn't in wiped, but it must go as well: after a reset the tests expect exactly the
  // names in kept.
  await mkdir(join(folder.path, "assets", "123456"), { recursive: true });
  await writeFile(join(folder.path, "assets", "123456", "a.asset"), "picture");
}

test("a requested reset wipes pins and pairings at the next start, and keeps identity and key", async () => {
  await fill();
  expect(await completeAppReset(folder.path, pages)).toBe(false);
  expect(await hasRetainedDesktopState(realFileSystem, folder.path)).toBe(true);
  expect(cleared).toBe(0);

  await requestAppReset(folder.path);
  expect(await completeAppReset(folder.path, pages)).toBe(true);
  expect((await readdir(folder.path)).sort()).toEqual([...kept].sort());
  expect(cleared).toBe(1);
  // The identity and the key are still there, but they don't count as retained state.
  expect(await hasRetainedDesktopState(realFileSystem, folder.path)).toBe(false);
  expect(await completeAppReset(folder.path, pages)).toBe(false);
});

test("a reset that fails half way is completed by the next start", async () => {
  await fill();
  await requestAppReset(folder.path);
  const failing = {
    ...realFileSystem,
    // Fails for this one file and passes all else on. Since the next call finishes the work
    // without a new request, the marker must have survived the failure.
    async rm(path: string, options?: object) {
      if (path.endsWith("relay-state.json")) throw new Error("EBUSY");
      return realFileSystem.rm(path, options);
    },
  };
  await expect(completeAppReset(folder.path, pages, failing)).rejects.toThrow("EBUSY");
  expect(await completeAppReset(folder.path, pages)).toBe(true);
  expect((await readdir(folder.path)).sort()).toEqual([...kept].sort());
});

test("the request outlives what it wipes, also in a power cut", async () => {
  await writeFile(join(folder.path, "relay-state.json"), "{}");
  await requestAppReset(folder.path);
  const steps: string[] = [];
  await completeAppReset(folder.path, pages, {
    ...realFileSystem,
    async rm(path, options) {
      steps.push(basename(path));
      return realFileSystem.rm(path, options);
    },
    async open(path, flags) {
      steps.push("sync");
      return realFileSystem.open(path, flags);
    },
  });
  // The marker goes after the data, with a sync in between. In the other order a power cut could
  // leave data behind with no request to wipe it. An open is recorded as "sync".
  expect(steps).toEqual(["relay-state.json", "sync", RESET_FILE, "sync"]);
});

// The first two are valid JSON but no valid request. The empty marker already fails in the parser,
// whose own message mentions JSON.
test.each([
  ['{"version":2}', "Invalid app reset request."],
  ["null", "Invalid app reset request."],
  ["", "JSON"],
])("the marker %j wipes nothing", async (marker, message) => {
  await fill();
  await writeFile(join(folder.path, RESET_FILE), marker);
  await expect(completeAppReset(folder.path, pages)).rejects.toThrow(message);
  // The marker stays too, so a later start meets the same error again instead of going on as if
  // nothing had been asked.
  expect(await readdir(folder.path)).toEqual(expect.arrayContaining([...wiped, RESET_FILE]));
});

describe("a reset", () => {
  const START_ENDED: ResetState = { hasStarted: true, relay: null, isIdentityLost: false };
  function prepare(state: Partial<ResetState>) {
    const done: string[] = [];
    const shell = {
      userData: folder.path,
      relaunch: () => void done.push("relaunch"),
      quit: () => void done.push("quit"),
    };
    return { reset: createAppReset(shell, { ...START_ENDED, ...state }), done };
  }
  // Has this one method and nothing else; the cast hides that from the compiler. A reset that
  // called more of the relay would fail here.
  const relayWith = (prepareForDataReset: () => Promise<void>) =>
    ({ prepareForDataReset }) as RelayServerHandle;

  test("leaves the group first, runs once for all who ask, and may be tried again after a failure", async () => {
    let isRefusing = true;
    const left: string[] = [];
    const relay = relayWith(async () => {
      if (isRefusing) throw new Error("still loading");
      left.push("group left");
    });
    const { reset, done } = prepare({ relay });
    await expect(reset()).rejects.toThrow("still loading");
    // The group is left before the marker is written, so a refusal by the relay leaves no request
    // behind.
    expect(await readdir(folder.path)).toEqual([]);
    isRefusing = false;
    // Two calls at once share one run, so the group is left once. The failed run before isn't
    // kept, or these calls would get its error.
    await Promise.all([reset(), reset()]);
    expect([...left, ...done]).toEqual(["group left", "relaunch", "quit"]);
    expect(await readdir(folder.path)).toEqual([RESET_FILE]);
  });

  test("is refused while the application starts, and needs no relay afterwards", async () => {
    await expect(prepare({ hasStarted: false }).reset()).rejects.toThrow(
      "Wait for Vantorel to finish opening, then try again.",
    );
    const { reset, done } = prepare({});
    await reset();
    expect(done).toEqual(["relaunch", "quit"]);
  });

  test("takes an identity that can't be read with it", async () => {
    await fill();
    await prepare({ isIdentityLost: true }).reset();
    // This call isn't told that the identity is lost, so the request itself must carry it. Both
    // identity files then go, although an ordinary reset keeps them.
    await completeAppReset(folder.path, pages);
    expect((await readdir(folder.path)).sort()).toEqual(["Assets", "app-reset-pending.v1.json.old"]);
  });
});

test("the very first start has no data folder and nothing to reset", async () => {
  // A missing folder means that there is no request. It must not surface as an ENOENT error.
  expect(await completeAppReset(join(folder.path, "missing"), pages)).toBe(false);
});
