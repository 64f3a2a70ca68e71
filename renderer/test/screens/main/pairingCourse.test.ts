/*
 * Checks the reducer that decides what the window shows while devices pair, leave and are removed.
 * The helper follow feeds a course its events and session facts in order, and the tests compare
 * the fields of the course that comes out. Order matters, because an error, a removal or a device
 * counts as new only against what the course has seen before. No clock runs here: time comes in
 * with an answer, as its now.
 */
import type { PairingGroupMember, PendingManualPairing, RoomPeer } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { chooseScreen } from "../../../src/screens/main/chooseScreen.js";
import {
  isAlone,
  openPairingCourse,
  type PairingCourse,
  type PairingEvent,
  reducePairing,
} from "../../../src/screens/main/pairingCourse.js";
import type { SessionFacts } from "../../../src/screens/main/sessionFacts.js";

const member = (deviceId: string, deviceKind: "desktop" | "mobile"): PairingGroupMember => ({
  deviceId,
  deviceKind,
  deviceName: deviceId,
  pairedAt: 1,
});
const desk = member("desk", "desktop");
const phone = member("phone", "mobile");
const phonePeer = { clientId: "phone", clientRole: "primary", ...phone } as unknown as RoomPeer;
const request = { attemptId: "attempt", expiresAt: 60_000, deviceName: "phone" } as PendingManualPairing;

/**
 * The session of a desktop with no pins and no other device. It is what partial facts are laid
 * over as long as a course has none of its own.
 */
const alone: SessionFacts = {
  deviceId: "desk",
  members: [desk],
  peers: [],
  status: "connected",
  error: null,
  pairingError: null,
  isJoining: false,
  request: null,
  waiting: null,
  hasPins: false,
  hasDevices: false,
  removalRevision: 0,
  isSelfRemoved: false,
};
/**
 * Members and peers are separate: a paired phone stays a member while it is away from the peers,
 * which some tests below use.
 */
const together = { members: [desk, phone], peers: [phonePeer], hasDevices: true };

/** Facts are changes of what the session showed before. */
const follow = (course: PairingCourse, ...steps: (PairingEvent | Partial<SessionFacts>)[]): PairingCourse =>
  steps.reduce<PairingCourse>((current, step) => {
    // An event is passed on as it is. Anything without a type is laid over the facts last seen, so
    // { peers: [] } after together still has the phone among its members, and {} merely lets the
    // session report once.
    const event: PairingEvent =
      "type" in step ? step : { type: "session", facts: { ...(current.facts ?? alone), ...step } };
    return reducePairing(current, event);
  }, course);

/**
 * No session has reported yet, so tests that need earlier facts to compare with begin their steps
 * with {}.
 */
const fresh = openPairingCourse({
  isEditorEntered: false,
  isLocalOnly: false,
  isRemembered: false,
  isRemoved: false,
});
const paired = follow({ ...fresh, isRemembered: true }, together);
/**
 * Time 1 lies well before the request's expiresAt of 60,000, so this answer is in time unless a
 * test changes it.
 */
const approve: PairingEvent = { type: "decided", attemptId: "attempt", approve: true, now: 1 };

test.each([
  ["nothing", {}, "pairing"],
  ["saved pins", { hasPins: true }, "editor"],
  ["another device", together, "editor"],
])("a window that begins with %s shows the right screen", (_name, facts, view) => {
  expect(follow(fresh, facts).view).toBe(view);
});

// The welcome takes two steps: the device's arrival opens the editor, but feedback stays hidden
// until the request is null. Showing it at the arrival would welcome the device while its request
// is still open.
test("a device that was let in is welcomed once, and only when its request has gone", () => {
  const approved = follow(fresh, { request }, approve);
  expect(approved).toMatchObject({ approved: "attempt", isManual: true });
  const accepted = follow(approved, together);
  expect(accepted).toMatchObject({ view: "editor", isRemembered: true, feedback: { visible: false } });
  const done = follow(accepted, { request: null });
  expect(done).toMatchObject({ approved: null, isManual: false, feedback: { visible: true } });

  const { generation } = done.feedback;
  // Each welcome has a generation. An end that belongs to an earlier one, here one lower, must not
  // hide the welcome that is shown now.
  expect(follow(done, { type: "feedbackEnded", generation: generation - 1 }).feedback.visible).toBe(true);
  // The phone leaves the peers and comes back after the welcome has ended; a known device that
  // reconnects isn't welcomed a second time.
  const hidden = follow(done, { type: "feedbackEnded", generation }, { peers: [] }, together);
  expect(hidden.feedback.visible).toBe(false);
});

test("a request that wasn't granted leaves the user where it found him, and a failed one says so", () => {
  const asked = follow(paired, { request });
  expect(asked.isManual).toBe(true);
  expect(follow(asked, { ...approve, approve: false }, { request: null }).isManual).toBe(false);
  // A request can also vanish without an answer, for example when it is withdrawn, and that too
  // leads back.
  expect(follow(asked, { request: null }).isManual).toBe(false);
  // The failure comes in before the request goes. The disappearance that follows must not close
  // the manual screen, or the user would never read the error.
  const failed = follow(
    asked,
    approve,
    { type: "approvalFailed", error: "Not connected." },
    { request: null },
  );
  expect(failed).toMatchObject({ isManual: true, screenError: "Not connected." });
});

test("a request waits for the end of a sentence, and what the user opens himself doesn't", () => {
  const show = (course: PairingCourse, isWriting: boolean) =>
    chooseScreen(course, course.facts!, true, isWriting);
  // The same course gives both screens; only the last argument, whether the user is writing, makes
  // the difference. The course itself therefore needs no event for the end of a sentence.
  const asked = follow(paired, { request });
  expect([show(asked, true), show(asked, false)]).toEqual(["editor", "add-device"]);
  expect(show(follow(paired, { type: "addDeviceOpened" }), true)).toBe("add-device");
});

test("an answer counts for the request that is shown, and in time", () => {
  const asked = follow(fresh, { request });
  // The moment of expiry is already too late: an answer at 60,000 leaves the course equal to what
  // it was, just as one for another attempt does.
  expect(follow(asked, { ...approve, now: request.expiresAt })).toEqual(asked);
  expect(follow(asked, { ...approve, attemptId: "earlier" })).toEqual(asked);
});

test("an approval ends with a new error, not with the one that was there before", () => {
  const approved = follow(fresh, { request, error: "old" }, approve);
  // The error "old" was there when the user approved. That it goes and comes back with the same
  // words says nothing about this approval, so the attempt stays approved; "new" ends it.
  expect(follow(approved, { error: null }, { error: "old" }).approved).toBe("attempt");
  expect(follow(approved, { error: "new" })).toMatchObject({ approved: null, screenError: "new" });
});

test("a wrong code can be entered again, also when it fails with the same sentence", () => {
  const enter = { type: "codeEntered" } as const;
  // The empty facts come first so that the course knows of no pairing error when the code is
  // entered, and "Wrong." is a change.
  const failed = follow(fresh, {}, enter, { pairingError: "Wrong." });
  expect(failed.isPreparing).toBe(false);
  const again = follow(failed, enter);
  expect(again.isPreparing).toBe(true);
  // The error is still "Wrong." from the first try, so comparing sentences with the previous facts
  // would find nothing new and leave the window preparing for good.
  expect(follow(again, { pairingError: "Wrong." }).isPreparing).toBe(false);
});

test("a join that fails or is cancelled leads back to where it began, and the end of an earlier one changes nothing", () => {
  const join = (attemptId: string): PairingEvent => ({ type: "joinStarted", attemptId });
  // The second join takes the place of the first, so the late end of the first is ignored and
  // joining goes on.
  const joining = follow(fresh, {}, join("first"), join("second"), { type: "joinEnded", attemptId: "first" });
  expect(joining).toMatchObject({ view: "editor", isJoining: true });
  expect(follow(joining, { pairingError: "Full." })).toMatchObject({ view: "pairing", isJoining: false });
  // Where a failed join leads depends on what there is to show: without pins to the pairing
  // screen, with pins to the editor.
  expect(follow(joining, { pairingError: "Full.", hasPins: true }).view).toBe("editor");
  const cancelled = follow(joining, { type: "codeEntered" }, { type: "manualCancelled" });
  expect(cancelled).toMatchObject({ view: "pairing", isJoining: false });
});

test("who went on without pairing and joins a device after the next start keeps the connection for that", () => {
  const course = openPairingCourse({
    isEditorEntered: false,
    isLocalOnly: true,
    isRemembered: false,
    isRemoved: false,
  });
  // The choice to stay local is remembered from before, yet during a join the window must not
  // count as alone. When the join ends without a device, that choice holds again.
  const joining = follow(course, {}, { type: "joinStarted", attemptId: "first" });
  expect(isAlone(joining)).toBe(false);
  expect(isAlone(follow(joining, { type: "joinEnded", attemptId: "first" }))).toBe(true);
});

test("without its last other device the window begins anew; while there is one it stays", () => {
  // A raised removalRevision alone isn't enough to begin anew; hasDevices must be false as well.
  // Here the phone is still a member, so the editor stays.
  expect(follow(paired, { removalRevision: 1 }).view).toBe("editor");
  const left = { members: [desk], peers: [], hasDevices: false, removalRevision: 1 };
  expect(follow(paired, left)).toMatchObject({ view: "pairing", isRemembered: false });
});

test("who was removed by others is told until he turns to pairing, not who removes others himself", () => {
  // The list still holds the window's own id, "desk", so it was the phone that was removed.
  expect(follow(paired, { members: [desk] }).isRemoved).toBe(false);
  // The desktop moves to a group of its own.
  const removed = follow(paired, { members: [phone] }, { members: [desk] });
  // The list [phone] lacked "desk", which marks the removal. The mark has to outlast the next
  // list, in which "desk" is back.
  expect(removed.isRemoved).toBe(true);
  expect(follow(removed, { type: "addDeviceOpened" }).isRemoved).toBe(false);
});

test("who goes on without pairing is alone, unless a device has come meanwhile", () => {
  const leave = { type: "firstScreenLeft" } as const;
  expect(follow(fresh, {}, leave)).toMatchObject({ view: "editor", isLocalOnly: true });
  // The phone is a member but not connected. That is enough for the window not to be alone, though
  // the user leaves the first screen by the same event as above.
  const joined = follow(fresh, {}, { ...together, peers: [] }, leave);
  expect(joined).toMatchObject({ view: "editor", isLocalOnly: false, isRemembered: true });
});

test("the screen for adding a device closes when one has come that wasn't there before", () => {
  // The baseline is taken when the screen opens. The phone goes and returns, but its id is in the
  // baseline, so the screen stays open.
  const open = follow(paired, { type: "addDeviceOpened" }, { peers: [] }, together);
  expect(open.addDeviceBaseline).toEqual(["desk", "phone"]);
  const laptop = { ...phonePeer, clientId: "laptop", deviceId: "laptop" };
  const come = { members: [desk, phone, member("laptop", "desktop")], peers: [phonePeer, laptop] };
  // The laptop's id isn't in the baseline, so its arrival closes the screen and counts as a
  // completed pairing.
  expect(follow(open, come)).toMatchObject({ addDeviceBaseline: null, feedback: { committed: true } });
});
