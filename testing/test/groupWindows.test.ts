/*
 * Plays two computers, each with a window and a relay, through pairing, lost connections,
 * deletions and restorations, and checks that both end with the same notes. Nothing moves by
 * itself: edits wait in links until `comeToRest` delivers them, and timers wait until the manual
 * clock is advanced. So what a test leaves out between two edits matters as much as what it calls,
 * since that is what makes the edits simultaneous. Most tests pair the computers with a code from
 * `host` that the other passes to `join`.
 */
import { MEDIA_PLACEHOLDER, type NuvrelNote, setRichTextMarks } from "@vantorel/protocol";
import { createWindowMedia } from "@vantorel/renderer/media/createWindowMedia";
import { NoteEditing } from "@vantorel/renderer/screens/note/NoteEditing";
import { ManualClock } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Network } from "../../relay/test/groupBridge/support/network.js";
import { Computer } from "./people/computer.js";
import { createWindowAuthor, saveLiveNote } from "./people/writing.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

let clock: ManualClock;
let one: Computer;
let two: Computer;
beforeEach(async () => {
  // Both computers share this network and this clock, so one `advance` runs the due timers of
  // both.
  const network = new Network();
  clock = new ManualClock();
  one = await Computer.start(0, network, clock);
  two = await Computer.start(1, network, clock);
  await comeToRest(one, two);
});
afterEach(async () => {
  await one.close();
  await two.close();
});

/** Lets all messages arrive, until nobody has anything more to say. */
async function comeToRest(...computers: Computer[]): Promise<void> {
  // Asked anew in each round, since a delivery may give other links something to send.
  const links = () => computers.flatMap(({ relay }) => relay.links.filter(({ hasMessages }) => hasMessages));
  // A delivery sets the count back, so it ends only after about 20 quiet rounds in a row, some 40
  // ms. A single quiet round proves little, because work between two messages may still be under
  // way.
  for (let idle = 0; idle < 20; idle++) {
    for (const link of links()) {
      link.deliver(false);
      idle = 0;
    }
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}

/** The same again and again: attachments lie on a real disk, which takes its own time. */
const comeToRestUntil = (isSo: () => boolean) =>
  vi.waitUntil(
    async () => {
      await comeToRest(one, two);
      // Asked again after each rest, so a condition may itself advance the clock to bring about
      // the next round.
      return isSo();
    },
    { interval: 0 },
  );

test.each([false, true])(
  "what a window was writing while its notes got other ids is there once (lost connection: %s)",
  async (isCut) => {
    const goOn = async () => {
      // The cut comes before the clock moves, so the edits made just before it have not been
      // delivered by `comeToRest`.
      if (isCut) two.desktop.main.cut();
      clock.advance(2000);
      await comeToRest(one, two);
    };
    // The first argument is the present text of the note to write in, the second is what is added
    // at its end. An empty first argument means the empty note. Later calls must therefore name
    // the text as it has become.
    one.write("", "Milk");
    two.savePin("Rye");
    two.write("", "Bread");
    await comeToRest(one, two);

    // Its relay hears of all this only when the groups are one.
    two.write("Bread", ", salt");
    two.write("Rye", "!");
    const { pairingCode } = await one.bridge.mesh.host("654321");
    await two.bridge.mesh.join({ pairingCode });
    two.write("Bread, salt", ", eggs");
    await goOn();
    // "Bread" has got ", salt" before the pairing and ", eggs" right after it, "Rye" its "!"
    // before. Each addition must be there once, under whichever id the note has now.
    expect(two.texts).toEqual(["Bread, salt, eggs", "Milk", "Rye!"]);
    expect(one.texts).toEqual(two.texts);

    two.write("Rye!", "!");
    two.write("Milk", " and honey");
    // The two edits above have had no rest to be delivered in, so the computer leaves the group
    // with them fresh.
    await two.bridge.node.remove(one.bridge.localDeviceId);
    two.write("Rye!!", "!");
    await goOn();
    expect(two.bridge.isStandalone).toBe(true);
    two.write("Rye!!!", "!");
    await comeToRest(two);
    // "Rye!" has got three more marks: one before the removal, one right after it and one when the
    // computer stood alone. "Milk" came from the other computer, but stays with its addition.
    expect(two.texts).toEqual(["Bread, salt, eggs", "Milk and honey", "Rye!!!!"]);
  },
);

test("pins that windows delete by the id from before a pairing are gone on all computers", async () => {
  one.savePin("Oat");
  two.savePin("Rye");
  await comeToRest(one, two);
  const { pairingCode } = await one.bridge.mesh.host("654321");
  // No `comeToRest` follows before the deletions: it would bring the windows the new ids, and they
  // would no longer delete by the old ones.
  await two.bridge.mesh.join({ pairingCode });
  // One of the two groups has given its notes other ids.
  for (const { document, window } of [one, two])
    createWindowAuthor(window).deletePin(document.pins[0]!, clock.now());
  await comeToRest(one, two);
  expect([one.texts, two.texts]).toEqual([[], []]);
  const history = one.window.getState().autoDeletedNotes.map(({ note }) => note.text);
  // Sorted, since the order of the two deletions is not what counts here.
  expect(history.sort()).toEqual(["Oat", "Rye"]);
});

test("what two clear while they are apart is in the history once", async () => {
  const { pairingCode } = await one.bridge.mesh.host("654321");
  await two.bridge.mesh.join({ pairingCode });
  await comeToRest(one, two);
  one.write("", "Milk");
  await comeToRest(one, two);
  // From here each clears its own copy of "Milk" without hearing of the other's clearing.
  one.network.setOnline(two.deviceId, false);
  for (const { document, window } of [one, two]) {
    const { operations } = window;
    const write = (live: NuvrelNote) =>
      operations.setDocument((current) => ({ ...current, live, active: live })).live;
    // The little that the editing needs of its surroundings: writing and the history go to the
    // window's real operations, the rest does nothing.
    const host = {
      write,
      showTextLimit() {},
      dropRefused() {},
      deletedNotes: { autoDeletedNotes: [], ...operations },
    };
    new NoteEditing(document.live, () => host).clear();
    // The second computer clears half a second later than the first, so the two clearings differ
    // in time and must still become one entry.
    clock.advance(500);
    await comeToRest(one, two);
  }
  one.network.setOnline(two.deviceId, true);
  clock.advance(3000);
  await comeToRest(one, two);
  for (const { texts, window } of [one, two])
    expect([texts, window.getState().autoDeletedNotes.map(({ note }) => note.text)]).toEqual([[], ["Milk"]]);
});

test.each(["cut off", "removed"])(
  "of many pins that others have deleted, those in which a computer has written that was %s are there when it is back",
  async (way) => {
    const pair = async () => {
      const { pairingCode } = await one.bridge.mesh.host("654321");
      await two.bridge.mesh.join({ pairingCode });
    };
    const deletePins = (...texts: string[]) => {
      // Finds pins by their text in the first computer's window, so a pin that the second has
      // changed unheard must be named by its old text.
      for (const pin of one.document.pins.filter(({ text }) => texts.includes(text)))
        createWindowAuthor(one.window).deletePin(pin, clock.now());
    };
    await pair();
    // More than the history holds.
    const texts = Array.from("abcdefghijklmn");
    for (const text of ["seen", ...texts]) one.savePin(text);
    await comeToRest(one, two);
    one.network.setOnline(two.deviceId, false);
    if (way === "removed") {
      await comeToRest(one, two);
      // Messages are delivered while the removal is pending, so that it cannot stall on one that
      // it waits for.
      await Promise.all([one.bridge.node.remove(two.deviceId), comeToRest(one, two)]);
      await Promise.all([two.bridge.node.remove(one.deviceId), comeToRest(one, two)]);
      for (const { window } of [one, two]) window.operations.setEditing(true);
      await comeToRest(one, two);
    }
    // Writes in the 14 lettered pins but not in "seen". The first computer does not hear of it and
    // deletes all 15 by their old texts.
    for (const text of texts) two.write(text, "!");
    deletePins("seen", ...texts);
    await comeToRest(one, two);
    expect([one.texts, two.texts.length]).toEqual([[], 15]);

    one.network.setOnline(two.deviceId, true);
    if (way === "removed") await pair();
    await comeToRest(one, two);
    const written = texts.map((text) => `${text}!`);
    // The 14 pins with a "!" are back on both, since writing outlives a deletion made without
    // knowledge of it. "seen" stays away, because nobody has written in it.
    expect([one.texts, two.texts]).toEqual([written, written]);
    // Now the deletion is made with the written text in view, so it must hold on both computers.
    deletePins(...written);
    await comeToRest(one, two);
    expect([one.texts, two.texts]).toEqual([[], []]);
  },
);

test.each([
  [false, false, ["Milk", "Tea"]],
  [true, false, ["Milk", "Tea"]],
  [false, true, ["Milk", "Tea"]],
  [false, true, ["Milk, eggs", "Tea"]],
])(
  "a note that one saves while another computer's timer clears it is a pin with all of its text (heard of first: %s, restored there: %s): %j",
  async (isLate, isRestored, texts) => {
    const { pairingCode } = await one.bridge.mesh.host("654321");
    await two.bridge.mesh.join({ pairingCode });
    one.write("", "Milk");
    // The deadline is set by hand, 20 seconds from now, and the clock is later advanced by exactly
    // that much.
    const timer = { autoClearSeconds: 15, autoClearDeadline: clock.now() + 20_000 } as const;
    one.window.operations.setDocument((document) => ({ ...document, ...timer }));
    await comeToRest(one, two);
    // Offline, the first computer saves the note before it can hear of the timer. In the late case
    // it stays online, but its saving is not delivered before the other computer has cleared the
    // note.
    if (!isLate) one.network.setOnline(one.deviceId, false);
    if (texts.includes("Milk, eggs")) one.write("Milk", ", eggs");
    saveLiveNote(createWindowAuthor(one.window), clock.now());
    if (!isLate) await comeToRest(one);
    clock.advance(20_000);
    two.desktop.main.clearDueNote();
    // Only the second computer's links are served, so the clearing and what follows are settled
    // there before the saving arrives.
    await comeToRest(two);
    const author = createWindowAuthor(two.window);
    if (isRestored) author.restorePin(author.history[0]!.id, "", clock.now());
    two.write("", "Tea");
    await comeToRest(two);
    one.network.setOnline(one.deviceId, true);
    await comeToRest(one, two);
    // When the timer comes first, it has cleared the note all the same.
    const history = isLate ? [{ deletionReason: "timer" }] : [];
    // The lengths must match too, so a second pin of the same note or a leftover history entry
    // fails here.
    for (const { texts: shown, window } of [one, two])
      expect([shown, window.getState().autoDeletedNotes]).toMatchObject([texts, history]);
  },
);

test("bold that one takes away while others type in the note is gone in all windows", async () => {
  const { pairingCode } = await one.bridge.mesh.host("654321");
  await two.bridge.mesh.join({ pairingCode });
  one.savePin("Oat");
  await comeToRest(one, two);
  const format = (bold: boolean) =>
    one.window.operations.setDocument((document) => ({
      ...document,
      pins: document.pins.map((pin) => ({
        ...pin,
        richText: setRichTextMarks(pin.text, pin.richText, { start: 0, end: 3 }, { bold }),
      })),
    }));
  format(true);
  await comeToRest(one, two);
  format(false);
  // Typed before the removal of bold is delivered. The new letter stands right at the end of the
  // bold range, so it must not bring the mark back.
  two.write("Oat", "s");
  await comeToRest(one, two);
  for (const { document } of [one, two]) {
    expect(document.pins[0]!.text).toBe("Oats");
    // No rich text at all counts the same as rich text without ranges.
    expect(document.pins[0]!.richText?.ranges ?? []).toEqual([]);
  }
});

test("a pin that was restored at once is there once, also when somebody writes in it before the relay has answered", async () => {
  const author = createWindowAuthor(one.window);
  const restore = () => author.restorePin(author.history[0]!.id, "", clock.now());
  const listHistory = () => author.history.map(({ note }) => note.text);
  one.savePin("Oat");
  await comeToRest(one);
  author.deletePin(one.document.pins[0]!, clock.now());
  restore();
  const shown: string[][] = [];
  // Goes on like `comeToRest`, but looks at the history after each delivery: an entry that shows
  // up for a moment and goes again would be missed at the end.
  for (let idle = 0; idle < 20; idle++) {
    for (const link of one.relay.links.filter(({ hasMessages }) => hasMessages)) {
      link.deliver(true);
      idle = 0;
      shown.push(listHistory());
    }
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  expect(shown.flat()).toEqual([]);

  author.deletePin(one.document.pins[0]!, clock.now());
  // This time the deletion is settled before the pin is restored, and the restoration is what is
  // still under way when the letter is typed.
  await comeToRest(one);
  restore();
  one.write("Oat", "s");
  await comeToRest(one);
  expect([one.texts, listHistory()]).toEqual([["Oats"], []]);
});

test.each([
  [false, false],
  [true, false],
  [false, true],
])(
  "a pin that two computers restore at once has its text once, and goes on with what both add (one started again: %s, one without its relay: %s)",
  async (isRestarted, isCut) => {
    const { pairingCode } = await one.bridge.mesh.host("654321");
    await two.bridge.mesh.join({ pairingCode });
    one.savePin("Oat");
    await comeToRest(one, two);
    if (isCut) one.desktop.main.cut();
    // A window that is cut off cannot pass its deletion on, so then both delete the pin
    // themselves. Otherwise the second computer hears of it from the first.
    for (const { window, document } of isCut ? [one, two] : [one])
      createWindowAuthor(window).deletePin(document.pins[0]!, clock.now());
    await comeToRest(one, two);
    if (isRestarted) {
      await two.restart();
      clock.advance(2000);
      await comeToRest(one, two);
    }
    // Apart, each restores the pin from its own history without knowing that the other does so
    // too.
    one.network.setOnline(one.deviceId, false);
    for (const { window } of [one, two]) {
      const author = createWindowAuthor(window);
      author.restorePin(author.history[0]!.id, "", clock.now());
    }
    clock.advance(2000);
    await comeToRest(one, two);
    one.network.setOnline(one.deviceId, true);
    await comeToRest(one, two);
    expect([one.texts, two.texts]).toEqual([["Oat"], ["Oat"]]);
    one.write("Oat", "s");
    two.write("Oat", "!");
    await comeToRest(one, two);
    expect(one.texts).toEqual(two.texts);
    // Both add at the end of "Oat" at the same time, so either order is right, as long as both
    // computers show the same one.
    expect(["Oats!", "Oat!s"]).toContain(one.texts[0]);
  },
);

test.each([
  ["", ["Bread", "Milk"]],
  ["Rye", ["Bread", "Milk", "Rye"]],
])(
  "what a window wrote without its relay before a pairing stays apart (known before: %j)",
  async (known, texts) => {
    two.write("", "Bread");
    one.write("", known);
    await comeToRest(one, two);
    one.desktop.main.cut();
    // Saving makes "Rye" a pin and leaves the live note empty, so that "Milk" starts a note of its
    // own. With nothing known, the live note is still empty.
    if (known) saveLiveNote(createWindowAuthor(one.window), clock.now());
    one.write("", "Milk");
    const { pairingCode } = await two.bridge.mesh.host("654321");
    await one.bridge.mesh.join({ pairingCode });
    // One long advance would not do: a timer that is set by a delivered message can only run in
    // the round after it.
    for (let round = 0; round < 3; round++) {
      clock.advance(2000);
      await comeToRest(one, two);
    }
    expect([one.texts, two.texts]).toEqual([texts, texts]);
  },
);

/** Opens the computer's window anew, with attachments and nothing of them in its store. */
function openWithAttachments({ desktop }: Computer) {
  const media = createWindowMedia({ clock, events: new EventTarget() });
  desktop.main.close();
  // Set between closing and opening, so that the new window starts with these attachments and not
  // with the former ones.
  desktop.main.attachments = media;
  desktop.main.open();
  return media;
}

test.each(["desk", undefined])(
  "a file that comes after its note reaches the other computer's disk, though nobody looks at it (marked as uploading: %s)",
  async (uploadingDeviceId) => {
    const { pairingCode } = await one.bridge.mesh.host("654321");
    await two.bridge.mesh.join({ pairingCode });
    const [media] = [openWithAttachments(one), openWithAttachments(two)];
    await comeToRest(one, two);
    const file = { id: "a", assetId: "a", kind: "file", name: "a.txt", mimeType: "text/plain" } as const;
    const attach = (more: object) => {
      // The size is that of "hello", and offset 0 is where the placeholder stands, which becomes
      // the pin's whole text.
      const attachments = [{ ...file, size: 5, textOffset: 0, ...more }];
      one.window.operations.setDocument((document) => ({
        ...document,
        pins: document.pins.map((pin) => ({ ...pin, text: MEDIA_PLACEHOLDER, attachments })),
      }));
    };
    one.savePin("");
    attach({ uploadingDeviceId });
    await comeToRest(one, two);
    expect(two.document.pins).toMatchObject([{ attachments: [{ assetId: "a" }] }]);

    const access = () => one.window.getState();
    const onShared = vi.fn();
    // Not awaited: the upload needs the deliveries and the clock that the following lines move,
    // and would never end before them.
    void media.shareNewAttachment("123456", access(), file, new Blob(["hello"])).then(onShared);
    await comeToRestUntil(() => {
      clock.advance(500);
      return onShared.mock.calls.length > 0;
    });
    // The end of the upload is news, without it the other computer looks again after a while.
    if (uploadingDeviceId) attach({});
    else clock.advance(1000);
    await comeToRestUntil(() => two.relay.holdsAsset("a"));
    // With the first computer gone and a new window on the second, the file can only come from
    // what the second computer's relay holds.
    await one.close();

    const loading = openWithAttachments(two);
    await comeToRest(two);
    // The promise is kept until the messages have been delivered; awaiting it at once would hold
    // up the deliveries that it may depend on.
    const found = loading.getAttachmentBlob("123456", two.window.getState(), file);
    await comeToRest(two);
    expect(await (await found).text()).toBe("hello");
  },
);
