/*
 * Exercises two session requests, one that reads the saved session and one that asks for the
 * pairing status, by calling their handlers straight from the object that holds them. Each case
 * overrides parts of a state that otherwise has no relay, no reader for a saved session, and is
 * not marked as running without a relay.
 */
import type { RelayServerHandle } from "@vantorel/relay";
import { expect, test } from "vitest";
import { createSessionRequests, type SessionState } from "../../src/bridge/sessionRequests.js";

const session = { version: 1, deviceId: "device", roomCode: "123456", paired: true } as const;
/**
 * Answers true for exactly the room code followed by the device id; asked with nothing or in
 * another order, it answers false.
 */
const relay = {
  sandboxPairingRequired: async (...saved: string[]) => saved.join() === "123456,device",
} as unknown as RelayServerHandle;
const damaged = () => {
  throw new Error("a detail that no page may see");
};

const requests = (state: Partial<SessionState>) =>
  createSessionRequests(
    { relay: null, readSavedDesktopSession: null, runsWithoutRelay: false, ...state },
    async () => {},
  );

test("a saved session that can't be told is never taken for none", () => {
  const read = (state: Partial<SessionState>) => requests(state)["nuvrel:get-saved-session"]();
  expect(read({})).toEqual({ ok: false });
  // A missing reader means "no session" just where the program runs without a relay; otherwise the
  // answer is a failure.
  expect(read({ runsWithoutRelay: true })).toEqual({ ok: true, session: null });
  expect(read({ readSavedDesktopSession: damaged })).toEqual({ ok: false });
  expect(read({ readSavedDesktopSession: () => session })).toEqual({ ok: true, session });
});

test("the relay is asked about the saved connection, and a page about nothing else", async () => {
  const ask = (state: Partial<SessionState>) => requests(state)["nuvrel:sandbox-pairing-status"]();
  expect(await ask({ relay })).toBe(false);
  expect(await ask({ relay, readSavedDesktopSession: () => session })).toBe(true);
  await expect(ask({ relay, readSavedDesktopSession: damaged })).rejects.toThrow(
    "The saved local connection could not be checked. Existing data was kept.",
  );
});
