/*
 * Follows a desktop as it moves from its group's room into one of its own, or from its own room
 * into the group's, and checks that pins and typed text survive. The relay is played by the test:
 * it connects a TestWindow, hands it messages and advances its clock. A restart is a new window on
 * the same storage, which is the one thing carried over. Two tests cut the move off after a
 * growing number of storage writes; others write in the main window or on the pin board while the
 * move is being tried.
 */
import { expect, test, vi } from "vitest";
import { createRoomRelocation } from "../../../src/relocation/createRoomRelocation.js";
import { standaloneRoom } from "../../../src/relocation/standaloneRoom.js";
import { restoreSavedConnection } from "../../../src/screens/main/restoreSavedConnection.js";
import { PAIRING_CODE_KEY, ROOM_RELOCATION_CLEANUP_KEY } from "../../../src/storage/storageKeys.js";
import { MortalStorage } from "../../support/mortalStorage.js";
import { documentOf, note } from "../../support/notes.js";
import { TestWindow } from "./testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

const GROUP_ROOM = "123456";
/**
 * Media files play no part here, so copying and moving them succeeds at once without doing
 * anything.
 */
const media = async () => {};
const relocation = createRoomRelocation({ copy: media, move: media });

/** The page begins as the application's entry lets it. The main process still names the group's room. */
function start(storage: MortalStorage, paired = false, reopen = () => {}): TestWindow {
  // A new storage has no device id yet, so null is passed on. Once there is one, the saved
  // connection names GROUP_ROOM, even if the storage has already gone on to another room, and the
  // restart has to cope with that.
  const deviceId = storage.getItem("nuvrel.desktopDeviceId");
  const saved = deviceId && { version: 1, deviceId, roomCode: GROUP_ROOM, paired };
  restoreSavedConnection(storage, saved || null, standaloneRoom);
  // Read after restoreSavedConnection, because that call settles which room the storage names.
  // Read earlier, the window could open in a room that has just been given up.
  const roomCode = storage.getItem(PAIRING_CODE_KEY)!;
  return new TestWindow({ roomCode }, storage, undefined, { relocation, reopen });
}

const textsOf = ({ state: { document } }: TestWindow) =>
  [document.live, ...document.pins].map(({ text }) => text);

test("a desktop that was removed goes on in a room of its own with every pin, wherever it is killed on the way", async () => {
  const texts = ["typed last", "one", "two"];
  let hasMoved = false;
  // Each pass allows one more write than the last, beginning with none, and starts from a new
  // storage. The loop ends after the first pass in which the move completes, so each earlier point
  // of interruption has been tried by then.
  for (let writes = 0; !hasMoved; writes++) {
    const storage = new MortalStorage();
    storage.setItem(PAIRING_CODE_KEY, GROUP_ROOM);
    let window = start(storage);
    const pins = [note("one", "one"), note("two", "two")];
    await window.connect({ document: documentOf(note("live"), pins, { version: 5 }) });
    window.write("typed last");
    window.clock.advance(5000);

    // The limit is set after connecting and typing, so that it counts writes of the removal and
    // not those that prepared the test.
    storage.writesLeft = writes;
    const { deviceId } = window.state;
    const removal = { targetDeviceId: deviceId, targetClientId: deviceId, removedBy: "phone" };
    window.receive({ type: "device:removed", disposition: "revoked", ...removal });
    // With too few writes the move ends in an error, with enough in selfRemoved. Waiting for
    // either keeps the interrupted passes from running into a timeout.
    await vi.waitFor(() => expect(window.state.selfRemoved || window.state.error).toBeTruthy());
    hasMoved = window.state.selfRemoved;
    window.close();

    storage.writesLeft = Number.POSITIVE_INFINITY;
    window = start(storage);
    expect(textsOf(window), `killed after ${writes} writes`).toEqual(texts);
    // If the move was cut off early, the restarted window is still in the group's room. The relay
    // then refuses the device, and this second removal, now with unlimited writes, has to finish
    // the move before the next start.
    if (window.state.code === GROUP_ROOM) {
      await window.greet();
      window.receive({ type: "error", code: "device_removed", message: "This device was removed." });
      window.clock.advance(5000);
      await vi.waitFor(() => expect(window.state.selfRemoved).toBe(true));
      window.close();
      window = start(storage);
    }
    const { code } = window.state;
    expect(code).not.toBe(GROUP_ROOM);
    // The new room begins with an empty document at version 1. The pins must be in the update sent
    // to it as well as on the screen, or they would exist on this computer alone.
    await window.connect({ code, document: documentOf(note("fresh"), [], { version: 1 }) });
    expect(
      window.take("document:update").at(-1)?.document.pins,
      `killed after ${writes} writes`,
    ).toHaveLength(2);
    expect(textsOf(window), `killed after ${writes} writes`).toEqual(texts);
    window.close();
  }
});

/**
 * Touches the pins' time without changing their text, so it counts as writing while the texts
 * expected at the end stay the same.
 */
const writeInPin = ({ session, clock }: TestWindow) =>
  session.operations.setDocument((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({ ...pin, updatedAt: clock.now() })),
  }));

/**
 * Opens the pin and touches the live note behind it, so the change lies in a note other than the
 * active one.
 */
const writeBehindPin = ({ session, clock }: TestWindow) =>
  session.operations.setDocument((document) => ({
    ...document,
    active: document.pins[0]!,
    live: { ...document.live, updatedAt: clock.now() },
  }));

test("who writes without a stop while his desktop is removed keeps all of it, and the desktop moves in the next pause", async () => {
  // Five words stand for five disturbed tries. The list also serves as a counter: as long as it
  // has five entries, no try has begun.
  const words = ["few", "words", "more", "than", "tries"];
  let text = "a";
  const moving: typeof relocation = {
    ...relocation,
    relocateToStandaloneRoom(...request) {
      // The relocation is made first and the word is written afterwards, so the result is already
      // out of date when the window gets it. Accepting it would lose the word. When the words have
      // run out, a try goes undisturbed.
      const moved = relocation.relocateToStandaloneRoom(...request);
      if (words.length > 0) {
        text += words.shift();
        window.write(text);
      }
      return moved;
    },
  };
  const storage = new MortalStorage();
  storage.setItem(PAIRING_CODE_KEY, GROUP_ROOM);
  let isComposing = false;
  const window = new TestWindow({ roomCode: GROUP_ROOM }, storage, undefined, {
    relocation: moving,
    isComposing: () => isComposing,
  });
  await window.connect({ document: documentOf(note("live"), [note("pin", "pinned")], { version: 5 }) });
  window.write(text);
  const { deviceId } = window.state;
  const removal = { targetDeviceId: deviceId, targetClientId: deviceId, removedBy: "phone" };
  window.receive({ type: "device:removed", disposition: "revoked", ...removal });
  const compose = () => {
    isComposing = true;
  };
  const writings = [
    () => window.write(text),
    () => writeInPin(window),
    () => writeBehindPin(window),
    compose,
  ];
  // Something is written every 4900 ms, just short of the five-second pause that lets a move
  // begin. The empty last step adds a round, so that the start of composing is followed by a check
  // as well.
  for (const writeNext of [...writings, () => {}]) {
    window.clock.advance(4900);
    // Lets waiting promises run first, so that a try that has begun would show in the number of
    // words.
    await new Promise(setImmediate);
    expect(words, "tries while he writes").toHaveLength(5);
    writeNext();
  }
  // Nothing is typed for ten seconds more, which would be pause enough. The open composition alone
  // holds the move back.
  window.clock.advance(10_000);
  await new Promise(setImmediate);
  expect(words, "tries while he composes a word").toHaveLength(5);
  isComposing = false;
  // Each disturbed try needs a new pause, so the clock goes on by five seconds at each poll until
  // the words are used up and a move succeeds.
  await vi.waitFor(() => {
    window.clock.advance(5000);
    expect(window.state.selfRemoved).toBe(true);
  });
  expect(textsOf(start(storage))).toEqual(["afewwordsmorethantries", "pinned"]);
  window.close();
});

test("the pin board of a removed desktop asks for a restart only when the main window doesn't move", async () => {
  const storage = new MortalStorage();
  const board = new TestWindow({ roomCode: GROUP_ROOM, auxiliary: true }, storage);
  // Both windows share the storage and the clock, so one advance moves time for both. Only the
  // board is told of the removal, so the main window stays where it is.
  const main = new TestWindow({ roomCode: GROUP_ROOM }, storage, board.clock);
  storage.setItem(PAIRING_CODE_KEY, GROUP_ROOM);
  await board.connect({ document: documentOf(note("live"), [], { version: 5 }) });
  const { deviceId, clientId } = board.state;
  const removal = { targetDeviceId: deviceId, targetClientId: clientId, removedBy: "phone" };
  board.receive({ type: "device:removed", disposition: "revoked", ...removal });
  board.clock.advance(10_000);
  board.write("typed last");
  board.clock.advance(20_000);
  // Thirty seconds have passed since the removal but 20 since the board's last text, and there is
  // no error yet.
  expect(board.state).toMatchObject({ status: "error", error: null });
  main.write("typed there");
  board.clock.advance(10_000);
  // The board's own text is 30 seconds old now, but the main window wrote ten seconds ago. Its
  // text has reached the board through the storage, and the request to restart comes only after 20
  // seconds more.
  expect(board.state).toMatchObject({ error: null, document: { live: { text: "typed there" } } });
  board.clock.advance(20_000);
  expect(board.state.error).toContain("Restart Vantorel to finish.");
  main.close();
  board.close();
});

test("a removed desktop stays as long as somebody writes on its pin board, also behind a word that the relay hasn't answered", async () => {
  const storage = new MortalStorage();
  storage.setItem(PAIRING_CODE_KEY, GROUP_ROOM);
  const main = new TestWindow({ roomCode: GROUP_ROOM }, storage, undefined, { relocation });
  const board = new TestWindow({ roomCode: GROUP_ROOM, auxiliary: true }, storage, main.clock);
  for (const window of [main, board])
    await window.connect({ document: documentOf(note("live"), [], { version: 5 }) });
  // Written before the removal and left unanswered by the relay, so the later texts queue up
  // behind an update that is still open.
  board.write("a");
  const { deviceId } = main.state;
  const removal = { targetDeviceId: deviceId, targetClientId: deviceId, removedBy: "phone" };
  for (const window of [main, board])
    window.receive({ type: "device:removed", disposition: "revoked", ...removal });
  // The steps add up to 16 seconds, yet no gap reaches five. The main window must notice the
  // board's writing, since nothing is typed in its own.
  for (const text of ["a sen", "a sentence", "a sentence of", "a sentence of words"]) {
    board.write(text);
    main.clock.advance(4000);
    await new Promise(setImmediate);
    expect(main.state.selfRemoved).toBe(false);
  }
  main.clock.advance(5000);
  await vi.waitFor(() => expect(main.state.selfRemoved).toBe(true));
  expect(textsOf(start(storage))).toEqual(["a sentence of words"]);
  for (const page of [main, board]) page.close();
});

test("a desktop brings everything into its group's room, wherever it is killed on the way", async () => {
  let hasMoved = false;
  for (let writes = 0; !hasMoved; writes++) {
    const storage = new MortalStorage();
    storage.setItem(PAIRING_CODE_KEY, "654321");
    let reopened = 0;
    const reopen = () => void reopened++;
    let window = start(storage, true, reopen);
    const pins = [note("one", "one"), note("two", "two")];
    await window.connect({ code: "654321", document: documentOf(note("live"), pins, { version: 5 }) });
    window.write("typed last");
    const phone = { deviceId: "phone", deviceKind: "mobile", deviceName: "Phone", pairedAt: 1 } as const;
    const { group } = window.state;
    // The group's room has a higher version, a pin of its own and a phone among its members, so
    // the desktop's notes have to be added to a document that others already use.
    const there = {
      document: documentOf(note("other"), [note("theirs", "theirs")], { version: 9 }),
      group: { ...group, members: [...group.members, phone] },
    };

    storage.writesLeft = writes;
    window.lose();
    await window.connect(there);
    window.clock.advance(5000);
    await vi.waitFor(() => expect(reopened > 0 || window.state.error).toBeTruthy());
    hasMoved = reopened > 0;
    storage.writesLeft = Number.POSITIVE_INFINITY;
    // Restarts until the cleanup record is gone, and at least twice, so that a start after a
    // finished move is covered too. An eighth restart may still happen; needing a ninth fails the
    // test.
    for (let starts = 0; storage.getItem(ROOM_RELOCATION_CLEANUP_KEY) !== null || starts < 2; starts++) {
      expect(starts, `killed after ${writes} writes`).toBeLessThan(8);
      window.close();
      window = start(storage, true, reopen);
      await window.connect(there);
      await new Promise((resolve) => setTimeout(resolve));
    }
    // The room's own texts are left out and the rest is sorted, as the order isn't under test. A
    // note brought over twice would show up as an extra entry.
    const own = textsOf(window).filter((text) => text !== "theirs" && text !== "");
    expect(own.sort(), `killed after ${writes} writes`).toEqual(["one", "two", "typed last"]);
    window.close();
  }
});

test.each(["main", "board"])(
  "a desktop reaches its group's room also when somebody writes in the %s window during each try",
  async (where) => {
    const storage = new MortalStorage();
    storage.setItem(PAIRING_CODE_KEY, "654321");
    const reopen = vi.fn();
    let text = "a";
    const moving: typeof relocation = {
      ...relocation,
      relocateDesktopRoom(...request) {
        const moved = relocation.relocateDesktopRoom(...request);
        // The text grows from "a" to six letters, which disturbs five tries. The next one finds
        // nothing newly written and can go through, with "abbbbb" as the text to look for.
        if (text.length < 6) {
          text += "b";
          (where === "board" ? board : window).write(text);
        }
        return moved;
      },
    };
    const window: TestWindow = new TestWindow({ roomCode: "654321" }, storage, undefined, {
      relocation: moving,
      reopen,
    });
    const board = new TestWindow({ roomCode: "654321", auxiliary: true }, storage, window.clock);
    await window.connect({ code: "654321", document: documentOf(note("live"), [], { version: 5 }) });
    window.lose();
    await window.connect({ document: documentOf(note("other"), [], { version: 9 }) });
    await vi.waitFor(() => {
      window.clock.advance(5000);
      expect(reopen).toHaveBeenCalled();
    });
    expect(textsOf(start(storage))).toContain("abbbbb");
    for (const page of [window, board]) page.close();
  },
);
