/*
 * Drives two or three desktops in one process over a shared test network and checks that their
 * rooms end up with the same live note, pins and history. A test usually starts desktops, pairs
 * them, and then edits through the same room functions that the relay uses, while the network
 * takes devices offline, cuts links or refuses changes, or the disk kills or fails a write.
 * Changes travel from a room into the group and from there into the rooms of the others, so
 * results on another desktop are mostly awaited and not read at once. The started desktops sit in
 * one list that is emptied after each test.
 */
import { readFileSync, rmSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { type DocumentUpdateMessage, IS_IN_HISTORY, type LiveDocument } from "@vantorel/protocol";
import { afterEach, expect, test, vi } from "vitest";
import { GROUP_NOT_OPENED } from "../../src/group/ensureGroupBridge.js";
import { prepareForDataReset } from "../../src/group/prepareForDataReset.js";
import { STORAGE_FULL } from "../../src/groupBridge/leftOut.js";
import { createTextHistory } from "../../src/merging/textHistory.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import { runInMutationScope } from "../../src/messages/mutationScope.js";
import { updatePresence } from "../../src/messages/presence.js";
import { autoDeleteNote, changeRoom } from "../../src/rooms/changeRoom.js";
import { cancelScheduledPersistence, PERSISTENCE_RETRY_MS, persistNow } from "../../src/state/persistence.js";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

/**
 * Put into the network's refusals, this makes a group change fail for want of space. The room
 * treats it unlike a plain error: the change then stays in the room and typing resolves, whereas
 * after a plain error the change is rejected and taken back.
 */
const GROUP_IS_FULL = Object.assign(new Error("full"), { code: "replica_limit" });

/**
 * Whatever stands here is stopped after the test. A test that constructs a desktop itself has to
 * push it here too, or it would go on running into the next test.
 */
const desktops: Desktop[] = [];
/**
 * The index gives each desktop its identity, so the first is pc0 and the second pc1, and tests
 * rely on pc0 being the lower id. The default network is made anew for each call, so desktops of
 * separate calls can't reach each other unless a network is passed in.
 */
async function startDesktops(count: number, network = new Network()): Promise<Desktop[]> {
  const started = Array.from({ length: count }, (_, index) => new Desktop(index, network));
  // Listed before they start, so that a start that throws halfway still leaves all of them to be
  // stopped.
  desktops.push(...started);
  for (const desktop of started) await desktop.start();
  return started;
}
/**
 * Resolves when both list the same members in the same order. Texts and pins aren't compared here,
 * so a test that depends on content arriving later has to wait for it itself.
 */
async function pair(host: Desktop, joiner: Desktop): Promise<void> {
  const { pairingCode } = await host.bridge.mesh.host("654321");
  await joiner.bridge.mesh.join({ pairingCode });
  await vi.waitFor(() => expect(joiner.members).toEqual(host.members));
}
afterEach(async () => {
  // One test replaces setTimeout, and stopping a desktop under fake timers could wait for ever, so
  // the real ones come back first. splice(0) empties the list before the first stop, so a failing
  // stop doesn't hand these desktops on to the next test.
  vi.useRealTimers();
  for (const desktop of desktops.splice(0)) await desktop.stop();
});

test("a pin made on one computer appears on the other, from before and after they paired", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await one.pin("Milk");
  await two.pin("Bread");
  await pair(one, two);
  // Milk was pinned first and Bread is still expected first: the expected lists are alphabetical,
  // so the order in which pins were made or came in plays no part.
  expect([one.pins, two.pins]).toEqual([
    ["Bread", "Milk"],
    ["Bread", "Milk"],
  ]);
  // Both pin at the same moment, so neither change can have been made with knowledge of the other.
  await Promise.all([one.pin("Eggs"), two.pin("Salt")]);
  await vi.waitFor(() => {
    expect(one.pins).toEqual(["Bread", "Eggs", "Milk", "Salt"]);
    expect(two.pins).toEqual(one.pins);
  });
  // A desktop isn't among its own peers: two lists pc0 and not itself.
  expect(two.bridge.onlinePeers.map(({ deviceId }) => deviceId)).toEqual(["pc0"]);
});

test("a computer that doesn't answer isn't shown as there, until it does", async () => {
  const network = new Network();
  const [one, two] = (await startDesktops(2, network)) as [Desktop, Desktop];
  await pair(one, two);
  // The counts are read straight after the switch, with no wait, so silence has to show at once.
  // The rows stand for silent and answering again, the columns for one and two. While pc1 is
  // silent, one counts 0 peers, but two still counts 1, because pc0 goes on answering it.
  const shown = [true, false].map((isSilent) => {
    network.setSilent("pc1", isSilent);
    return [one, two].map(({ bridge }) => bridge.onlinePeers.length);
  });
  expect(shown).toEqual([
    [0, 1],
    [1, 1],
  ]);
});

// The pieces add up to the same text in each case; what differs is the number of changes. As many
// are written after the restore as were lost, then fewer (two lost, one written), then more (one
// lost, two written), so changes made after the restore can't be mistaken for those lost with the
// files.
test.each([
  [[" and eggs"], [", bread"]],
  [[" and", " eggs"], [", bread"]],
  [[" and eggs"], [",", " bread"]],
])(
  "who goes on with his files from a backup has what he had written since, %j, and what he writes now, %j",
  async (lost, written) => {
    const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
    await pair(one, two);
    await one.type("Milk");
    await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk"));
    // The copy is made while both show "Milk". Calling the returned function later puts the
    // desktop back to this point, without what it has written since.
    const restore = await one.backUp();
    for (const text of lost) await one.type(text);
    await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk and eggs"));

    // With two out of reach, the restored desktop can't learn what it has lost before it writes
    // on. It therefore adds ", bread" to "Milk", while two still holds "Milk and eggs".
    one.network.setOnline(two.deviceId, false);
    await restore();
    for (const text of written) {
      await one.type(text);
      // Starting again after each piece makes sure that the writing also survives a restart in the
      // middle of the divergence.
      await one.start();
    }
    one.network.setOnline(two.deviceId, true);
    await vi.waitFor(() => {
      // The lost " and eggs" comes back from two and stands before ", bread", once.
      for (const { room } of [one, two]) expect(room.document.live.text).toBe("Milk and eggs, bread");
    });
  },
);

test("who pairs a new computer after his files came from a backup still comes together with the old one", async () => {
  const [one, two, three] = (await startDesktops(3)) as [Desktop, Desktop, Desktop];
  await pair(one, two);
  await one.type("Milk");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk"));
  const restore = await one.backUp();
  await one.type(" and eggs");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk and eggs"));
  one.network.setOnline(two.deviceId, false);
  await restore();
  await one.type(", bread");
  // The group takes in a new member while two is away and still holds " and eggs", which neither
  // of the two pairing here knows. Two has to be merged later with a group that has both another
  // text and another member.
  await pair(one, three);
  one.network.setOnline(two.deviceId, true);
  await vi.waitFor(() => {
    for (const { room } of [one, two, three]) expect(room.document.live.text).toBe("Milk and eggs, bread");
  });
});

test("the rooms are written after a letter, not because somebody moved the cursor", async () => {
  const [desktop] = (await startDesktops(1)) as [Desktop];
  const { relay, room } = desktop;
  // Starting may have scheduled a write already. Without this, the check after the presence update
  // couldn't tell an old timer from a new one.
  cancelScheduledPersistence(relay);
  // The casts stand in for complete messages; just the fields given here are supplied, so a
  // presence update that reads further ones needs them added here.
  const presence = { type: "presence:update", isEditing: true } as Parameters<typeof updatePresence>[1];
  const request = { relay, room, clientId: "window" } as Parameters<typeof updatePresence>[0];
  // This runs through the same scope as a real change, so it also shows that the scope by itself
  // schedules no write when nothing in the room has changed.
  await runInMutationScope(relay, room, () => updatePresence(request, presence));
  expect(relay.persistence?.timer).toBeUndefined();
  await desktop.type("a");
  expect(relay.persistence?.timer).toBeDefined();
});

test("what is written while two computers pair stays in the note that it was written in", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  const { pairingCode } = await one.bridge.mesh.host("654321");
  // Both writers watch this flag and stop as soon as the join resolves, so there are letters from
  // before, during and just after the merging of the groups.
  let isPaired = false;
  const joining = two.bridge.mesh.join({ pairingCode }).then(() => {
    isPaired = true;
  });
  // Returns exactly the letters whose typing was accepted: the letter is added after the awaited
  // steps of each round, so the result can be compared with what the rooms show.
  const write = async (desktop: Desktop, letter: string) => {
    let written = "";
    for (; !isPaired; written += letter) {
      await desktop.type(letter);
      await setImmediate(); // as letters come over a socket
    }
    return written;
  };
  const [texts] = await Promise.all([Promise.all([write(one, "a"), write(two, "b")]), joining]);
  // One text ends as the live note and the other as a pin, and which is which is left open by
  // sorting. The a's sort before the b's, in the order of the texts, so a single letter in the
  // wrong note or a lost one fails the comparison.
  await vi.waitFor(() => {
    for (const { room, pins } of [one, two]) expect([room.document.live.text, ...pins].sort()).toEqual(texts);
  });
});

test("what two began in an empty live note while their group joined another is one pin", async () => {
  const network = new Network();
  const [zero, one, two] = (await startDesktops(3, network)) as [Desktop, Desktop, Desktop];
  await pair(one, two);
  network.setOnline(two.deviceId, false);
  await two.type("Bread");
  // The join happens inside a change that has already begun. The document read at the start
  // belongs to the former group, and the text "Milk" is then written onto that old live note after
  // the group has changed.
  await runInMutationScope(one.relay, one.room, async () => {
    const { document } = one.room;
    // The group with the lower id keeps its live note.
    const { pairingCode } = await zero.bridge.mesh.host("654321");
    await one.bridge.mesh.join({ pairingCode });
    // This builds on the note from before the join, with its former id, which is how a window's
    // late edit would look.
    const live = { ...document.live, text: "Milk", updatedAt: Date.now() };
    changeRoom(one.relay, one.room, { document: { ...document, live, active: live } });
  });
  network.setOnline(two.deviceId, true);
  await vi.waitFor(() => {
    // Two pins would be joined as "Bread|Milk", which isn't in the list, so this demands one pin
    // with both words. Their order is open, since both began in an empty note without seeing each
    // other.
    for (const { pins } of [zero, one, two]) expect(["Bread Milk", "Milk Bread"]).toContain(pins.join("|"));
  });
});

test("whoever is left alone goes on in a group of its own with all pins, and may pair again", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await one.pin("Milk");
  await two.pin("Bread");
  await pair(one, two);
  // The ids as they were in the common group; going alone may give the pins new ones.
  const invited = two.room.document.pins.map(({ id }) => id);

  await one.bridge.node.remove(two.deviceId);
  await one.handle();
  expect(one.bridge.isStandalone).toBe(true);
  // A group of one is named after its device, and the pins of both former members stay with the
  // one left behind.
  expect([one.members, one.pins, one.room.group.groupId]).toEqual([["pc0"], ["Bread", "Milk"], "local:pc0"]);
  // What a window was typing into the pins under their former ids finds them.
  const present = one.room.document.pins.map(({ id }) => id).sort();
  // Both lists are sorted and compared as a whole, so each former id has to lead to a pin of its
  // own and no present pin is without one.
  expect(invited.map((id) => one.bridge.findNoteId(id)).sort()).toEqual(present);
  await one.pin("Eggs");

  // The other one was told, and goes on in a room of its own.
  await vi.waitFor(() => expect(two.members).toEqual(["pc0"]));
  // The removed desktop changes to another room code before it opens its group again; the notes
  // come along from the former one.
  two.enterRoom("222222");
  await two.openGroup();
  expect([two.members, two.pins]).toEqual([["pc1"], ["Bread", "Milk"]]);
  await two.pin("Salt");

  await pair(one, two);
  await one.pin("Rice");
  // Bread and Milk were in both groups when they parted and are expected once, beside the three
  // pins that were added apart or afterwards.
  await vi.waitFor(() => expect(two.pins).toEqual(["Bread", "Eggs", "Milk", "Rice", "Salt"]));
  expect(one.pins).toEqual(two.pins);
});

test.each(["saved", "deleted"])(
  "a removed computer that pairs again finds the live note of the others, who have %s the former one",
  async (end) => {
    const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
    await pair(one, two);
    await one.type("Milk");
    await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk"));
    await one.bridge.node.remove(two.deviceId);
    await vi.waitFor(() => expect(two.members).toEqual(["pc0"]));
    await one.handle();
    // Its group has the lower id, and would keep its live note.
    two.enterRoom("222222");
    await two.openGroup();

    // Half of the 60 seconds is used up. After the pairing the deadline has to be later than this
    // one, so joining gives the live note more time.
    const autoClearDeadline = Date.now() + 30_000;
    // The former live note moves to the pins under its own id, and a new one with the id "next"
    // takes its place. The returning desktop still has the former one as its live note.
    await one.edit((document) => {
      const live = { ...document.live, id: "next", text: "Bread", updatedAt: Date.now() };
      const timer = { autoClearSeconds: 60, autoClearDeadline } as const;
      return { ...document, ...timer, live, active: live, pins: [document.live] };
    });
    // Now the former note is neither live nor pinned at the others, and the returning desktop must
    // not bring it back.
    if (end === "deleted") await one.edit((document) => ({ ...document, pins: [] }));
    await pair(one, two);
    await vi.waitFor(() => {
      for (const { pins, room } of [one, two]) {
        // "Bread" stays live in both cases. "Milk" is a pin where it was saved and is gone where
        // it was deleted, though two comes with it as its live note.
        expect([room.document.live.text, pins]).toEqual(["Bread", end === "saved" ? ["Milk"] : []]);
        expect(room.document.autoClearDeadline).toBeGreaterThan(autoClearDeadline);
      }
    });
  },
);

/**
 * Replaces the whole list of cleared notes and leaves the document alone. An entry that isn't in
 * the new list is thereby deleted from the history.
 */
const changeHistory = ({ relay, room }: Desktop, autoDeletedNotes: typeof room.autoDeletedNotes) =>
  runInMutationScope(relay, room, async () => changeRoom(relay, room, { autoDeletedNotes }));

// The columns are the number of computers, the one that removes, the one removed, and the one that
// invites afterwards, as indexes. In the first row the remover invites; in the other two it is the
// removed computer.
test.each([
  [2, 0, 1, 0],
  [2, 1, 0, 0],
  [3, 0, 1, 1],
])(
  "of %i computers, %i removes %i; what that deletes alone stays with the others when it is back, invited by %i",
  async (count, first, second, inviting) => {
    const all = await startDesktops(count);
    const [one, two] = [all[first], all[second]] as [Desktop, Desktop];
    for (const other of all) if (other !== one) await pair(one, other);
    for (const text of ["Milk", "Bread, tea", "Salt", "Rice"]) await one.pin(text);
    await one.type("Family");
    // An entry with a note that was never on the board, so it tells changes of the history apart
    // from changes of the pins.
    const note = { ...one.room.document.live, id: "old", text: "Soap", createdAt: 1 };
    const entry = { id: "entry", note, deletedAt: 1, autoClearSeconds: 0, deletionReason: "manual" } as const;
    await changeHistory(one, [entry]);
    await vi.waitFor(() => {
      for (const { pins, room } of all)
        expect([pins.length, room.document.live.text, room.autoDeletedNotes.length]).toEqual([
          4,
          "Family",
          1,
        ]);
    });
    await one.bridge.node.remove(two.deviceId);
    await vi.waitFor(() => expect(two.members).not.toContain(two.deviceId));
    await one.handle();
    two.enterRoom("222222");
    await two.openGroup();

    // What he clears is in his history, and stands there still.
    const cleared = two.room.document.pins.find(({ text }) => text === "Bread, tea")!;
    // This both adds "Bread, tea" to two's history and drops the entry with "Soap" from it, since
    // the list is replaced.
    await changeHistory(two, [{ ...entry, id: "cleared", note: cleared }]);
    // Alone, two empties the live note, deletes "Milk" and turns "Bread, tea" into "Bread, eggs".
    // None of the three may undo anything at the others.
    await two.edit(({ live, pins, ...document }) => {
      const emptied = { ...live, text: "" };
      const kept = pins.filter(({ text }) => text !== "Milk");
      const cut = kept.map((pin) => (pin.text === "Bread, tea" ? { ...pin, text: "Bread, eggs" } : pin));
      return { ...document, live: emptied, active: emptied, pins: cut };
    });
    await one.edit((document) => ({
      ...document,
      pins: document.pins.filter(({ text }) => text !== "Salt"),
    }));
    await pair(...((inviting === first ? [one, two] : [two, one]) as [Desktop, Desktop]));
    await vi.waitFor(() => {
      // "Milk" is back because just two had deleted it, and "Salt" is gone because one had, though
      // two still brings it along. "Bread, tea" stays as the others have it, and two's version
      // becomes a pin beside it. "Rice" was touched by nobody and is there once.
      for (const { pins, room } of all) {
        expect([room.document.live.text, pins]).toEqual([
          "Family",
          ["Bread, eggs", "Bread, tea", "Milk", "Rice"],
        ]);
        // "Soap" is still in the history although two had deleted it, and two's entry for "Bread,
        // tea" isn't, since that note is on the board.
        expect(room.autoDeletedNotes.map((deleted) => deleted.note.text)).toEqual(["Soap"]);
      }
    });
  },
);

test("a pin stays on the board when somebody returns who had it as the live note before the groups became one", async () => {
  const network = new Network();
  const [zero, one, two] = (await startDesktops(3, network)) as [Desktop, Desktop, Desktop];
  await pair(one, two);
  await one.type("Bread");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Bread"));
  // From here on two keeps "Bread" as its live note, while for the others it becomes a pin.
  network.setOnline(two.deviceId, false);
  await zero.type("Milk");
  await pair(zero, one);
  // The deadline is already due, so "Milk" is cleared soon after the groups have become one, and
  // the live note is empty when two returns.
  const autoClearDeadline = Date.now();
  await zero.edit((document) => ({ ...document, autoClearSeconds: 60, autoClearDeadline }));
  await vi.waitFor(() => expect(one.room.document.live.text).toBe(""));

  network.setOnline(two.deviceId, true);
  await vi.waitFor(() => {
    // "Bread" is neither moved back into the live note nor cleared together with it, nor there
    // twice.
    for (const { pins, room } of [zero, one, two])
      expect([room.document.live.text, pins]).toEqual(["", ["Bread"]]);
  });
});

test.each([
  [1, 0, ""],
  [0, 1, ""],
  [1, 0, "Milk"],
  [0, 1, "Milk"],
])(
  "an empty live note gives way to a written one when computer %i invites %i; what is begun there meanwhile is a pin: '%s'",
  async (host, joiner, begun) => {
    // The first one's group has the lower id.
    const desktops = await startDesktops(2);
    // The empty note belongs to the group with the lower id, which would otherwise keep its own
    // live note. The written one has to win against that rule, whoever invites.
    const [empty, written] = desktops as [Desktop, Desktop];
    await written.type("Lecture 5");
    const pairing = pair(desktops[host]!, desktops[joiner]!);
    // One turn of the event loop lets the pairing begin, so that the word is typed while it is
    // under way.
    await setImmediate();
    if (begun) await empty.type(begun);
    await pairing;
    await written.type(", page 2");
    await vi.waitFor(() => {
      // Page 2 is typed after the pairing and has to land in "Lecture 5", which shows that the
      // written note is the one that went on as the live note.
      for (const { pins, room } of desktops)
        expect([room.document.live.text, pins]).toEqual(["Lecture 5, page 2", begun ? [begun] : []]);
    });
  },
);

/** Its first hello was at that time of its clock. */
async function openGroupAt(desktop: Desktop, pairedAt: number): Promise<void> {
  const { group } = desktop.room;
  // The room's group is replaced before it is opened, so that the stored time of pairing and the
  // clock agree. Done after openGroup, this would come too late for the first hello.
  desktop.room.group = { ...group, members: group.members.map((member) => ({ ...member, pairedAt })) };
  // The clock now stands still at that time. A test that needs a running one has to set it again,
  // as the one with the clock ahead does.
  desktop.now = () => pairedAt;
  await desktop.openGroup();
}

test("a removed computer pairs again, though its clock runs behind by now", async () => {
  const [one, two, three] = (await startDesktops(3)) as [Desktop, Desktop, Desktop];
  await pair(one, two);
  await pair(one, three);
  await one.bridge.node.remove(two.deviceId);
  await vi.waitFor(() => expect(two.members).toEqual(["pc0", "pc2"]));
  two.enterRoom("222222");
  // The clock says 500 ms, long before the time at which this computer was paired and removed, so
  // its new membership looks older than its removal.
  await openGroupAt(two, 500);
  await pair(one, two);
  expect(two.members).toEqual(["pc0", "pc1", "pc2"]);
});

test("a computer that was set up with a clock ahead of the time pairs as soon as that is right", async () => {
  const [one] = (await startDesktops(1)) as [Desktop];
  // Built by hand, because startDesktops would open the group by the right clock. Here the relay
  // starts first and the group is opened ten minutes ahead.
  const two = new Desktop(1, one.network);
  desktops.push(two);
  await two.startRelay();
  await openGroupAt(two, Date.now() + 600_000);
  // From here on the clock is right, so the pairing happens earlier than the time noted at the
  // first hello.
  two.now = Date.now;
  await two.pin("Milk");
  await pair(one, two);
  expect([one.members, one.pins]).toEqual([["pc0", "pc1"], ["Milk"]]);
});

test("who has lost the group's files goes on alone with all notes; none is lost or there twice when both pair again", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  for (const text of ["Bread", "Milk", "Salt"]) await one.pin(text);
  await pair(one, two);
  await two.type("Hello");
  await vi.waitFor(() => expect(one.room.document.live.text).toBe("Hello"));
  // The room has to be written before the group's files go, since after the restart it is what the
  // notes are taken from.
  await persistNow(two.relay);
  rmSync(two.stateFile);
  // The journal goes with the state file; left there, it could bring the group back.
  two.disk.journal = null;
  await two.start();
  expect([two.members, two.pins, two.room.document.live.text]).toEqual([
    ["pc1"],
    ["Bread", "Milk", "Salt"],
    "Hello",
  ]);

  // Changes the pin with that text and keeps its id, so the two computers end up with different
  // texts for the same pin.
  const rewrite = (desktop: Desktop, text: string, next: string) =>
    desktop.edit((document) => ({
      ...document,
      pins: document.pins.map((pin) => (pin.text === text ? { ...pin, text: next } : pin)),
    }));
  await rewrite(one, "Milk", "Fresh milk");
  await rewrite(two, "Milk", "Milk and honey");
  await rewrite(two, "Bread", "Bread and butter");
  // The second argument names the pin as deleted on purpose, which a pin merely missing from the
  // list doesn't say.
  await one.edit(
    (document) => ({ ...document, pins: document.pins.filter(({ text }) => text !== "Bread") }),
    ["pin-0-Bread"],
  );
  await two.type(" world");

  await pair(one, two);
  // A pin made after the pairing; when it has reached two, changes are getting through, and the
  // lists can be compared.
  await one.pin("Rice");
  await vi.waitFor(() => expect(two.pins).toContain("Rice"));
  // "Milk" was rewritten on both sides, so both versions stay. "Bread" was deleted on one side and
  // rewritten on the other, and the rewritten text wins. "Salt" is unchanged and there once. The
  // live note was "Hello" on both, and gets " world" once.
  const pins = ["Bread and butter", "Fresh milk", "Milk and honey", "Rice", "Salt"];
  for (const desktop of [one, two])
    expect([desktop.pins, desktop.room.document.live.text]).toEqual([pins, "Hello world"]);
  expect(one.room.autoDeletedNotes).toEqual([]);
});

test("a change takes back nothing that came in after it began", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  await one.type("Milk");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk"));
  await runInMutationScope(one.relay, one.room, async () => {
    // The document is taken before ", eggs" comes in, so the change below is made from an outdated
    // text.
    const { document } = one.room;
    await two.type(", eggs");
    // The wait is for the node's view: by now the group has ", eggs", while the document read
    // above still says "Milk".
    await vi.waitFor(() => expect(one.bridge.node.view.document.live.text).toBe("Milk, eggs"));
    // Seen from "Milk", this inserts "Bread, " at the front. Merged into "Milk, eggs" it gives
    // "Bread, Milk, eggs"; written over it as a whole, it would take back ", eggs".
    const live = { ...document.live, text: "Bread, Milk", updatedAt: Date.now() };
    changeRoom(one.relay, one.room, { document: { ...document, live, active: live } });
  });
  await vi.waitFor(() => expect(one.room.document.live.text).toBe("Bread, Milk, eggs"));
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Bread, Milk, eggs"));
});

test("of a change that the group refuses nobody hears, but of what others have written meanwhile", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  // Messages from the pairing are dropped, so the comparisons below see just what the refused
  // changes lead to.
  one.window.received.length = 0;
  // The refusal is set after the meanwhile step, so that what others write gets in and the change
  // itself fails. It is cleared in finally, because the promise rejects and the next step needs a
  // group that accepts changes.
  const refuse = (meanwhile: () => Promise<void>) =>
    runInMutationScope(one.relay, one.room, async () => {
      const { document } = one.room;
      await meanwhile();
      one.network.refusals.set(one.deviceId, new Error("refused"));
      const live = { ...document.live, text: "Bread" };
      changeRoom(one.relay, one.room, { document: { ...document, live, active: live } });
    }).finally(() => one.network.refusals.clear());
  await expect(refuse(async () => {})).rejects.toThrow("refused");
  // The window got no message at all, not even one that takes "Bread" back, and the room is as it
  // was before.
  expect([one.window.types, one.room.document.live.text]).toEqual([[], ""]);
  const receive = async () => {
    await two.bridge.node.rename("pc1", "Kitchen");
    await two.type("Milk");
    await vi.waitFor(() => expect(one.bridge.node.view.document.live.text).toBe("Milk"));
  };
  await expect(refuse(receive)).rejects.toThrow("refused");
  // The array has to match in length and order: three messages, with the new name, the text of the
  // other computer and the peers. "Bread" from the refused change is in none of them.
  expect(one.window.received).toMatchObject([
    { type: "group:updated", group: { members: [{}, { deviceName: "Kitchen" }] } },
    { type: "document:updated", document: { live: { text: "Milk" } } },
    { type: "peers:updated" },
  ]);
  // The same with a word that the group had no place for.
  one.network.refusals.set(one.deviceId, GROUP_IS_FULL);
  // Typing resolves here, unlike the refused change above: the word stays in the room while the
  // group does not have it.
  await one.type(" Tea");
  one.network.refusals.clear();
  const receivePin = async () => {
    await two.pin("Eggs");
    await vi.waitFor(() => expect(one.bridge.node.view.document.pins).toHaveLength(1));
  };
  // Taking back the refused change must not take " Tea" with it, which is in the room but not yet
  // in the group.
  await expect(refuse(receivePin)).rejects.toThrow("refused");
  // Offers the group what the room holds beyond it; now that there is space, the word reaches the
  // other computer.
  await one.bridge.shareOwnContent();
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk Tea"));
  expect([one.pins, two.pins, one.room.document.live.text]).toEqual([["Eggs"], ["Eggs"], "Milk Tea"]);
});

test("a pin into which something came after its deletion began stays", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  await one.pin("Milk");
  await vi.waitFor(() => expect(two.pins).toEqual(["Milk"]));
  await runInMutationScope(one.relay, one.room, async () => {
    const { document } = one.room;
    // The pin grows at the other computer after the deletion has read its document, but before it
    // is carried out.
    await two.edit(({ pins: [pin], ...others }) => ({
      ...others,
      pins: [{ ...pin!, text: "Milk and eggs", updatedAt: Date.now() }],
    }));
    await vi.waitFor(() => expect(one.bridge.node.view.document.pins[0]?.text).toBe("Milk and eggs"));
    // The pin is named as deleted outright, so it isn't kept for lack of a clear deletion; it
    // stays because its text is newer than the one that was deleted.
    const deletedPinIds = new Set(document.pins.map(({ id }) => id));
    changeRoom(one.relay, one.room, { document: { ...document, pins: [] }, deletedPinIds });
  });
  for (const desktop of [one, two]) await vi.waitFor(() => expect(desktop.pins).toEqual(["Milk and eggs"]));
});

/**
 * Runs the steps again and again, killed at the first write, then at the second, until they get through; and the same
 * where that write fails.
 */
async function surviveEnds(
  steps: (desktop: Desktop) => Promise<void>,
  recover: (desktop: Desktop) => Promise<void>,
  prepare: () => Promise<Desktop>,
) {
  // Counts the rounds, and in each round it is the number of the write at which the disk is
  // killed.
  let writes = 0;
  for (let end = "killed"; end !== "done"; ) {
    const desktop = await prepare();
    // Whichever comes first ends the round. If the steps need three writes, they are killed at 1,
    // 2 and 3 and get through in the fourth round. Each round has a freshly prepared desktop, so
    // no damage adds up.
    end = await Promise.race([desktop.disk.killAfter(++writes), steps(desktop).then(() => "done")]);
    if (end !== "done") await recover(desktop);
    // Its checkpoint follows in the next pause, and who dies then is never closed.
    else void desktop.disk.killAfter(Number.POSITIVE_INFINITY);
  }
  // The last round got through, so writes - 1 is the number of writes that could be struck. In the
  // example these are 0, 1 and 2 writes that still succeed before one fails.
  for (let failing = 0; failing < writes - 1; failing++) {
    const desktop = await prepare();
    desktop.disk.writesToFailure = failing;
    // Whether the steps reject or cope with the failure is left open; what counts is that the
    // desktop can recover.
    await steps(desktop).catch(() => {});
    // Below zero means that the failure was reached. Without this check a round in which nothing
    // failed would pass as well.
    expect(desktop.disk.writesToFailure).toBeLessThan(0);
    await recover(desktop);
  }
  // The number of kills, which callers compare with a lower bound, so that a test doesn't pass
  // because hardly anything was written.
  return writes - 1;
}

/**
 * Sends a document the way a window does, through the mutation scope. The connection is undefined
 * behind a cast, so these updates must not need it.
 */
const submit = ({ relay, room }: Desktop, sent: Omit<DocumentUpdateMessage, "type" | "code" | "clientId">) =>
  runInMutationScope(relay, room, () =>
    updateDocument(
      { relay, room, clientId: "window", connection: undefined as never },
      { type: "document:update", code: room.code, clientId: "window", ...sent },
    ),
  );

test("what a window sends again after a kill is there once", async () => {
  const [one] = (await startDesktops(1)) as [Desktop];
  await one.type("Milk ");
  // Both sends use this same base, as a window does that has had no answer before the kill.
  const baseDocument = one.room.document;
  const live = { ...baseDocument.live, text: "Milk eggs ", updatedAt: Date.now() };
  const document = { ...baseDocument, live, active: live, version: baseDocument.version + 1 };
  const send = () => submit(one, { document, baseDocument });
  await send();
  await one.start();
  // Seen from its base, the message inserts "eggs " again. Were it taken for new, the text would
  // be "Milk eggs eggs ".
  await send();
  expect(one.room.document.live.text).toBe("Milk eggs ");
});

/** What the desktop's window types into the live note that it began with. */
function writeLive(desktop: Desktop, baseDocument: LiveDocument, text: string): Promise<unknown> {
  // Built on the document passed in, not on the room's present one, so the text can come from a
  // window that hasn't seen the latest changes.
  const live = { ...baseDocument.live, text, updatedAt: Date.now() };
  return submit(desktop, { document: { ...baseDocument, live, active: live }, baseDocument });
}

async function showsOnAll(all: readonly Desktop[], text: string): Promise<void> {
  // Compares the live text of all the rooms in one go, so they have to agree at the same moment
  // and not one after another.
  await vi.waitFor(() => expect(all.map(({ room }) => room.document.live.text)).toEqual(all.map(() => text)));
}

test("two who are writing in the live note when its time is over have its text in the next one once", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  const autoClearDeadline = Date.now() + 20_000;
  await one.edit((document) => {
    const live = { ...document.live, text: "Milk" };
    return { ...document, live, active: live, autoClearSeconds: 15, autoClearDeadline };
  });
  await showsOnAll([one, two], "Milk");
  // Kept from before the clearing: both windows still write into the note that is about to go.
  const bases = [one.room.document, two.room.document] as const;
  for (const desktop of [one, two]) desktop.now = () => autoClearDeadline;
  // Both clocks have been set to the deadline, so the note is due at once and nobody has to wait
  // the 20 seconds.
  autoDeleteNote(one.relay, one.room, autoClearDeadline);
  await showsOnAll([one, two], "");
  // Offline, one can't learn that two carries the old text over as well, so both bring "Milk" into
  // the next note on their own.
  one.network.setOnline(one.deviceId, false);
  await writeLive(one, bases[0], "Milk, bread");
  await writeLive(two, bases[1], "2 Milk");
  one.network.setOnline(one.deviceId, true);
  // From "Milk", one has added ", bread" and two "2 ". Carried over separately, "Milk" would be
  // there twice.
  await showsOnAll([one, two], "2 Milk, bread");
});

test("words that two paste at once stay whole when a third one has paired again", async () => {
  const [one, two, three] = (await startDesktops(3)) as [Desktop, Desktop, Desktop];
  await pair(one, two);
  await pair(one, three);
  await one.type("hello ");
  await showsOnAll([one, two, three], "hello ");
  // Here two takes itself out of the group, and then comes back under the same device id.
  await two.bridge.node.remove(two.deviceId);
  await vi.waitFor(() => expect(two.members).not.toContain("pc1"));
  two.enterRoom("222222");
  await openGroupAt(two, Date.now());
  await pair(one, two);
  // Both are offline while they write, so the two words are inserted at the same place without
  // knowing of each other.
  for (const { deviceId, network } of [one, three]) network.setOnline(deviceId, false);
  await one.type("help ");
  await three.type("held ");
  for (const { deviceId, network } of [one, three]) network.setOnline(deviceId, true);
  // The words share "hel", so letters mixed up between them would show. Either order is fine, as
  // long as each word is whole.
  await vi.waitFor(() => expect(one.room.document.live.text).toMatch(/^hello (help held|held help) $/));
});

test("letters have the same names on a computer that shows them only at the second try", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  // Iterating the revoked devices throws once, and after that the spy lets the real iterator
  // through. So two fails the first time it shows the incoming text, and its next attempt
  // succeeds.
  const failing = vi.spyOn(two.room.revokedDeviceIds, Symbol.iterator).mockImplementationOnce(() => {
    throw new Error("failed");
  });
  await one.type("Milk");
  await vi.waitFor(() => expect(failing).toHaveBeenCalled());
  // Another change gives two an occasion to try again, and the pins show when it has caught up.
  await one.pin("Eggs");
  await vi.waitFor(() => expect(two.pins).toEqual(one.pins));
  const [ours, theirs] = [one, two].map(({ room }) => room.textHistory.letters.get(room.document.live.id)!);
  // Equal text wouldn't be enough. If two had named the letters anew at its second try, the runs
  // would differ even though both rooms show "Milk".
  expect(theirs!.runs).toEqual(ours!.runs);
});

test("what two wrote in one note while their group was closed is there, also when their rooms have forgotten the letters", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  for (const [desktop, word] of [
    [one, "Milk"],
    [two, "Eggs"],
  ] as const) {
    // The relay runs without its group being opened, so each of them writes into the live note
    // alone.
    await desktop.startRelay();
    await desktop.type(word);
    // As after an update, or a power cut that has damaged the log.
    desktop.room.textHistory = createTextHistory(desktop.room.document);
    await desktop.type("!");
  }
  for (const desktop of [one, two]) await desktop.openGroup();
  await vi.waitFor(() => {
    // Each word keeps its own "!", nothing is lost or doubled, and a space separates the two.
    for (const { room } of [one, two]) expect(room.document.live.text).toMatch(/^(Milk! Eggs!|Eggs! Milk!)$/);
  });
});

test("what was cleared before a restart and is deleted from the history after it is gone from the group's file", async () => {
  const [desktop] = (await startDesktops(1)) as [Desktop];
  await desktop.type("password");
  const { live } = desktop.room.document;
  const change = (edit: Parameters<typeof changeRoom>[2]) =>
    runInMutationScope(desktop.relay, desktop.room, () => changeRoom(desktop.relay, desktop.room, edit));
  const empty = { ...live, text: "" };
  // Clearing is one change with three parts: the live note is emptied, its text goes into the
  // history, and the note's id is marked as deleted.
  await change({
    document: { ...desktop.room.document, live: empty, active: empty },
    autoDeletedNotes: [{ id: "entry", note: live, deletedAt: Date.now(), autoClearSeconds: 15 }],
    deletedPinIds: new Set([live.id]),
  });
  const readFile = () => readFileSync(desktop.stateFile, "utf8");
  // Closing, writing and starting again means that the deletion below works on what was read from
  // disk, not on what memory still holds.
  await desktop.bridge.close();
  await persistNow(desktop.relay);
  await desktop.start();
  await change({ autoDeletedNotes: [] });
  // The bridge is closed before the file is read, so that what it still had to write is in there.
  await desktop.bridge.close();
  // The raw file is searched, so the word must not survive in any part of it, even one that no
  // view shows.
  expect(readFile()).not.toContain("password");
});

test("a first start that is killed or fails at any write is made good by the next one", async () => {
  const network = new Network();
  const kills = await surviveEnds(
    (desktop) => desktop.openGroup(),
    async (desktop) => {
      await desktop.start();
      expect([desktop.pins, desktop.members]).toEqual([["Milk"], ["pc0"]]);
    },
    async () => {
      const desktop = new Desktop(0, network);
      desktops.push(desktop);
      // The pin is made before the group has ever been opened, so the first opening has notes to
      // take over and something to lose.
      await desktop.startRelay();
      await desktop.pin("Milk");
      return desktop;
    },
  );
  // More than two writes have to be struck; with fewer, the first start would hardly have been
  // interrupted.
  expect(kills).toBeGreaterThan(2);
});

test("going alone may be killed or fail at any write", async () => {
  const kills = await surviveEnds(
    async (one) => {
      await one.bridge.node.remove("pc1");
      await one.handle();
    },
    async (one) => {
      await one.start();
      // The kill may have come before or after the removal was on disk, so it is repeated just
      // where the other member is still listed.
      if (one.members.length > 1) await one.bridge.node.remove("pc1");
      await one.handle();
      expect(one.bridge.isStandalone).toBe(true);
      expect(one.pins).toEqual(["Bread", "Milk"]);
    },
    async () => {
      const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
      await one.pin("Milk");
      await two.pin("Bread");
      await pair(one, two);
      return one;
    },
  );
  expect(kills).toBeGreaterThan(2);
});

test("moving the notes of a group that has removed this desktop may be killed or fail at any write", async () => {
  const kills = await surviveEnds(
    async (two) => {
      two.enterRoom("222222");
      await two.openGroup();
    },
    async (two) => {
      // Recovery is an ordinary start, without repeating the change of room. The notes have to be
      // complete whether they had been moved or not.
      await two.start();
      expect([two.members, two.pins]).toEqual([["pc1"], ["Bread", "Milk"]]);
    },
    async () => {
      const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
      await one.pin("Milk");
      await two.pin("Bread");
      await pair(one, two);
      await one.bridge.node.remove(two.deviceId);
      await vi.waitFor(() => expect(two.members).toEqual(["pc0"]));
      return two;
    },
  );
  expect(kills).toBeGreaterThan(3);
});

test("what a full group refuses stays in the room, which hears of it once, and follows when there is space", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  one.network.refusals.set(one.deviceId, GROUP_IS_FULL);
  await one.type("Milk");
  await one.type(" and eggs");
  expect(one.room.document.live.text).toBe("Milk and eggs");
  // Two changes were refused, but the error is reported once.
  expect(one.errors).toEqual([STORAGE_FULL]);

  one.network.refusals.clear();
  // The others' changes come in beside it.
  await two.pin("Bread");
  await vi.waitFor(() => expect(one.pins).toEqual(["Bread"]));
  expect(one.room.document.live.text).toBe("Milk and eggs");
  // Nothing more is typed at one; the text that was held back follows by itself after the refusals
  // end.
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk and eggs"));
  expect([one.room.document.live.text, one.pins, two.pins]).toEqual(["Milk and eggs", ["Bread"], ["Bread"]]);
});

test("two computers that fill the board while they are apart go on together, and find in the history what has no place", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  const fill = (desktop: Desktop, name: string, count: number) =>
    desktop.edit((document) => {
      const pins = Array.from({ length: count }, (_, index) => {
        // Each pin gets a time of its own, one millisecond after the one before, so that the pins
        // have a definite order.
        const time = Date.now() + index;
        return { ...document.live, id: name + index, text: name + index, createdAt: time, updatedAt: time };
      });
      return { ...document, pins: [...document.pins, ...pins] };
    });
  // 1990 common pins and 9 more on each side make 1999 for each computer alone, but 2008 together.
  // The board takes 2000, so 8 have to go into the history.
  await fill(one, "common ", 1990);
  await vi.waitFor(() => expect(two.pins).toHaveLength(1990));
  one.network.cut(one.deviceId);
  await fill(one, "one ", 9);
  await fill(two, "two ", 9);
  await one.start();
  await one.type("Milk");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Milk"));
  for (const { errors, pins, room } of [one, two]) {
    // One entry in the history can hold several notes, separated by blank lines, so the texts are
    // split before they are counted.
    const history = room.autoDeletedNotes.flatMap(({ note }) => note.text.split("\n\n"));
    expect([errors, pins.length, history.length]).toEqual([[IS_IN_HISTORY], 2000, 8]);
  }
});

test("what phones write before the desktop's window comes goes into the group", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await one.pin("Milk");
  await pair(one, two);
  // The relay runs again but the group stays closed, which is the time in which phones can write
  // already.
  await one.startRelay();
  await two.pin("Bread");
  await one.type("Eggs");
  await one.openGroup();
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Eggs"));
  await vi.waitFor(() => expect(one.pins).toEqual(["Bread", "Milk"]));
  expect(two.pins).toEqual(["Bread", "Milk"]);
});

test("what comes in is on the disk before the room shows it", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  // The disk dies at the first write that the incoming pin causes.
  const died = two.disk.killAfter(1);
  await one.pin("Milk");
  await died;
  expect(two.pins).toEqual([]);
  await two.startRelay();
  // Without a link to the other computer, the pin can come from nowhere but two's own disk. That
  // is also why the check below needs no wait.
  two.network.cut(one.deviceId);
  await two.openGroup();
  expect(two.pins).toEqual(["Milk"]);
});

test("when all others leave while the disk is full, people write on, and the desktop goes alone once there is space", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await one.pin("Milk");
  await pair(one, two);
  // Just these two functions are replaced, so setImmediate and the promises behind the bridge run
  // on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await one.bridge.node.remove(two.deviceId).then(() => {
    // The disk fails from the moment the removal is through. The removal itself has been accepted,
    // but going alone can't be written.
    one.disk.failure = Object.assign(new Error("ENOSPC: no space"), { code: "ENOSPC" });
  });
  await one.type("Bread");
  await one.pin("Eggs");
  // The room is no longer shared and still takes the text. The error appears once, although two
  // changes were made in the meantime.
  expect([one.room.sharing, one.room.document.live.text]).toEqual([undefined, "Bread"]);
  expect(one.errors).toEqual([GROUP_NOT_OPENED]);
  one.disk.failure = undefined;
  // Moves the fake clock on to the next attempt; the typing after it finds the desktop in its own
  // group, with everything written meanwhile.
  vi.advanceTimersByTime(PERSISTENCE_RETRY_MS);
  await one.type(" and butter");
  expect([one.bridge.isStandalone, one.pins]).toEqual([true, ["Eggs", "Milk"]]);
  expect(one.room.document.live.text).toBe("Bread and butter");
});

test("others see who writes where, until the link or the member is gone", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  one.bridge.publishPresence({ isEditing: true, activeNoteId: "note", selection: { start: 1, end: 2 } });
  const peer = { clientId: "pc0", deviceId: "pc0", deviceName: "Computer 0", isEditing: true };
  await vi.waitFor(() =>
    expect(two.bridge.onlinePeers).toMatchObject([{ ...peer, activeNoteId: "note", selection: { end: 2 } }]),
  );
  one.bridge.publishPresence({ isEditing: false });
  await vi.waitFor(() => expect(two.bridge.onlinePeers).toMatchObject([{ ...peer, isEditing: false }]));
  // toMatchObject ignores extra properties, so a selection left over from the earlier presence has
  // to be ruled out separately.
  expect(two.bridge.onlinePeers[0]).not.toHaveProperty("selection");
  two.network.cut(one.deviceId);
  // Read without a wait: the peer has to be gone as soon as the link is cut.
  expect(two.bridge.onlinePeers).toEqual([]);
});

test("a desktop that is about to be erased leaves its group first, and the others know", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await two.pin("Milk");
  await pair(one, two);
  // While pc1 is a member there is a state for it; after it has left, the same call gives null.
  expect(one.bridge.bootstrapFor("pc1")).toMatchObject({ state: { version: 1 }, profiles: [] });
  const order: string[] = [];
  // Not awaited, so that the window's work below is queued while the leaving is still going on.
  const leaving = prepareForDataReset(two.relay).then(() => order.push("gone"));
  // Its own window would take itself for removed, and go on with the reset behind it.
  await two.relay.group.applicationQueue.run(async () => {
    // Waits a turn, so that "gone" is recorded by its callback before "window" if the leaving was
    // done first.
    await setImmediate();
    order.push("window");
  });
  await leaving;
  expect(order).toEqual(["gone", "window"]);
  await vi.waitFor(() => expect(one.members).toEqual(["pc0"]));
  await one.handle();
  expect([one.members, one.pins, one.bridge.bootstrapFor("pc1")]).toEqual([["pc0"], ["Milk"], null]);
});

test("a desktop whose group can't be reached is told so before it is erased, and only once", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  two.network.setOnline(two.deviceId, false);
  // The first call fails because no other member can be told. The second goes through although the
  // desktop is still offline, so the erasing isn't blocked for good.
  await expect(two.bridge.prepareForDataReset()).rejects.toThrow("Nobody can hear of it.");
  await two.bridge.prepareForDataReset();
  expect(two.members).toEqual(["pc0"]);
});

test("a desktop that was removed can still say hello, and learns of it", async () => {
  const [one, two] = (await startDesktops(2)) as [Desktop, Desktop];
  await pair(one, two);
  await one.bridge.node.remove(two.deviceId);
  await vi.waitFor(() => expect(two.members).toEqual(["pc0"]));
  await two.startRelay();
  // With the group closed, the relay doesn't know of the removal yet and accepts the text.
  await two.type("Milk");
  await two.openGroup();
  expect([two.members, two.room.document.live.text]).toEqual([["pc0"], "Milk"]);
  // After opening, the desktop knows that it is no longer a member: "Milk" stays in the room, but
  // further typing is rejected.
  await expect(two.type("Eggs")).rejects.toThrow("This device is no longer a member of the group.");
});
