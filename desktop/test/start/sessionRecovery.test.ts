/*
 * Tests how a saved session is read from a checkpoint. `read` hands the checkpoint over as JSON
 * through a fake file system, along with the state check and the member filter that the reader
 * needs from its caller. The result is null without a file, a session with id, room code and
 * pairing, or an error. A `known` object passed to several calls lets the reader skip checking a
 * state it has already seen.
 */
import { expect, test, vi } from "vitest";
import {
  type KnownSession,
  readDesktopSavedSession,
  type SavedSessionOptions,
} from "../../src/start/sessionRecovery.js";

const member = (deviceId: string, enrollmentId = "e1", fingerprintBase64 = "mine") => ({
  deviceId,
  enrollmentId,
  fingerprintBase64,
});
type Member = ReturnType<typeof member>;
interface State {
  control: { members: Member[]; removals: { deviceId: string; enrollmentId: string }[] };
}
const state = (members: Member[], removals: State["control"]["removals"] = []): State => ({
  control: { members, removals },
});

/**
 * A mock, so that a test can count how often a state is really checked.
 */
const isState = vi.fn((value: unknown) => value !== undefined);

function read(checkpoint: unknown, known?: KnownSession) {
  const options: SavedSessionOptions<State> = {
    stateFile: "checkpoint",
    fingerprintBase64: "mine",
    validateState: (value): value is State => isState(value),
    // A removal ends one enrollment, not the device: removing `phone` with `e1` leaves `phone`
    // with `e2` active.
    activeMembers: ({ members, removals }) =>
      members.filter(
        ({ deviceId, enrollmentId }) =>
          !removals.some((gone) => gone.deviceId === deviceId && gone.enrollmentId === enrollmentId),
      ),
    fileSystem: {
      readFileSync() {
        if (checkpoint === undefined) throw Object.assign(new Error(), { code: "ENOENT" });
        // JSON leaves out keys that are undefined, so a checkpoint with `state: undefined` arrives
        // without a state and fails `isState`.
        return JSON.stringify(checkpoint);
      },
    },
  };
  return readDesktopSavedSession(options, known);
}
const checkpoint = (saved: State, changes = {}) => ({
  version: 1,
  localDeviceId: "pc",
  roomCode: "123456",
  state: saved,
  ...changes,
});
const session = (paired: boolean) => ({ version: 1, deviceId: "pc", roomCode: "123456", paired });

// In the last case the phone is still active, yet the desktop counts as unpaired because its own
// enrollment was removed.
test.each<[string, State, boolean]>([
  ["with another member is paired", state([member("pc"), member("phone", "e1", "theirs")]), true],
  ["alone in its group is not paired", state([member("pc")]), false],
  [
    "whose other members were removed is not paired",
    state([member("pc"), member("phone", "e2", "theirs")], [{ deviceId: "phone", enrollmentId: "e2" }]),
    false,
  ],
  [
    "that was removed keeps its id and room",
    state([member("pc"), member("phone", "e1", "theirs")], [{ deviceId: "pc", enrollmentId: "e1" }]),
    false,
  ],
])("a desktop %s", (_name, saved, paired) => {
  expect(read(checkpoint(saved))).toEqual(session(paired));
});

test("while a checkpoint says the same, its notes are tested once; what changes or breaks it counts at once", () => {
  const known = {};
  const alone = checkpoint(state([member("pc")]));
  // Earlier tests have called the mock as well; the count has to start here.
  isState.mockClear();
  expect([read(alone, known), read(alone, known)]).toEqual([session(false), session(false)]);
  expect(isState).toHaveBeenCalledOnce();
  const paired = checkpoint(state([member("pc"), member("phone", "e1", "theirs")]));
  expect(read(paired, known)).toEqual(session(true));
  // A broken checkpoint and then a missing one must not be answered from what `known` remembers.
  expect(() => read(null, known)).toThrow();
  expect(read(undefined, known)).toBeNull();
});

test("no checkpoint is no session", () => expect(read(undefined)).toBeNull());

// Besides `null`, each has one wrong field: the version, an id of 257 characters, a room code of
// five digits, or no state.
test.each([
  null,
  checkpoint(state([]), { version: 2 }),
  checkpoint(state([]), { localDeviceId: "a".repeat(257) }),
  checkpoint(state([]), { roomCode: "12345" }),
  checkpoint(state([]), { state: undefined }),
])("a damaged checkpoint is refused", (damaged) => {
  expect(() => read(damaged)).toThrow("The saved connection could not be validated.");
});

test("a checkpoint of another key is refused", () => {
  // The desktop's entry carries another fingerprint and is also removed, so the fingerprint has to
  // be compared for removed members too.
  const other = checkpoint(state([member("pc", "e1", "theirs")], [{ deviceId: "pc", enrollmentId: "e1" }]));
  expect(() => read(other)).toThrow("The saved connection does not match this device.");
});
