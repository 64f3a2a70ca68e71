/*
 * Runs a room's auto-clear timer, and the history that cleared notes move into, against a fake
 * clock. `beforeEach` makes a new relay, and `open` builds a room with one client and arms the
 * timer, so a test has to call `open` before it touches `room` or `socket`. A test then moves the
 * clock or calls a history function and compares the room's fields, the returned word and the
 * messages on the client's socket. The order of those messages is part of what is checked.
 */
import {
  type AutoDeletedNote,
  createManualDeleteHistoryEntry,
  findNewNoteId,
  type LiveDocument,
  MAX_SYNC_PINS,
  type NuvrelNote,
  type RelayMessage,
} from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { historyEntry, liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { note } from "../../../packages/protocol/test/note/samples.js";
import type { GroupSyncBridge } from "../../src/model/group.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { autoClearRemainingMs } from "../../src/rooms/autoClearDeadline.js";
import {
  autoDeleteNote,
  changeRoom,
  MAX_TIMER_DELAY_MS,
  scheduleAutoDelete,
} from "../../src/rooms/changeRoom.js";
import {
  archiveAutoDeletedNote,
  deleteAutoDeletedNote,
  restoreAutoDeletedNote,
} from "../../src/rooms/history.js";
import { addClient, addRoom, createTestState, type FakeSocket } from "../support/context.js";

/**
 * The time at which the faked Date starts. Deadlines are absolute, so START + 100 is met once the
 * clock has moved by 100 ms.
 */
const START = 1_000_000;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
let room: RelayRoom;
let socket: FakeSocket;
beforeEach(async () => {
  // Naming the functions leaves the rest, such as setImmediate, real, so that the awaited file
  // work below can still finish.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], now: START });
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path });
});
afterEach(async () => {
  vi.useRealTimers();
  await folder.remove();
});

/**
 * `more` sets fields of the room itself. The version 7 stands before the spread, so a document
 * that brings its own version keeps it; otherwise the first change makes version 8.
 */
function open(document: Partial<LiveDocument>, more: Partial<RelayRoom> = {}) {
  room = addRoom(relay, { document: liveDocument({ version: 7, ...document }), ...more });
  socket = addClient(room, "one", "device").socket;
  scheduleAutoDelete(relay, room);
}
/**
 * The fields of a countdown under way. Interval and deadline go together, because a deadline
 * without an interval is dropped, as a test below shows. The 30 seconds needn't match the distance
 * to the deadline.
 */
const running = (deadline: number, live = note({ id: "live", text: "Milk" })) =>
  ({ live, active: live, autoClearSeconds: 30, autoClearDeadline: deadline }) as const;

test("the live pin clears at its deadline and moves into the history", () => {
  open(running(START + 100));
  vi.advanceTimersByTime(99);
  // One millisecond is left: 1,000,100 - 1,000,099.
  expect([room.document.live.text, autoClearRemainingMs(room, Date.now())]).toEqual(["Milk", 1]);
  vi.advanceTimersByTime(1);
  // The history goes out first, so a client has the entry before the words disappear from its
  // document.
  expect(socket.types).toEqual(["history:updated", "document:updated"]);
  expect(socket.received[1]).toMatchObject({
    updatedBy: "relay",
    autoClearRemainingMs: null,
    deletedPinIds: ["live"],
    document: { version: 8, live: { id: "live", text: "" }, autoClearDeadline: null },
  });
  // The entry's id is made of the note's id and the deadline, here auto-delete:live:1000100.
  // Meeting the same deadline again would therefore give the same id, which matters for the
  // restored entry further down.
  expect(room.autoDeletedNotes).toMatchObject([
    { id: `auto-delete:live:${START + 100}`, note: { text: "Milk" }, deletionReason: "timer" },
  ]);
});

test("letters that arrive after their deadline leave one entry, not one each; words written after a clearing have their own", () => {
  const others = Array.from({ length: 9 }, (_, index) => historyEntry(`other-${index}`, START - 1000));
  open({}, { autoDeletedNotes: others });
  // Puts words back into the live note with a deadline of their own and runs the timer that this
  // arms.
  const write = (text: string, deadline: number) => {
    const document = { ...room.document, ...running(deadline, note({ id: "live", text })) };
    changeRoom(relay, room, { document });
    vi.runOnlyPendingTimers();
  };
  // The deadlines run from 999,900 to 999,903, before the present time. Each text continues the
  // one just cleared, so it takes the place of that entry: the history ends with 10 entries, not
  // 13.
  for (const [index, text] of ["M", "Mi", "Mil", "Milk"].entries()) write(text, START - 100 + index);
  expect(room.autoDeletedNotes.map(({ note }) => note.text)).toEqual([
    "Milk",
    ...others.map(({ note }) => note.text),
  ]);
  // This deadline lies ahead, and running the pending timer moves the clock there. The text begins
  // with "Milk" as well, but it gets a separate entry, since its deadline hadn't passed when it
  // arrived.
  write("Milk and eggs", START + 35_000);
  expect(room.autoDeletedNotes.slice(0, 2).map(({ note }) => note.text)).toEqual(["Milk and eggs", "Milk"]);
});

test("words that meet a deadline again whose entry was restored are in the history as well", () => {
  open(running(START + 100));
  vi.advanceTimersByTime(100);
  restoreAutoDeletedNote(relay, room, room.autoDeletedNotes[0]!.id, "one");
  // Note id and deadline are those of the restored entry, whose id counts as consumed. If the
  // relay went by that id alone, "Bread" would be cleared without being filed anywhere.
  const bread = running(START + 100, note({ id: "live", text: "Bread" }));
  changeRoom(relay, room, { document: { ...room.document, ...bread } });
  vi.runOnlyPendingTimers();
  expect(room.autoDeletedNotes.map((entry) => entry.note.text)).toEqual(["Bread"]);
});

test("a pin without content only loses its deadline", () => {
  // A space and a line break count as no content. The deadline is the present time, so moving the
  // clock by 0 is enough to run the timer.
  open(running(START, note({ id: "live", text: " \n" })));
  vi.advanceTimersByTime(0);
  expect(socket.types).toEqual(["document:updated"]);
  expect([room.autoDeletedNotes, room.deletedPinIds.size]).toEqual([[], 0]);
});

test("a deadline further ahead than a timer can wait is waited for in stretches", () => {
  open(running(START + MAX_TIMER_DELAY_MS + 1000));
  // setTimeout can't hold a delay above 2^31 - 1 ms and would fire almost at once. The timer is
  // therefore replaced by another when the longest wait is over, which the changed handle shows
  // while the text is still there.
  const { autoClearTimer } = room;
  vi.advanceTimersByTime(MAX_TIMER_DELAY_MS + 999);
  expect(room.autoClearTimer).not.toBe(autoClearTimer);
  expect(room.document.live.text).toBe("Milk");
  vi.advanceTimersByTime(1);
  expect(room.document.live.text).toBe("");
});

test("a deadline without an interval is dropped without a word", () => {
  open({});
  changeRoom(relay, room, { document: liveDocument({ autoClearDeadline: START, version: 8 }) });
  // The deadline is taken out within the same change: the version stays 8 instead of rising to 9,
  // and the document history holds the very object that the room has.
  expect(room.document).toMatchObject({ autoClearDeadline: null, version: 8 });
  expect(room.documentHistory.get(8)).toBe(room.document);
  expect(socket.types).toEqual([]);
});

test.each([
  ["ahead", 5000],
  ["behind", -5000],
])("a group's deadline is met by the group's clock where this one runs %s", async (_, drift) => {
  const document = liveDocument(running(START + 10_000));
  const updateDocument = vi.fn(async () => {});
  // The document's deadline is in the group's time. The presentation deadline is the same moment
  // on this machine's clock, START + 15,000 or START + 5,000. The node has just the members that
  // this test needs.
  const node = { view: { document }, autoClearPresentationDeadline: START + 10_000 + drift, updateDocument };
  const bridge = { node } as unknown as GroupSyncBridge;
  open(document, { sharing: { bridge }, deletedPinIds: new Set(["old"]) });

  await vi.advanceTimersByTimeAsync(10_000 + drift - 1);
  // A call with the right deadline, but 1 ms early by this clock, must do nothing. With the clock
  // ahead, local time has already passed START + 10,000 here, so comparing it with the document's
  // deadline would clear too soon.
  autoDeleteNote(relay, room, START + 10_000);
  await vi.advanceTimersByTimeAsync(0);
  expect(updateDocument).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  // The group is handed the document that the clearing started from, the cleared one, the new
  // entry and the full list of deleted ids, the earlier "old" included.
  expect(updateDocument).toHaveBeenCalledExactlyOnceWith(
    document,
    expect.objectContaining({ live: expect.objectContaining({ text: "" }) }),
    [expect.objectContaining({ note: expect.objectContaining({ text: "Milk" }) })],
    ["old", "live"],
  );
  // The room follows the group, and the group alone.
  expect([room.document, socket.types]).toEqual([document, []]);
});

test("a restored pin comes first, is protected and no longer counts as deleted", () => {
  const entry = historyEntry("h", 5, note({ id: "pin", text: "Back" }));
  open({ pins: [note({ id: "other" })] }, { autoDeletedNotes: [entry], deletedPinIds: new Set(["pin"]) });
  // An unknown id changes nothing and sends nothing: the single message checked at the end comes
  // from the second call.
  expect(restoreAutoDeletedNote(relay, room, "absent", "one")).toBe("absent");
  expect(restoreAutoDeletedNote(relay, room, "h", "one")).toBe("applied");
  expect(room.document.pins.map(({ id }) => id)).toEqual(["pin", "other"]);
  // The pin is protected with the version that brought it back, 7 + 1.
  expect([...room.protectedRestoredPins]).toEqual([["pin", 8]]);
  expect([room.deletedPinIds.size, [...room.consumedHistoryIds]]).toEqual([0, ["h"]]);
  expect(socket.received).toMatchObject([
    {
      type: "history:restored",
      historyId: "h",
      restoredNoteId: "pin",
      autoDeletedNotes: [],
      updatedBy: "one",
    },
  ]);
});

test("who asks for a pin that a window has just brought back gets that one, be its entry still there or not", () => {
  const entry = historyEntry("h", 5, note({ id: "pin", text: "Back" }));
  // With a test that accepts any id, findNewNoteId gives the same result for the same seed. That
  // is how the relay can recognise a pin that a window has already restored from entry "h".
  const pin = { ...entry.note, id: findNewNoteId("h", () => true) };
  open({ pins: [pin] }, { autoDeletedNotes: [entry] });
  // The first call still finds the entry and removes it, the second finds none. Neither adds a
  // pin, and both wanted ids give way to the id that is on the board.
  for (const wantedId of ["first", "second"]) restoreAutoDeletedNote(relay, room, "h", "one", wantedId);
  expect([room.document.pins, room.autoDeletedNotes]).toEqual([[pin], []]);
  const answer = { type: "history:restored", historyId: "h", restoredNoteId: pin.id };
  expect(socket.received).toMatchObject([answer, answer]);
});

test("a full board refuses a restoration and keeps everything", () => {
  const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => note({ id: `pin-${index}` }));
  open({ pins }, { autoDeletedNotes: [historyEntry("h", 5)] });
  const { document } = room;
  // The refusal is told by the return value alone; no message goes out.
  expect(restoreAutoDeletedNote(relay, room, "h", "one")).toBe("refused");
  expect([room.document, room.autoDeletedNotes.length, socket.types]).toEqual([document, 1, []]);
});

test.each([undefined, "pin"])(
  "a group never gets a pin back under an id that it has deleted, also while it is closed (wanted: %s)",
  async (wantedId) => {
    // This relay has group sync while the room has no `sharing`, which is the closed state. It
    // replaces the relay from beforeEach, so it has to come before `open`.
    relay = await createTestState({ assetDirectory: folder.path, groupSync: {} as never });
    const autoDeletedNotes = [historyEntry("h", 5, note({ id: "pin" }))];
    open({}, { autoDeletedNotes, deletedPinIds: new Set(["pin"]) });
    restoreAutoDeletedNote(relay, room, "h", "one", wantedId);
    // Without group sync, as tested above, the pin keeps its id and leaves deletedPinIds. Here it
    // gets a new id and the old one stays deleted, even if the client asks for the old one.
    expect(room.document.pins[0]!.id).toMatch(/^note-/);
    expect([...room.deletedPinIds]).toEqual(["pin"]);
  },
);

test("an archived entry enters the history once, however often it is sent", () => {
  open({});
  const entry: AutoDeletedNote = { ...historyEntry("h", 5, note({ id: "pin", text: "x" })) };
  archiveAutoDeletedNote(relay, room, entry, "one");
  // The relay enters the sending client as the note's creator.
  expect(room.autoDeletedNotes).toMatchObject([{ id: "h", note: { createdByClientId: "one" } }]);
  expect([...room.deletedPinIds]).toEqual(["pin"]);
  expect(deleteAutoDeletedNote(relay, room, "h", "one")).toBe("applied");
  expect(deleteAutoDeletedNote(relay, room, "h", "one")).toBe("absent");
  // The deleted entry's id is used up, so the entry isn't taken in again. The client is answered
  // all the same, with the history as it is.
  archiveAutoDeletedNote(relay, room, entry, "one");
  expect(room.autoDeletedNotes).toEqual([]);
  const seen = socket.received as (RelayMessage & { autoDeletedNotes: unknown[] })[];
  // Four calls give three messages, because the deletion that found nothing sends none.
  expect(seen.map(({ type, autoDeletedNotes }) => [type, autoDeletedNotes.length])).toEqual([
    ["history:archived", 1],
    ["history:deleted", 0],
    ["history:archived", 0],
  ]);
});

test("what the relay has filed of a pin that others deleted isn't filed again by the window where it was written", () => {
  const written = note({ id: "pin", text: "written meanwhile" });
  open({}, { autoDeletedNotes: [historyEntry("by the relay", 5, written)] });
  const file = (pin: NuvrelNote, noteId: string) => {
    // The entry is made from `pin` before the note's id is exchanged, so "sent again" carries the
    // same entry around a note with another id.
    const entry = createManualDeleteHistoryEntry(pin, "default", 6);
    archiveAutoDeletedNote(relay, room, { ...entry, note: { ...pin, id: noteId } }, "one");
    return room.autoDeletedNotes.length;
  };
  // The items run in order, each on the history that the one before has left. The first two match
  // what the relay filed; the copy has the same text but comes from another pin, so it counts as a
  // second entry.
  expect([
    file(written, "pin"),
    file(written, "sent again"),
    file({ ...written, id: "copy" }, "copy"),
  ]).toEqual([1, 1, 2]);
  // The same pin with other words is filed, or those words would be lost.
  expect(file({ ...written, text: "more" }, "pin")).toBe(3);
});

test("a pin that is archived while it is still there isn't deleted before its client says so, but for a restored one", () => {
  const pins = ["pin", "restored"].map((id) => note({ id, text: "x" }));
  open({ pins }, { protectedRestoredPins: new Map([["restored", 7]]) });
  for (const pin of pins) archiveAutoDeletedNote(relay, room, historyEntry(`h-${pin.id}`, 5, pin), "one");
  // Both entries are filed, but just the protected pin is marked as deleted. The board stays
  // untouched in either case.
  expect([room.autoDeletedNotes.length, [...room.deletedPinIds]]).toEqual([2, ["restored"]]);
  expect(room.document.pins).toEqual(pins);
});

test("two devices that clear one note under the same id both keep their words", () => {
  open({});
  // The three share the entry id "h", so the text has to tell them apart. The third repeats the
  // second's words under another note id and adds nothing.
  const texts = ["Milk", "Milk and bread", "Milk and bread"];
  for (const [index, text] of texts.entries())
    archiveAutoDeletedNote(relay, room, historyEntry("h", 5, note({ id: `pin-${index}`, text })), "one");
  expect(room.autoDeletedNotes.map((entry) => entry.note.text).sort()).toEqual(["Milk", "Milk and bread"]);
});
