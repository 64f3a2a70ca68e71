/*
 * Runs a window's sync session against a relay that the tests play themselves, with a clock,
 * frames and storage that they control. A test usually connects with a room's document, writes or
 * lets a relay message arrive, then takes what was sent and compares the state. Taking messages
 * also empties them, so each look covers what was sent since the one before. Moving the clock is
 * synchronous, so anything that ends in a promise needs an await as well. Where two windows take
 * part they share one storage and one clock, and learn of each other through that storage or
 * through a message handed over by the test.
 */
import {
  type Attachment,
  type AutoDeletedNote,
  createManualDeleteHistoryEntry,
  type LiveDocument,
  MAX_REVOKED_DEVICE_IDS_PER_HELLO,
} from "@vantorel/protocol";
import { beforeEach, expect, test, vi } from "vitest";
import { readDocumentJournal, writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import { documentJournalKey, PIN_BOARD_CLIENT_ID_KEY } from "../../../src/storage/storageKeys.js";
import { openDocument } from "../../../src/sync/document/documentState.js";
import { giveUpDocument, receiveSnapshot } from "../../../src/sync/document/receiveDocument.js";
import { documentOf, note, stroke } from "../../support/notes.js";
import { TestWindow } from "./testWindow.js";

// Replaced once when the module loads and not put back, so it holds for all tests here.
vi.spyOn(console, "debug").mockImplementation(() => {});

/**
 * The note always has the id "live", so documents made here are versions of one note and not
 * different notes. Version 5 is the starting point; what the relay says later is given 6 and more,
 * and `changes` comes last so that it can replace the version.
 */
const room = (text: string, changes: Partial<LiveDocument> = {}) =>
  documentOf(note("live", text), [], { version: 5, ...changes });
/**
 * The live note comes first and the pins follow in their order, so ["", "old pin"] means an empty
 * live note and one pin.
 */
const texts = ({ live, pins }: LiveDocument) => [live, ...pins].map(({ text }) => text);

let window: TestWindow;
// Some tests put a window of their own into this variable, and many change its storage, so nothing
// may be carried over to the next test.
beforeEach(() => {
  window = new TestWindow();
});

// Follows one outbox through a late answer, a restart and a merge. The base document sent along is
// what the relay needs to tell this window's words from those of others.
test("a letter is shown at once, and sent until the relay has answered for it, also after a restart", async () => {
  await window.connect({ document: room("") });
  window.write("a");
  window.write("ab");
  expect(texts(window.state.document)).toEqual(["ab"]);
  expect(window.take("document:update")).toMatchObject([
    { document: { live: { text: "a" } }, baseDocument: { live: { text: "" } } },
    { document: { live: { text: "ab" } } },
  ]);
  // The relay answers for "a" when "ab" is already on the screen. Taking over its text as it is
  // would swallow the second letter.
  window.update(room("a", { version: 6 }));
  expect(texts(window.state.document)).toEqual(["ab"]);
  window.open();
  expect(texts(window.state.document)).toEqual(["ab"]);
  // The restarted window still holds "ab" on the base "", although "a" was answered for. It sends
  // that pair again, once, and shows the relay's merged "ab, others" when that comes.
  await window.connect({ document: room("a, others", { version: 7 }) });
  expect(window.take("document:update")).toMatchObject([
    { document: { live: { text: "ab" } }, baseDocument: { live: { text: "" } } },
  ]);
  window.update(room("ab, others", { version: 8 }));
  expect(texts(window.state.document)).toEqual(["ab, others"]);
  window.open();
  // The relay's document now holds the words, so the outbox must be empty, also after another
  // start. A leftover would send the same letters at each connection.
  await window.connect({ document: room("ab, others", { version: 8 }) });
  expect(window.take("document:update")).toEqual([]);
});

// Counts renders by the identity of the state object: a message that changes nothing must leave
// the very same object, because a new one with equal contents would count as a change.
test("a window is rendered once for where somebody writes, though the relay says it twice for each letter", async () => {
  const phone = { clientId: "phone", deviceId: "phone", deviceKind: "mobile", deviceName: "Phone" } as const;
  const peers = [{ ...phone, clientRole: "primary" as const, appActive: true, isEditing: false }];
  await window.connect({ document: room(""), peers });
  const shown = new Set<object>();
  // The ends 1, 1, 2, 2 are two letters, each told twice. The set compares by reference, so four
  // messages may add two objects and no more.
  for (const end of [1, 1, 2, 2]) {
    const presence = { isEditing: true, selection: { start: end, end }, activeNoteId: "live" };
    window.receive({ type: "presence:updated", clientId: "phone", ...presence });
    expect(window.state.peers).toMatchObject([presence]);
    shown.add(window.state);
  }
  expect(shown.size).toBe(2);
});

// Storing and telling have different timing: the journal is written synchronously with each
// letter, while the message to the other window is put off and carries the latest journal.
test("each letter is stored in the very moment; the other window is told of several at once", async () => {
  const told: unknown[] = [];
  const joinChannel = () => ({ post: (message: object) => void told.push(message), close() {} });
  window = new TestWindow({}, undefined, undefined, { joinChannel });
  await window.connect({ document: room("") });
  // What connecting itself has to tell goes out first. The array is then emptied in place, since
  // `joinChannel` keeps pushing into this same one.
  window.clock.advance(100);
  told.length = 0;
  const key = documentJournalKey("123456", window.state.clientId);
  for (const text of ["a", "ab"]) {
    window.write(text);
    // Read back before the clock moves, so a journal written by a timer would fail here. A window
    // that is closed right after a letter loses nothing.
    expect(readDocumentJournal(window.storage, key)).toMatchObject({
      outbox: { document: { live: { text } } },
    });
  }
  expect(told).toEqual([]);
  window.clock.advance(100);
  // One message for two letters. It carries the stored string itself, which by now is the one with
  // "ab".
  expect(told).toEqual([
    { type: "primary-document-journal", key, serializedJournal: window.storage.getItem(key) },
  ]);
});

// Before the first connection the window writes into a note of its own. On connecting, the words
// must move into the note with the room's id, and the room's pins and its clearing time must be
// kept.
test("what is written before the very first connection goes on in the room's live note", async () => {
  window.write("early");
  const room = documentOf(note("room"), [note("pin", "pin")], { version: 1, autoClearSeconds: 30 });
  await window.connect({ document: room });
  const [update] = window.take("document:update");
  // The base is the room's document and not the window's earlier empty one, so "early" counts as
  // an edit of the room's note. The 30 seconds are also sent as 30,000 milliseconds.
  expect(update).toMatchObject({
    document: { live: { id: "room", text: "early" }, autoClearSeconds: 30 },
    baseDocument: room,
    autoClearIntervalMs: 30_000,
  });
  expect(texts(update!.document)).toEqual(["early", "pin"]);
});

// `setDocument` answers a refused or empty change with the document that is already there, the
// same object, so a caller can see by comparing that nothing happened.
test("a change that changes nothing, and one beyond the limits, is neither stored nor sent", async () => {
  await window.connect({ document: room("text") });
  const { document } = window.state;
  // A copy is needed: the storage is a Map that the session goes on writing to, and compared with
  // itself it would always be equal.
  const stored = new Map(window.storage);
  // Connecting has sent messages of its own, which would otherwise hide whether the two calls
  // below send any.
  window.sent.length = 0;
  const { setDocument } = window.session.operations;
  expect(setDocument((current) => current)).toBe(document);
  // One character beyond a million. The text is put into `live` and `active` alike, as those two
  // must describe the same note while the live note is open.
  const endless = { ...document.live, text: "x".repeat(1_000_001) };
  expect(setDocument({ ...document, live: endless, active: endless })).toBe(document);
  expect(new Map(window.storage)).toEqual(stored);
  expect(window.sent).toEqual([]);
});

// The relay's document is merged at once but shown later, so an edit can still be built on the
// older document. `setDocument` has to work out what was changed against the shown document, not
// against the newest.
test("an edit of a document that the screens still showed keeps what has come meanwhile", async () => {
  await window.connect({ document: room("one two") });
  const shown = window.state.document;
  const drawn = note("live", "one two three", { drawings: [stroke("line", [0, 1])] });
  window.update(documentOf(drawn, [], { version: 6 }), { updatedBy: "phone", transient: true });
  // A transient update with a stroke doesn't reach the state yet. This is what makes the edit
  // below one of an outdated document.
  expect(window.state.document).toBe(shown);
  const live = { ...shown.live, text: "zero one two" };
  window.session.operations.setDocument({ ...shown, live, active: live });
  // Against the shown "one two", the edit put "zero " in front and the phone put " three" at the
  // end; both survive. The edit has no drawings, but neither had the shown document, so that isn't
  // taken for a deletion.
  expect(window.state.document.live).toMatchObject({
    text: "zero one two three",
    drawings: [{ id: "line" }],
  });
});

// A transient stroke is played point by point in animation frames. An update that isn't transient
// ends the playing and shows everything.
test("others' strokes appear as they were drawn; anything else is shown at once", async () => {
  await window.connect({ document: room("") });
  const draw = (xs: number[], version: number) =>
    documentOf(note("live", "", { drawings: [stroke("line", xs)] }), [], { version });
  window.update(draw([0, 0.1, 0.2, 0.3], 6), { updatedBy: "phone", transient: true });
  // Moves the clock, then runs the oldest waiting frame, if there is one, with the new time.
  // Without a waiting frame it just reads how many points are shown.
  const pointsAt = (wait: number) => {
    window.clock.advance(wait);
    window.frames.shift()?.(window.clock.now());
    return window.state.document.live.drawings[0]?.points.length;
  };
  // The waits add up to 10, 60, 90 and 120 ms. The stroke is missing at first, then has 3 of its 4
  // points, then all of them, and once it is complete no further frame may be asked for.
  expect([pointsAt(10), pointsAt(50), pointsAt(30), pointsAt(30)]).toEqual([undefined, 3, 4, 4]);
  expect(window.frames).toEqual([]);
  window.update(draw([0, 0.1, 0.2, 0.3, 0.4], 7), { updatedBy: "phone", transient: true });
  // This comes while the fifth point is still waiting to be played. All six points show at once,
  // and no frame may remain that could later put an older picture over them.
  window.update(draw([0, 0.1, 0.2, 0.3, 0.4, 0.5], 8), { updatedBy: "phone" });
  expect(window.frames).toEqual([]);
  expect(window.state.document.live.drawings[0]?.points).toHaveLength(6);
});

// Sending each point would flood the relay, so one piece is on the way at a time and the points
// drawn meanwhile go together in the next.
test("a growing stroke waits for the relay's answer to its last piece; its end always goes, and letters never wait", async () => {
  await window.connect({ document: room("") });
  const draw = (...xs: number[]) =>
    window.session.operations.setDocument((document) => {
      const live = { ...document.live, drawings: [stroke("line", xs)] };
      return { ...document, live, active: live };
    });
  // Reduces each update to the number of points and the text. A call also uses the messages up, so
  // the next one sees new ones only.
  const takeSent = () =>
    window.take("document:update").map(({ document: { live } }) => ({
      points: live.drawings[0]?.points.length,
      text: live.text,
    }));

  const first = draw(0);
  draw(0, 0.1);
  draw(0, 0.1, 0.2);
  // The first point goes at once; the second and third are held back until the relay answers for
  // it.
  expect(takeSent()).toEqual([{ points: 1, text: "" }]);
  // The answer is the sent document with a higher version. It lets the two waiting points go as
  // one piece, with 3 points in all.
  window.update({ ...first, version: 6 });
  expect(takeSent()).toEqual([{ points: 3, text: "" }]);

  const last = draw(0, 0.1, 0.2, 0.3);
  expect(takeSent()).toEqual([]);
  // The fourth point is waiting for an answer, but a letter sends the whole document at once and
  // takes the point along.
  window.write("a");
  expect(takeSent()).toEqual([{ points: 4, text: "a" }]);
  draw(0, 0.1, 0.2, 0.3, 0.4);
  window.lose();
  // The relay's document has the stroke with 4 points and lacks the "a", since `last` was made
  // before that letter. The fifth point and the letter must both still go out.
  await window.connect({ document: { ...last, version: 7 } });
  expect(takeSent()).toEqual([{ points: 5, text: "a" }]);
});

// The error is shown without stopping anything: updates from others are still taken in, and the
// refused change stays in the outbox for another try.
test("after a refusal that passes, what was refused is sent again, and others are followed all the time", async () => {
  await window.connect({ document: room("") });
  window.receive({ type: "error", code: "room_full", message: "Full." });
  window.update(room("phone", { version: 6 }), { updatedBy: "phone" });
  expect([window.state.error, texts(window.state.document)]).toEqual(["Full.", ["phone"]]);

  window.write("phone, window");
  // Throws away the first sending, so that `isSentAfter` sees repetitions only.
  window.take("document:update");
  window.receive({ type: "error", code: "invalid_message", message: "The group had no time." });
  window.answer();
  expect(texts(window.state.document)).toEqual(["phone, window"]);
  const isSentAfter = (wait: number) => {
    window.clock.advance(wait);
    return window.take("document:update").length > 0;
  };
  // Nothing after 4 seconds, a new try after 5. A second refusal doubles the wait: nothing after 9
  // seconds, a try after 10.
  expect([isSentAfter(4000), isSentAfter(1000)]).toEqual([false, true]);
  window.receive({ type: "error", code: "invalid_message", message: "The group had no time." });
  window.answer();
  expect([isSentAfter(9000), isSentAfter(1000)]).toEqual([false, true]);
});

// Works on the document functions alone, without a window. Giving up means taking the relay's
// document as it is and turning each refused note into a history entry, so that no words are lost.
test("what no relay will ever take goes to the history, and what others wrote stays", () => {
  const [mine, theirs] = [note("mine", "an evening's work"), note("theirs", "theirs")];
  const state = openDocument({
    role: "primary",
    journal: {
      schemaVersion: 1,
      state: "pending",
      deletedPinIds: [],
      outbox: { baseDocument: room("old"), document: { ...room("old and new"), pins: [mine] } },
    },
  });
  // The relay never got the outbox: its live note still has the base text, and it has a pin that
  // this device doesn't know.
  const server = documentOf(note("live", "old"), [theirs], { version: 6 });
  const given = giveUpDocument(receiveSnapshot(state, { document: server, deletedPinIds: [] }));
  // The state is the relay's document and the outbox is empty, so nothing is tried again. The
  // entries hold the full text of the live note, not just the words that were added to "old".
  expect(texts(given!.state.document)).toEqual(["old", "theirs"]);
  expect([given!.state.outbox, given!.entries.map((entry) => entry.note.text)]).toEqual([
    null,
    ["old and new", "an evening's work"],
  ]);
});

// The risk is that words exist in memory only. It ends when either the storage or the relay has
// them.
test("a document that fits nowhere is said to be at risk, and that is over once the relay has it", async () => {
  // The limit of 500 is less than the 1000 characters written, so the journal can't be stored, and
  // without a connection there is no other copy.
  window.storage.capacity = 500;
  window.write("x".repeat(1000));
  expect(window.state.error).toMatch("Storage is full.");
  await window.connect({ document: room("") });
  window.update(room("x".repeat(1000), { version: 6 }));
  expect(window.state.error).toBeNull();
  // These 1800 characters don't fit into the storage either, but the window is connected and the
  // relay gets them, so nothing is reported.
  window.write("connected".repeat(200));
  expect(window.state.error).toBeNull();
});

// There are two kinds of error: a condition, which stays until the relay says that it is over, and
// an event, which goes when it is dismissed or after a time.
test("what lasts is told until it's over, also on the next connection, and what only happened until it was read", async () => {
  await window.connect({ document: room("") });
  const restoring = "This pin could not be restored. The history was kept.";
  window.receive({ type: "group:unshared", reason: "Sync storage is full." });
  window.receive({ type: "error", code: "invalid_message", message: restoring });
  // Dismissing removes the event, and the condition behind it shows again. It must not remove the
  // condition, which is still true.
  window.session.operations.clearError();
  expect(window.state.error).toBe("Sync storage is full.");
  window.lose();
  await window.connect({ document: room(""), unsharedReason: "Still full." });
  expect(window.state.error).toBe("Still full.");
  // The same message without a reason means that the condition is over.
  window.receive({ type: "group:unshared" });
  expect(window.state.error).toBeNull();

  window.receive({ type: "error", code: "invalid_message", message: restoring });
  // An event that nobody dismisses goes by itself: still there after 9 seconds, gone after 10.
  window.clock.advance(9000);
  expect(window.state.error).toBe(restoring);
  window.clock.advance(1000);
  expect(window.state.error).toBeNull();
});

// The error code is the same as for the failed restoring above, but here a change is still
// waiting. The message therefore outlives those 10 seconds, here 12, and goes when the relay's
// document contains the words.
test("that a change is refused is told until the relay has taken it", async () => {
  await window.connect({ document: room("") });
  const written = window.write("words");
  window.receive({ type: "error", code: "invalid_message", message: "Your pins have become too large." });
  window.answer();
  window.clock.advance(12_000);
  expect(window.state.error).toBe("Your pins have become too large.");
  window.update({ ...written, version: 6 });
  expect(window.state.error).toBeNull();
});

/**
 * Lets waiting promise callbacks run. `clock.advance` returns before any of them can, so a promise
 * that it settles is seen only after this.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

// `isBehind` is measured from the oldest letter without an answer, and `finishSending` resolves
// when nothing is left to answer for or when its patience ends.
test("words that are still on their way after a moment are told, and a closing window waits for them, though not for ever", async () => {
  await window.connect({ document: room("") });
  const { finishSending } = window.session.operations;
  let closed: string[] = [];
  // Notes the name when the promise resolves, so the array shows which calls have ended and in
  // which order. It reads the variable at that time, so names that come later go into the new
  // array set below.
  const close = (name: string) => void finishSending().then(() => closed.push(name));
  const first = window.write("a");
  window.clock.advance(1900);
  const second = window.write("ab");
  expect(window.state.isBehind).toBe(false);
  // Two seconds after "a", though only 100 ms after "ab". A second letter must not start the count
  // again, or steady typing would hide that nothing gets through.
  window.clock.advance(100);
  expect(window.state.isBehind).toBe(true);
  close("early");
  // This answers for "a" alone. "ab" is still open, so the window stays behind and the closing
  // goes on waiting.
  window.update({ ...first, version: 6 });
  expect(window.state.isBehind).toBe(true);
  window.clock.advance(100);
  await settle();
  expect(closed).toEqual([]);
  window.update({ ...second, version: 7 });
  window.clock.advance(100);
  await settle();
  expect([closed, window.state.isBehind]).toEqual([["early"], false]);

  closed = [];
  // With nothing to send, the promise resolves without the clock being moved.
  close("nothing to send");
  await settle();
  window.write("abc");
  close("no answer");
  await settle();
  expect(closed).toEqual(["nothing to send"]);
  // No answer comes for "abc", so the waiting has a limit: after 5.1 seconds the window may close,
  // with the words left in its outbox.
  window.clock.advance(5100);
  await settle();
  expect(closed).toEqual(["nothing to send", "no answer"]);
});

// The refusal goes into a field of its own beside the invitation, and the general `error` stays
// empty.
test("that nobody can come is told where one invites, not to who is writing", async () => {
  await window.connect({ document: room("") });
  const { pairingInviteCode: inviteCode } = window.state;
  window.receive({ type: "pairing:invite:ready", inviteCode, accepted: false, reason: "No connection." });
  expect(window.state).toMatchObject({ pairingInviteError: "No connection.", error: null });
});

// The promise of `finishKeeping` never resolves, so only a time limit inside `finishSending` can
// end the wait.
test("a window closes although the disk never takes its picture, and says meanwhile that it is busy", async () => {
  const { attachments } = window.environment;
  const finishKeeping = () => new Promise<void>(() => {});
  const stuck = new TestWindow({}, undefined, undefined, { attachments: { ...attachments, finishKeeping } });
  const closed = stuck.session.operations.finishSending();
  // Nothing was written here; the picture alone makes the window busy, and at once, not after the
  // two seconds that letters get.
  expect(stuck.state.isBehind).toBe(true);
  stuck.clock.advance(30_000);
  // Were there no limit within the 30 seconds, this await would never end and the test would time
  // out.
  await closed;
});

// The flag is changed on the object that the session was given, so the session has to read it anew
// each time it looks and must not remember it from the start.
test("a window that is closed first sends its new picture", async () => {
  const attachments = { ...window.environment.attachments, isSending: true };
  const own = new TestWindow({}, undefined, undefined, { attachments });
  await own.connect({ document: room("") });
  const closed = vi.fn();
  void own.session.operations.finishSending().then(closed);
  // What `finishSending` does in promises has to run first, so that a timer it starts is there
  // when the clock moves.
  await settle();
  own.clock.advance(100);
  await settle();
  expect(closed).not.toHaveBeenCalled();
  attachments.isSending = false;
  own.clock.advance(100);
  await settle();
  expect(closed).toHaveBeenCalled();
});

// The third argument is the list of files that the notes use. When the last one goes, the function
// must be called again with an empty list; without that call the earlier list would stay in force.
test("the last file that leaves the notes is no longer moved", async () => {
  const ensureAttachmentsReplicated = vi.fn();
  const attachments = { ...window.environment.attachments, ensureAttachmentsReplicated };
  const own = new TestWindow({}, undefined, undefined, { attachments });
  const described = { id: "a", name: "a.txt", mimeType: "text/plain", size: 1, kind: "file" } as const;
  const file: Attachment = { ...described, assetId: "asset", textOffset: 0, createdAt: 1 };
  // U+FFFC is the character that keeps an object's place in a text. It is at position 0, which is
  // the file's `textOffset`.
  const live = note("live", "\uFFFC", { attachments: [file] });
  await own.connect({ document: documentOf(live, [], { version: 5 }) });
  expect(ensureAttachmentsReplicated.mock.lastCall![2]).toContainEqual(file);
  own.update(room("", { version: 6 }), { updatedBy: "another" });
  expect(ensureAttachmentsReplicated.mock.lastCall![2]).toEqual([]);
});

// This error code is led to the field of the device list and not to the general one, and
// dismissing clears that field too.
test("a device that can't be removed yet is told with the relay's sentence", async () => {
  await window.connect({ document: room("") });
  window.receive({
    type: "error",
    code: "removal_verification_required",
    message: "Open the other desktop.",
  });
  expect(window.state).toMatchObject({ deviceRemovalError: "Open the other desktop.", error: null });
  window.session.operations.clearError();
  expect(window.state.deviceRemovalError).toBeNull();
});

// "12" is too short for a code and leaves a pairing error. A request that arrives replaces that
// message, or the person would see both at once.
test("a device that asks to be let in isn't shown with the error of an earlier attempt", async () => {
  await window.connect({ document: room("") });
  window.session.operations.joinGroup("12");
  expect(window.state.pairingError).toMatch("six-digit code");
  const pending = { attemptId: "attempt", deviceName: "Phone", expiresAt: window.clock.now() + 60_000 };
  window.receive({ type: "group:manual:request", pending });
  expect(window.state).toMatchObject({ manualPairingRequest: pending, pairingError: null });
});

test("who enters this device's own code is told that the other's is meant", async () => {
  await window.connect({ document: room("") });
  // Puts a space after the third digit, so that 123456 becomes "123 456", as people write it. The
  // comparison with the own code must ignore the space.
  window.session.operations.joinGroup(window.state.pairingInviteCode.replace(/^.../, "$& "));
  expect(window.state).toMatchObject({
    groupJoining: false,
    pairingError: "Enter the other device’s six-digit code or QR link.",
  });
});

// Clearing without a relay gives the window a history entry and an empty note with the same id.
// What happens to that id afterwards must not be mistaken for the note that was cleared.
test("without a relay the window clears its due note, and what is written and saved next stays", async () => {
  await window.connect({ document: room("", { autoClearSeconds: 15 }) });
  window.lose();
  const deadline = window.clock.now() + 20_000;
  window.write("due");
  window.session.operations.setDocument((document) => ({ ...document, autoClearDeadline: deadline }));
  // A deadline that isn't the document's own is ignored: such a request belongs to another state
  // of the note. The clock isn't moved here, so the match is what decides.
  window.session.operations.requestAutoDelete(deadline + 1);
  expect(texts(window.state.document)).toEqual(["due"]);
  window.session.operations.requestAutoDelete(deadline);
  expect([
    texts(window.state.document),
    window.state.autoDeletedNotes.map((entry) => entry.note.text),
  ]).toEqual([[""], ["due"]]);
  window.write("next");
  // The note with "next" is saved as a pin and keeps the id "live", the same id that the cleared
  // note had. A fresh note takes its place.
  window.session.operations.setDocument((document) => {
    const live = note("fresh");
    return { ...document, live, active: live, pins: [document.live] };
  });
  // The relay calls the pin "live" deleted and the entry of the clearing used up. Followed to the
  // letter, both would cost words that it has never seen.
  await window.connect({
    document: room("", { version: 6, autoClearSeconds: 15 }),
    deletedPinIds: ["live"],
    // The relay has cleared the note too, without those words.
    consumedHistoryIds: [`auto-delete:live:${deadline}`],
  });
  const [update] = window.take("document:update");
  expect(texts(update!.document)).toEqual(["", "next"]);
  // The pin goes on under a new id, because under the old one the relay's deletion would apply to
  // it.
  expect(update!.document.pins[0]?.id).not.toBe("live");
  // The entry with "due" is still sent to be archived, although the relay names its id as used up.
  expect(window.take("history:archive")).toMatchObject([{ entry: { note: { text: "due" } } }]);
});

// The open note is also among the pins, so clearing it would take a saved pin away. The deadline
// is due and matches, and still nothing may happen.
test("a saved pin that is open then stays on the board", () => {
  const autoClearDeadline = window.clock.now();
  const pin = note("pin", "Milk");
  window.session.operations.setDocument((document) => ({
    ...document,
    active: pin,
    pins: [pin],
    autoClearSeconds: 15,
    autoClearDeadline,
  }));
  window.session.operations.requestAutoDelete(autoClearDeadline);
  expect(window.state).toMatchObject({ autoDeletedNotes: [], document: { pins: [pin] } });
});

// While connected the relay decides, so that all devices clear the same note once. The window
// sends the deadline it expects and keeps the text until it is told.
test("with a relay it only asks for that", async () => {
  const deadline = 2_000_000;
  const document = room("due", { autoClearSeconds: 15, autoClearDeadline: deadline });
  await window.connect({ document, autoClearRemainingMs: 700 });
  // The countdown shown comes from the remaining 700 ms and this window's own clock, not from the
  // relay's deadline of 2,000,000, because the two clocks needn't agree.
  expect(window.state.autoClearPresentationDeadline).toBe(window.clock.now() + 700);
  window.session.operations.requestAutoDelete(deadline);
  expect(window.take("note:auto-delete")).toMatchObject([{ expectedDeadline: deadline }]);
  expect(texts(window.state.document)).toEqual(["due"]);
});

/**
 * Several tests below hand this same object to a session and compare by its id, so it must not be
 * changed.
 */
const entry = createManualDeleteHistoryEntry(note("deleted", "old pin"), "default", 1000);

// Restoring makes a pin and removes the entry in one step. Until the relay has the pin, the outbox
// is the only place where it is safe from the relay's older documents.
test.each([
  ["while others write", true],
  ["without a connection", false],
])(
  "a pin restored %s stays, also when its entry has left the relay's history meanwhile",
  async (_, isConnected) => {
    await window.connect({ document: room(""), autoDeletedNotes: [entry] });
    if (!isConnected) window.lose();
    expect(window.session.operations.restoreAutoDeletedNote("unknown")).toBeNull();
    expect(window.session.operations.restoreAutoDeletedNote(entry.id)).toMatchObject({ text: "old pin" });
    // A newer document without the pin. The pin is in the outbox, so its absence there isn't a
    // deletion.
    if (isConnected) window.update(room("", { version: 8 }), { updatedBy: "phone" });
    expect([texts(window.state.document), window.state.autoDeletedNotes]).toEqual([["", "old pin"], []]);
    window.take("document:update");
    window.open();
    expect(texts(window.state.document)).toEqual(["", "old pin"]);
    // The relay says that the entry is used up. That concerns the entry alone, and the restored
    // pin is still sent.
    await window.connect({ document: room("", { version: 9 }), consumedHistoryIds: [entry.id] });
    expect(texts(window.take("document:update")[0]!.document)).toEqual(["", "old pin"]);
  },
);

// The relay's entry may have gained words of others under the same id. The window may delete it
// only if its text is what was restored; otherwise it must stay in the history.
test.each([
  ["stays: it has others' words", "milk and bread", false, 0],
  ["stays also after a restart", "milk and bread", true, 0],
  ["goes: it has nothing else", "milk", false, 1],
])("a pin is restored before the relay tells of its entry, which %s", async (_, text, reloads, deletions) => {
  await window.connect({ document: room("") });
  window.lose();
  // `archiveDeletedNotes` gives null when the entry can't be stored. Here there is space, so one
  // note gives one entry.
  const [cleared] = window.session.operations.archiveDeletedNotes([note("pin", "milk")])! as [
    AutoDeletedNote,
  ];
  await window.greet();
  window.session.operations.restoreAutoDeletedNote(cleared.id);
  // It is too early to delete: the relay hasn't told yet what its entry contains.
  expect(window.take("history:delete")).toEqual([]);
  if (reloads) window.open();
  // The same entry as the relay knows it. With "milk and bread" no deletion goes out and one entry
  // is left; with "milk" one goes out and none is left.
  const told = { ...cleared, note: { ...cleared.note, text } };
  await window.connect({ document: room(""), autoDeletedNotes: [told] });
  expect(window.take("history:delete")).toHaveLength(deletions);
  expect(window.state.autoDeletedNotes).toHaveLength(1 - deletions);
});

// The board is gone before the comparison can be made, so what it restored must be in the shared
// storage for the main window to act on.
test.each([
  ["others' words in it stay", "milk and bread", 0],
  ["it goes when it has nothing else", "milk", 1],
])(
  "the board restores an entry and closes before the relay tells of it: %s, also when the main window starts again",
  async (_, text, deletions) => {
    const [cleared] = window.session.operations.archiveDeletedNotes([note("pin", "milk")])! as [
      AutoDeletedNote,
    ];
    const board = new TestWindow({ auxiliary: true }, window.storage, window.clock);
    board.session.operations.restoreAutoDeletedNote(cleared.id);
    board.close();
    const told = { ...cleared, note: { ...cleared.note, text } };
    // The relay tells of the same entry both times and never confirms a deletion. The second start
    // must therefore come to the same result, and send the deletion again where there is one.
    for (let start = 0; start < 2; start++) {
      window.open();
      await window.connect({ document: room(""), autoDeletedNotes: [told] });
      expect(window.take("history:delete")).toHaveLength(deletions);
      expect(window.state.autoDeletedNotes).toHaveLength(1 - deletions);
    }
  },
);

// A deletion sent now could reach the relay before it has the entry, and the entry would then come
// back. It is held until the relay confirms the archiving.
test("an entry deleted while its archiving is on the way goes as soon as the relay has told of it", async () => {
  await window.connect({ document: room("") });
  const [archived] = window.session.operations.archiveDeletedNotes([note("pin", "milk")])! as [
    AutoDeletedNote,
  ];
  const { id } = archived;
  window.session.operations.deleteAutoDeletedNote(id);
  expect(window.take("history:delete")).toEqual([]);
  window.receive({ type: "history:archived", historyId: id, autoDeletedNotes: [archived], updatedBy: "me" });
  expect(window.take("history:delete")).toMatchObject([{ historyId: id }]);
  // The confirming message still lists the entry, which mustn't show again.
  expect(window.state.autoDeletedNotes).toEqual([]);
});

// The deletion is remembered in storage. Until it is confirmed, it hides the entry from each list
// that the relay sends.
test("an entry deleted without a connection stays deleted after a restart, until the relay has done it", async () => {
  await window.connect({ document: room(""), autoDeletedNotes: [entry] });
  window.lose();
  window.session.operations.deleteAutoDeletedNote(entry.id);
  window.open();
  await window.connect({ document: room(""), autoDeletedNotes: [entry] });
  expect(window.state.autoDeletedNotes).toEqual([]);
  expect(window.take("history:delete")).toMatchObject([{ historyId: entry.id }]);
  const news = { type: "history:deleted", historyId: entry.id, autoDeletedNotes: [], updatedBy: "me" };
  window.receive(news);
  // Once the relay has confirmed, no key about the history may remain, or remembered deletions
  // would pile up.
  expect([...window.storage.keys()].filter((key) => key.includes("history"))).toEqual([]);
});

// `tell` is the callback that the board registers for changes in the storage. It is given a key
// only, so the board has to read the new value itself.
test("the pin board shows what the main window has cleared without a relay, and follows it to another room", async () => {
  let tell = (_key: string) => {};
  const reopen = vi.fn();
  const board = new TestWindow({ auxiliary: true }, window.storage, window.clock, {
    followStorage(changed) {
      tell = changed;
      return () => {};
    },
    reopen,
  });
  window.session.operations.archiveDeletedNotes([note("pin", "deleted")]);
  tell("nuvrel.historyArchiveOutbox.123456");
  expect(board.state.autoDeletedNotes).toMatchObject([{ note: { text: "deleted" } }]);
  // The calls are counted over the whole loop, so the order matters: the code it already has and
  // one with five digits don't reopen the board, and the first different full code does, once.
  for (const [code, times] of [
    ["123456", 0],
    ["12345", 0],
    ["654321", 1],
  ] as const) {
    window.storage.set("nuvrel.desktopPairingCode", code);
    tell("nuvrel.desktopPairingCode");
    expect(reopen).toHaveBeenCalledTimes(times);
  }
});

// The board archives into an outbox of its own. When the relay's history contains the entry, that
// outbox must be emptied, or the board would archive it a second time.
test("the pin board has nothing archived again that the main window had archived for it", async () => {
  let tell = (_key: string) => {};
  const board = new TestWindow({ auxiliary: true, enabled: false }, window.storage, window.clock, {
    followStorage(changed) {
      tell = changed;
      return () => {};
    },
  });
  const [cleared] = board.session.operations.archiveDeletedNotes([note("pin", "milk")])! as [AutoDeletedNote];
  await window.connect({ document: room("") });
  window.receive({
    type: "history:archived",
    historyId: cleared.id,
    autoDeletedNotes: [cleared],
    updatedBy: "me",
  });
  tell("nuvrel.relayHistory.123456");
  expect(board.state.autoDeletedNotes).toEqual([cleared]);
  expect(window.storage.has("nuvrel.historyArchiveOutbox.123456.board")).toBe(false);
});

// What the board hears can be older than what it has read from the storage, so it must compare
// before it takes anything over.
test("the pin board never goes back to what the main window had before, however late it hears of it", () => {
  const told: unknown[] = [];
  let hear = (_message: unknown) => {};
  window = new TestWindow({}, undefined, undefined, {
    joinChannel: () => ({ post: (message) => void told.push(message), close() {} }),
  });
  const board = new TestWindow({ auxiliary: true }, window.storage, window.clock, {
    joinChannel(receive) {
      hear = receive;
      return { post() {}, close() {} };
    },
  });
  window.write("one");
  window.clock.advance(100);
  // Keeps the message with "one" back, to deliver it when the board has gone further.
  const late = told.at(-1);
  window.write("one two");
  window.clock.advance(200);
  // No message has reached the board yet, so it has "one two" from the shared storage.
  expect(texts(board.state.document)).toEqual(["one two"]);
  hear(late);
  expect(texts(board.state.document)).toEqual(["one two"]);
});

// The board's change has to be compared with the state that both windows last agreed on, "word
// one", even when it can't be read in full at first.
test("what was deleted of the board's words stays so, also when those that follow arrive in parts", () => {
  const { storage, clock } = window;
  const { setItem, removeItem, key } = storage;
  let isOnItsWay = false;
  // While the flag is set, the main window finds nothing under the keys for pins, as if they had
  // not arrived yet. The board reads and writes as usual.
  const getItem = (name: string) =>
    isOnItsWay && name.startsWith("nuvrel.documentPins.") ? null : storage.getItem(name);
  // The window made before each test is a main window too, and a second one on this storage would
  // interfere.
  window.close();
  const main = new TestWindow({}, storage, clock, {
    storage: { getItem, setItem, removeItem, key, length: 0 },
  });
  clock.advance(100); // so that each looks after the other
  const board = new TestWindow({ auxiliary: true }, storage, clock);
  main.write("word");
  clock.advance(250);
  board.write("word one");
  clock.advance(60);
  expect(texts(main.state.document)).toEqual(["word one"]);
  isOnItsWay = true;
  const more = " more".repeat(2000);
  // Ten thousand characters are added behind " one" while the main window deletes " one".
  board.write(`word one${more}`);
  main.write("word");
  clock.advance(400);
  isOnItsWay = false;
  clock.advance(400);
  // Both changes hold: " one" stays deleted and the long addition follows "word". Taking the
  // board's text whole would have brought " one" back.
  expect(texts(main.state.document)).toEqual([`word${more}`]);
  board.close();
  main.close();
});

// Guards the amount that is stored: writing all pins for each letter would get slower with each
// pin.
test("a letter in a saved pin is stored without the other pins, by both windows, also without a relay", () => {
  const { storage, clock } = window;
  const { getItem, setItem, removeItem, key } = storage;
  // As another page, it has read nothing of what the main window stored.
  const ofBoard = { getItem, setItem, removeItem, key, length: 0 };
  // 500 pins with 350 characters each, so 175,000 in all. Any value that contained them would be
  // far beyond the limit of 3000 below.
  const pins = Array.from({ length: 500 }, (_, index) => note(`pin-${index}`, "pinned ".repeat(50)));
  window.session.operations.setDocument((document) => ({ ...document, pins }));
  const board = new TestWindow({ auxiliary: true }, storage, clock, { storage: ofBoard });
  const writeInPin = (text: string) => {
    board.session.operations.setDocument((document) => ({
      ...document,
      pins: document.pins.with(7, note("pin-7", text)),
    }));
    clock.advance(400); // until each has what the other stored
    expect([window, board].map(({ state }) => state.document.pins[7]!.text)).toEqual([text, text]);
  };
  // This first letter comes before the measuring, which then covers just an ordinary change to a
  // pin that was changed before.
  writeInPin("a");
  const stored = vi.spyOn(storage, "set");
  writeInPin("ab");
  const lengths = stored.mock.calls.map(([, text]) => text.length);
  expect(Math.max(...lengths)).toBeLessThan(3000);
  board.close();
});

// Null tells the caller to leave the pin where it is. The entry is stored before it is shown, so a
// failure leaves no trace in the state.
test("a pin that can't be kept in the history isn't filed", () => {
  window.storage.capacity = 100;
  expect(window.session.operations.archiveDeletedNotes([note("pin", "text")])).toBeNull();
  expect(window.state.autoDeletedNotes).toEqual([]);
  window.storage.capacity = Number.POSITIVE_INFINITY;
  expect(window.session.operations.archiveDeletedNotes([note("pin", "text")])).toMatchObject([
    { deletionReason: "manual" },
  ]);
  expect(window.state.autoDeletedNotes).toHaveLength(1);
});

// Here a failing storage must not stop the work, unlike when a pin is filed: these entries would
// otherwise be nowhere, or be there twice.
test("what comes back to the history is there, and what leaves it is gone, though the storage takes nothing", async () => {
  await window.connect({ document: room("") });
  const { operations } = window.session;
  const [archived] = operations.archiveDeletedNotes([note("pin", "milk")])! as [AutoDeletedNote];
  window.take("history:archive");
  const { setItem } = window.storage;
  // Each write fails from here on, so what follows can rest only on what the session has in
  // memory.
  window.storage.setItem = () => {
    throw new Error("QuotaExceededError");
  };
  operations.returnToHistory([entry]);
  expect(window.take("history:archive")).toMatchObject([{ entry: { note: { text: "old pin" } } }]);
  operations.restoreAutoDeletedNote(archived.id);
  // "old pin" has come in and "milk" has gone out, though neither could be stored.
  expect(window.state.autoDeletedNotes).toMatchObject([{ note: { text: "old pin" } }]);
  window.storage.setItem = setItem;
});

// The report comes from the disk and not from a failed write, so it appears without sync and
// without anything being written.
test("the user reads of a full disk for as long as it is full", () => {
  let tell = (_isFull: boolean) => {};
  const alone = new TestWindow({ enabled: false }, undefined, undefined, {
    followDisk(changed) {
      tell = changed;
      return () => {};
    },
  });
  tell(true);
  expect(alone.state.error).toMatch("Storage is full. Free some space");
  tell(false);
  expect(alone.state.error).toBeNull();
});

// Words written meanwhile stay in the outbox and go out at the next connection.
test("a window is without sync while it wants none, and has it as soon as it does", async () => {
  await window.connect({ document: room("text") });
  window.session.setOptions({ enabled: false });
  expect(window.state).toMatchObject({ status: "disconnected", assetToken: null });
  window.write("alone");
  expect(window.take("document:update")).toEqual([]);
  // Options without `enabled` mean that sync is wanted. The session then needs a new connection,
  // and its outbox is sent there.
  window.session.setOptions({});
  await window.connect({ document: room("text") });
  expect(window.take("document:update")).toMatchObject([{ document: { live: { text: "alone" } } }]);
});

// Both causes end in the same sentence. The text of the thrown error, here "secret", must not get
// to the screen.
test.each([
  ["a main process that doesn't say who it is", { loadIdentity: () => Promise.reject(new Error("secret")) }],
  ["a window without the crypto service", { openSocket: () => null }],
])("%s is told once, in words for people", async (_name, changes) => {
  const other = new TestWindow({}, undefined, undefined, changes);
  // The identity is loaded in a promise, so the error appears some moments after the window is
  // made.
  await vi.waitFor(() => expect(other.state.status).toBe("error"));
  expect(other.state.error).toBe("Can’t sync securely. Restart Vantorel and try again.");
  other.clock.advance(60_000);
  // No connection was opened in a whole minute, so the session doesn't try again by itself.
  expect(other.sockets).toBe(0);
});

// With this close code the session must not connect again, as it does after an ordinary loss.
// After 10 seconds there is still just the one socket, and the notes are kept.
test("a removed device says so and stays away", async () => {
  await window.connect({ document: room("mine") });
  window.lose(4002, "Device removed");
  window.clock.advance(10_000);
  expect([window.sockets, texts(window.state.document)]).toEqual([1, ["mine"]]);
  expect(window.state.error).toMatch("Your Pins are still saved here.");
});

// The colour that the relay has for the live note is dropped on the first connection, while its
// text is kept.
test("the live note begins in the plain colour, and a phone in the group means that this desktop is paired", async () => {
  const onPairingCommitted = vi.fn();
  window.session.setOptions({ onPairingCommitted });
  const live = note("live", "text", { color: "pink" });
  const { group } = window.state;
  const phone = { deviceId: "phone", deviceKind: "mobile", deviceName: "Phone", pairedAt: 1 } as const;
  // The members that the window already has stay in the list; the added phone is what makes the
  // group a pair.
  const members = [...group.members, phone];
  await window.connect({ document: documentOf(live), group: { ...group, members } });
  expect(window.state.document.live.color).toBeNull();
  expect(onPairingCommitted).toHaveBeenCalledOnce();
});

// Unlike a colour that comes from the relay, one chosen here is a change of this window's own and
// is put onto the room's note.
test("a colour that was chosen before the first connection stays", async () => {
  window.session.operations.setDocument((document) => {
    const live = { ...document.live, color: "green" as const };
    return { ...document, live, active: live };
  });
  await window.connect({ document: room("") });
  expect(window.state.document.live.color).toBe("green");
});

// Both rows get the same answer about the relay, so the presence of `sandbox` alone makes the
// difference.
test.each([
  ["a desktop shows", undefined, "wss://relay.vantorel.example/sync"],
  [
    "a sandbox never shows",
    { isPairingRequired: async () => false, preparePairing: async () => {} },
    undefined,
  ],
])("%s the address of the real users' relay", async (_, sandbox, shown) => {
  const stableRelayUrl = "wss://relay.vantorel.example/sync";
  const informed = new TestWindow({}, undefined, undefined, {
    sandbox,
    // The profile has just the address that this test needs. Its port, 9000, is the one for which
    // the information below is given, so asking at another address fails.
    loadProfile: async () => ({ relayUrl: "ws://127.0.0.1:9000/sync/v2" }) as never,
    // A second application has its relay on another port.
    loadRelayInfo: async (address) =>
      new URL(address).port === "9000" ? { stableRelayUrl } : Promise.reject(new Error("Another's relay")),
  });
  // Waits until the question is answered. Read earlier, the address would be undefined in both
  // rows, and the second would prove nothing.
  await vi.waitFor(() => expect(informed.state.relayInfoReady).toBe(true));
  expect(informed.state.stableRelayUrl).toBe(shown);
});

// Merging is the first choice, but here it is impossible, so the board's text is kept as an entry
// instead of being dropped.
test("what the board wrote and a full document has no place for goes into the history", async () => {
  const pins = Array.from({ length: 2000 }, (_, index) => note(`p${index}`, "Milk"));
  const baseDocument = documentOf(note("live", "Milk"), pins, { version: 5 });
  // The board's letters go before "Milk" and the window's after it. Together they would make
  // 500,000 + 4 + 500,000 = 1,000,004 characters, more than a note may have, and 2000 pins leave
  // no place for another.
  const [ours, theirs] = [`Milk${"b".repeat(500_000)}`, `${"c".repeat(500_000)}Milk`];
  await window.connect({ document: baseDocument });
  window.write(ours);
  const boardId = window.storage.getItem(PIN_BOARD_CLIENT_ID_KEY)!;
  // Writes the journal as the board would leave it: on the same base, and marked as waiting for
  // the main window to take it over.
  writeDocumentJournal(window.storage, documentJournalKey(window.state.code, boardId), {
    schemaVersion: 1,
    state: "pending",
    outbox: { baseDocument, document: documentOf(note("live", theirs), pins, { version: 5 }) },
    deletedPinIds: [],
    revision: 1,
    awaitsPrimary: true,
  });
  window.clock.advance(200);
  expect(window.state.document.live.text).toBe(ours);
  // The window's own text stays as it is. The board's goes into the history whole and is sent to
  // be archived once.
  expect(window.state.autoDeletedNotes.map((entry) => entry.note.text)).toEqual([theirs]);
  expect(window.take("history:archive")).toHaveLength(1);
});

// The removed ids must be held in memory too, since with a capacity of 0 nothing of them can be
// stored.
test("each connection tells the relay which devices were removed last, even when there was no space to store that", async () => {
  await window.connect({ document: room("") });
  window.storage.capacity = 0;
  // One more than a hello may carry, so exactly one has to be left out.
  const ids = Array.from({ length: MAX_REVOKED_DEVICE_IDS_PER_HELLO + 1 }, (_, index) => `phone-${index}`);
  for (const id of ids) {
    const removal = { targetDeviceId: id, targetClientId: id, removedBy: "desk" };
    window.receive({ type: "device:removed", disposition: "revoked", ...removal });
  }
  window.lose();
  await window.greet();
  // The first connection sent a hello as well, so the last one is taken. It lacks "phone-0", the
  // oldest removal, and has the others in their order.
  expect(window.take("hello").at(-1)?.revokedDeviceIds).toEqual(ids.slice(1));
});
