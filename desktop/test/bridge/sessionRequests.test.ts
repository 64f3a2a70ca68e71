import { readdir } from "node:fs/promises";
import type { RelayServerHandle } from "@vantorel/relay";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createSessionRequests, type SessionState } from "../../src/bridge/sessionRequests.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let done: string[];
beforeEach(async () => {
  folder = await temporaryFolder();
  done = [];
});
afterEach(() => folder.remove());

const session = { version: 1, deviceId: "device", roomCode: "123456", paired: true } as const;
const relay = {
  sandboxPairingRequired: async (...saved: string[]) => done.push(saved.join(" ")) > 0,
  prepareForDataReset: async () => void done.push("group left"),
} as unknown as RelayServerHandle;
const damaged = () => {
  throw new Error("a detail that no page may see");
};

function requests(state: Partial<SessionState>) {
  const shell = {
    userData: folder.path,
    relaunch: () => void done.push("relaunch"),
    quit: () => void done.push("quit"),
  };
  const none = { relay: null, readSavedDesktopSession: null, runsWithoutRelay: false };
  return createSessionRequests(shell, { ...none, ...state });
}

test("a saved session that can't be told is never taken for none", () => {
  const read = (state: Partial<SessionState>) => requests(state)["nuvrel:get-saved-session"]();
  expect(read({})).toEqual({ ok: false });
  expect(read({ runsWithoutRelay: true })).toEqual({ ok: true, session: null });
  expect(read({ readSavedDesktopSession: damaged })).toEqual({ ok: false });
  expect(read({ readSavedDesktopSession: () => session })).toEqual({ ok: true, session });
});

test("the relay is asked about the saved connection, and a page about nothing else", async () => {
  const ask = (state: Partial<SessionState>) => requests(state)["nuvrel:sandbox-pairing-status"]();
  expect(await ask({ relay })).toBe(false);
  expect(await ask({ relay, readSavedDesktopSession: () => session })).toBe(true);
  expect(done).toEqual(["123456 device"]);
  await expect(ask({ relay, readSavedDesktopSession: damaged })).rejects.toThrow(
    "The saved local connection could not be checked. Existing data was kept.",
  );
});

test("a reset waits for the relay, runs once for all who ask, and may be tried again after a failure", async () => {
  await expect(requests({})["nuvrel:reset-app"]()).rejects.toThrow(
    "Wait for Vantorel to finish opening, then try again.",
  );
  const ready = requests({ relay });
  await Promise.all([ready["nuvrel:reset-app"](), ready["nuvrel:reset-app"]()]);
  expect(done).toEqual(["group left", "relaunch", "quit"]);
  expect(await readdir(folder.path)).toEqual(["app-reset-pending.v1.json"]);

  let attempts = 0;
  const refusing = { prepareForDataReset: async () => Promise.reject(new Error(`refused ${++attempts}`)) };
  const busy = requests({ relay: refusing as unknown as RelayServerHandle });
  await expect(busy["nuvrel:reset-app"]()).rejects.toThrow("refused 1");
  await expect(busy["nuvrel:reset-app"]()).rejects.toThrow("refused 2");
});
