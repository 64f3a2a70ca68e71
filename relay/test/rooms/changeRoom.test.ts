/*
 * Checks how a change to a room reaches the disk and what the relay remembers of earlier
 * submissions. The tests call the message handler, the timer's function, the history functions or
 * changeRoom directly, then read the state files as they are on the disk. Some want a change to be
 * stored before a client hears of it, or want deleted content to be gone from the files. Others
 * send a document after a note was renamed, cleared or deleted, and want its words merged in
 * exactly once.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { readLines } from "@vantorel/files";
import { findNewNoteId, type LiveDocument, type NuvrelNote, type RelayMessage } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { historyEntry, liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { note, path } from "../../../packages/protocol/test/note/samples.js";
import { mirrorGroupView } from "../../src/group/mirrorGroupView.js";
import type { ClientRequest, MessageOf } from "../../src/messages/clientRequest.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { autoDeleteNote, changeRoom } from "../../src/rooms/changeRoom.js";
import {
  archiveAutoDeletedNote,
  deleteAutoDeletedNote,
  restoreAutoDeletedNote,
} from "../../src/rooms/history.js";
import { cancelScheduledPersistence, noteChanges, persistNow } from "../../src/state/persistence.js";
import { addClient, addRoom, createTestState } from "../support/context.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
beforeEach(async () => {
  folder = await temporaryFolder();
  // The assets lie beside the state folder, not in it: the tests read every name in that folder as
  // a file, and a directory there would make readFileSync throw.
  const assetDirectory = join(folder.path, "assets");
  relay = await createTestState({ stateFile: join(folder.path, "state", "relay.json"), assetDirectory });
});
afterEach(async () => {
  // Scheduled writing is stopped and the file of changes closed before the folder goes, so that
  // nothing writes into a removed folder.
  cancelScheduledPersistence(relay);
  await relay.persistence!.changes.close();
  await folder.remove();
});

/**
 * Each way in which a room can change. They run on the room built in the test below, so "old" is
 * the id of the entry there and 1 is its deadline.
 */
const CHANGES: [name: string, change: (room: RelayRoom) => void][] = [
  [
    "a submitted document",
    (room) => {
      const document = liveDocument({ live: note({ id: "live", text: "Milk" }), version: 7000 });
      const request = { relay, room, clientId: "one" } as ClientRequest;
      updateDocument(request, { type: "document:update", document } as MessageOf<"document:update">);
    },
  ],
  ["the timer", (room) => autoDeleteNote(relay, room, 1)],
  ["a restored pin", (room) => restoreAutoDeletedNote(relay, room, "old", "one")],
  ["an archived pin", (room) => archiveAutoDeletedNote(relay, room, historyEntry("new", 9), "one")],
  ["a deleted entry", (room) => deleteAutoDeletedNote(relay, room, "old", "one")],
  [
    "the group's view",
    (room) => {
      const document = liveDocument({ live: note({ id: "theirs" }), version: 7001 });
      const group = { ...room.group, revision: 77, members: [] };
      mirrorGroupView(relay, room, "device", {
        group,
        document,
        history: [historyEntry("new", 9)],
        deletedPinIds: [],
      });
    },
  ],
];
test.each(CHANGES)("%s is on the disk when clients hear of it", (_, change) => {
  const live = note({ id: "live", text: "Old" });
  // A deadline of 1 ms after the epoch has long passed on the real clock, so the clearing is due
  // at once.
  const room = addRoom(relay, {
    document: liveDocument({ live, autoClearSeconds: 15, autoClearDeadline: 1, version: 7000 }),
    autoDeletedNotes: [historyEntry("old", 5, note({ id: "pin" }))],
  });
  const { socket } = addClient(room, "one", "device");
  const stateFolder = join(folder.path, "state");
  // Compared at the end: the timer would only log a failure.
  const heard: [name: string, value: unknown][] = [];
  const stored: typeof heard = [];
  // Reading the disk synchronously inside `send` catches the state at the very moment of sending.
  // A write that came just after would be missed, and the comparison would fail.
  socket.send = (text) => {
    const message: RelayMessage = JSON.parse(text.toString());
    const disk = readdirSync(stateFolder)
      .map((name) => readFileSync(join(stateFolder, name), "utf8"))
      .join();
    // The last line is the newest state written, and it holds the one room of this test.
    const [told] = JSON.parse(readLines(disk).at(-1)!).rooms;
    // A message carries just some of these fields; those it has are compared with what is stored
    // under the same name.
    for (const name of ["document", "group", "autoDeletedNotes"] as const)
      if (name in message) {
        heard.push([name, (message as Record<string, unknown>)[name]]);
        stored.push([name, told[name]]);
      }
  };
  change(room);
  // Without this, a change that sends nothing would pass, as two empty lists are equal.
  expect(heard).not.toEqual([]);
  expect(stored).toEqual(heard);
});

test("the disk isn't told of all deletions and restored pins again with each letter", () => {
  const room = addRoom(relay, {
    document: liveDocument({ pins: [note({ id: "restored" })], version: 7000 }),
    protectedRestoredPins: new Map([["restored", 5]]),
    deletedPinIds: new Set(["deleted"]),
  });
  addClient(room, "one", "device");
  for (const text of ["M", "Mi"]) {
    const live = { ...room.document.live, text };
    const document = { ...room.document, live, active: live };
    const request = { relay, room, clientId: "one" } as ClientRequest;
    updateDocument(request, { type: "document:update", document } as MessageOf<"document:update">);
    // Writes out what has changed since the last call, so that each letter gets a line of its own.
    noteChanges();
  }
  const [first, second] = readLines(readFileSync(join(folder.path, "state", "relay.json.changes"), "utf8"))
    .slice(-2)
    .map((line) => Object.keys(JSON.parse(line).rooms[0]));
  // The first line still has to name the deleted and restored pins, as the disk may not know them
  // yet.
  expect(first).toEqual(expect.arrayContaining(["deletedPinIds", "protectedRestoredPins"]));
  // An exact list: any further field would be written again with every letter, at a cost that
  // grows with the number of pins.
  expect(second).toEqual(["code", "notes", "notedTexts"]);
});

test.each([
  ["text", { text: "password" }, "live"],
  ["drawing", { drawings: [path({ id: "password" })] }, "live"],
  ["text that was restored under another id and deleted again", { text: "password" }, "restored"],
])("of a %s, once that leaves the history as well, nothing is left on the disk", async (_, content, id) => {
  // An unrelated entry with a drawing of its own, which stays in the history while the other one
  // leaves it.
  const other = historyEntry("other", 5, note({ id: "other", drawings: [path({ id: "other" })] }));
  const room = addRoom(relay, { document: liveDocument({ version: 7000 }), autoDeletedNotes: [other] });
  addClient(room, "one", "device");
  const live = note({ id: "live", ...content });
  const document = liveDocument({ live, autoClearSeconds: 15, autoClearDeadline: 1, version: 7000 });
  const request = { relay, room, clientId: "one" } as ClientRequest;
  updateDocument(request, { type: "document:update", document } as MessageOf<"document:update">);
  // The deadline is read from the room, not from the submitted document, because the relay may
  // have set another one.
  autoDeleteNote(relay, room, room.document.autoClearDeadline!);
  const readDisk = async () => {
    await persistNow(relay);
    const stateFolder = join(folder.path, "state");
    return readdirSync(stateFolder).map((name) => readFileSync(join(stateFolder, name), "utf8"));
  };
  // Proves that the content did reach the disk, without which its absence below would mean
  // nothing.
  expect((await readDisk()).join()).toContain("password");
  const [entry, ...others] = room.autoDeletedNotes;
  // Gives the filed note the id "restored" in the third case, as if it had been brought back under
  // that id and deleted again. In the other two the id stays "live" and nothing changes.
  changeRoom(relay, room, { autoDeletedNotes: [{ ...entry!, note: { ...entry!.note, id } }, ...others] });
  deleteAutoDeletedNote(relay, room, entry!.id, "one");
  // Every file in the state folder is searched, so neither the main file nor the file of changes
  // may keep the content.
  expect((await readDisk()).join()).not.toContain("password");
});

test.each([
  ["it is there under another id, as when groups join", "Milk", [note({ id: "new", text: "Milk" })], []],
  ["it was restored under another id", "Milk", [], [note({ id: "new", text: "Milk and bread" })]],
  ["people have gone on in it", "Milk", [], [note({ id: "old", text: "Eggs, Milk, Bread" })]],
  [
    "others have saved what they went on with",
    "Tea",
    [],
    [note({ id: findNewNoteId("old", () => true), text: "Eggs, Tea, Bread" })],
  ],
])(
  "a note that leaves the history makes the room forget no submission where %s",
  (_, text, archived, pins) => {
    // The entry's id is the same before and after; only the note inside differs, so the relay
    // can't go by the entry's id.
    const toEntry = (deleted: NuvrelNote) => historyEntry("entry", 5, deleted);
    const autoDeletedNotes = [toEntry(note({ id: "old", text: "Milk" }))];
    const room = addRoom(relay, { document: liveDocument({ version: 8000 }), autoDeletedNotes });
    addClient(room, "one", "device");
    const request = { relay, room, clientId: "one" } as ClientRequest;
    const document = liveDocument({ live: note({ id: "old", text }), version: 8000 });
    updateDocument(request, { type: "document:update", document } as MessageOf<"document:update">);
    changeRoom(relay, room, {
      document: liveDocument({ pins, version: 8002 }),
      autoDeletedNotes: archived.map(toEntry),
    });
    // In each case the submitted words live on in an entry or a pin. Forgetting the submission
    // would make the relay take them for new when the client sends them again.
    expect([...room.submissions.keys()]).toEqual(["one"]);
  },
);

test.each(["", "Tea"])(
  "who writes in a pin while the cleared live note is deleted from the history has each letter once (%j)",
  (text) => {
    // `words` go into the pin and `cleared` into the live note. The version stays 7000 throughout:
    // the client writes on without having seen what the relay made of its last document.
    const write = (words: string, cleared = "") => {
      const live = note({ id: "live", text: cleared });
      return liveDocument({ live, active: live, pins: [note({ id: "pin", text: words })], version: 7000 });
    };
    const autoDeletedNotes = [historyEntry("old", 5, note({ id: "live", text }))];
    const room = addRoom(relay, { document: write("M"), autoDeletedNotes });
    addClient(room, "one", "device");
    const submit = (document: LiveDocument) => {
      const request = { relay, room, clientId: "one" } as ClientRequest;
      updateDocument(request, { type: "document:update", document } as MessageOf<"document:update">);
    };
    submit(write("Mi", text));
    changeRoom(relay, room, { document: write("Mi") });
    deleteAutoDeletedNote(relay, room, "old", "one");
    // The relay has to measure this against the submitted "Mi", which leaves "l" to add. Measured
    // against the "M" of version 7000, "il" would be new and the pin could read "Miil".
    submit(write("Mil"));
    expect([room.document.live.text, room.document.pins[0]!.text]).toEqual(["", "Mil"]);
  },
);

test("who comes back to a note that others have saved has its words once, also when it has left the history", () => {
  const baseDocument = liveDocument({ live: note({ id: "old" }), version: 7000 });
  const room = addRoom(relay, { document: baseDocument });
  const submit = (document: LiveDocument) => {
    // The client is added again under the same id for each submission, as one that reconnects.
    addClient(room, "one", "device");
    const request = { relay, room, clientId: "one" } as ClientRequest;
    const message = { type: "document:update", document, baseDocument };
    updateDocument(request, message as MessageOf<"document:update">);
  };
  const written = note({ id: "old", text: "Milk" });
  submit({ ...baseDocument, live: written, active: written });
  // The id under which the others' saved pin goes on, derived from "old".
  const id = findNewNoteId("old", () => true);
  const saved = {
    document: liveDocument({ pins: [note({ id, text: "2 Milk, eggs" })], version: 7005 }),
    autoDeletedNotes: [historyEntry("entry", 5, written)],
    deletedPinIds: new Set(["old"]),
  };
  // The rename tells the relay that "old" continues under the new id, so a later submission for
  // "old" can find its note.
  changeRoom(relay, room, saved, { renames: new Map([["old", id]]) });
  deleteAutoDeletedNote(relay, room, "entry", "one");
  // The client still sends its old base, in which the note is empty. Just the "!" may be added,
  // because "Milk" was submitted before; taken against the base alone, the whole of "Milk!" would
  // go in a second time.
  submit(liveDocument({ pins: [{ ...written, text: "Milk!" }], version: 7000 }));
  expect(room.document.pins.map(({ text }) => text)).toEqual(["2 Milk, eggs!"]);
});
