/*
 * Tests SharedDocuments, which lets two ends send documents as changes to ones they both know.
 * Each end has its own instance: write turns a message into what is sent, read restores it, and
 * add records it as known. The first test plays random sessions between a relay and a window with
 * messages under way in both directions. The second follows how the relay keeps documents until
 * the window has said that it has read further.
 */
import { createRandom, pick, type Random } from "@vantorel/testing/random";
import { expect, test } from "vitest";
import { EMPTY_DOCUMENT, type LiveDocument, type NuvrelNote, SharedDocuments } from "../../src/index.js";
import { note, path } from "../note/samples.js";

type Message = Parameters<SharedDocuments["add"]>[0];

const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

function changeNote(random: Random, before: NuvrelNote): NuvrelNote {
  const at = Math.floor(random() * (before.text.length + 1));
  // Puts in one of the three texts at a random place and may drop the character after it. At the
  // end of the text there is none to drop, and slice gives an empty text.
  const text = `${before.text.slice(0, at)}${pick(random, ["", "a", "Milk "])}${before.text.slice(at + pick(random, [0, 1]))}`;
  const drawings = random() < 0.5 ? before.drawings : [...before.drawings, path({ id: `d${random()}` })];
  return { ...before, text, drawings: drawings.slice(pick(random, [0, 0, 1])) };
}

/** What somebody does to a document: writes, draws, saves, deletes, opens another note. */
function change(random: Random, { active, live, pins, ...rest }: LiveDocument): LiveDocument {
  // With no pins this is 0, which toSpliced takes on an empty list, so a pin can still be added.
  const at = Math.floor(random() * pins.length);
  const next = pick(random, [
    () => ({ live: changeNote(random, live), pins }),
    () => ({ live, pins: pins.map((pin, place) => (place === at ? changeNote(random, pin) : pin)) }),
    () => ({
      live,
      pins: pins.toSpliced(at, pick(random, [0, 1]), note({ id: `n${random()}`, text: "Eggs" })),
    }),
    () => ({ live: note({ id: `n${random()}` }), pins: [...pins, live] }),
    () => ({ live, pins: [] }),
  ])();
  // Follows the open note by its id, so that it is the changed copy and not the old object. If
  // that note was deleted, the live one is opened.
  const open = [next.live, ...next.pins].find(({ id }) => id === active.id) ?? next.live;
  return { ...rest, ...next, active: random() < 0.2 ? pick(random, [next.live, ...next.pins]) : open };
}

test("whatever two people do, each end reads what the other has sent, and gets what it had for all that is the same", () => {
  // Each seed gives the same session again, so a failure can be replayed.
  for (let seed = 0; seed < 300; seed++) {
    const random = createRandom(seed);
    let relay = new SharedDocuments();
    let window = new SharedDocuments();
    /** On their way, each with the message that it stands for. */
    let toWindow: [string, Message][] = [];
    let toRelay: [string, Message][] = [];
    let room = copy(EMPTY_DOCUMENT(1));
    let shown = room;
    const tell = (type: string) => {
      const message = { type, document: room, deletedPinIds: room.pins.map(({ id }) => id) };
      // Written before it is added: the message has to build on what was known earlier, not on
      // itself.
      toWindow.push([JSON.stringify(relay.write(message)), message]);
      relay.add(message);
    };
    const connect = () => {
      // Both ends start anew together and everything under way is dropped, since old messages name
      // documents that the new instances don't have.
      [relay, window, toWindow, toRelay] = [new SharedDocuments(), new SharedDocuments(), [], []];
      tell("snapshot");
    };
    connect();
    for (let step = 0; step < 60; step++)
      pick(random, [
        () => {
          room = change(random, room);
          tell(random() < 0.05 ? "snapshot" : "document:updated");
        },
        () => {
          // Taken from the front, so messages arrive in the order they were sent. With nothing
          // under way, message is undefined and the step does nothing.
          const [text, message] = toWindow.shift() ?? [];
          if (!message) return;
          const before = window.newest;
          const read = window.read(JSON.parse(text!)) as typeof message;
          expect(read).toEqual(copy(message));
          window.add(read);
          // Pins with the same text must be the very same object as before. Snapshots are left
          // out, and as each connection starts with one, there is an earlier document by now.
          if (
            message.type !== "snapshot" &&
            JSON.stringify(before!.pins) === JSON.stringify(read.document!.pins)
          )
            expect(read.document!.pins).toBe(before!.pins);
          shown = read.document!;
        },
        () => {
          const baseDocument = shown;
          shown = change(random, shown);
          const message = {
            type: "document:update",
            document: shown,
            ...(random() < 0.5 && { baseDocument }),
            ...(random() < 0.5 && { deletedPinIds: ["gone"] }),
          };
          // Until the first snapshot is read, the window knows no document and sends nothing,
          // though what it shows has changed.
          if (window.newest) toRelay.push([JSON.stringify(window.write(message)), message]);
        },
        () => {
          const [text, message] = toRelay.shift() ?? [];
          // The relay just reads: neither its room nor its known documents take over the window's
          // change, so the two ends drift apart on purpose.
          if (message) expect(relay.read(JSON.parse(text!))).toEqual(copy(message));
        },
        () => random() < 0.1 && connect(),
      ])();
  }
});

test("the relay keeps what a window may still name, and the window says in time how far it has read", () => {
  const [relay, window] = [new SharedDocuments(), new SharedDocuments()];
  const unread: string[] = [];
  const send = () => {
    const message = { type: "document:updated", document: EMPTY_DOCUMENT(1) };
    unread.push(JSON.stringify(relay.write(message)));
    relay.add(message);
  };
  const receive = () => window.add(window.read(JSON.parse(unread.shift()!)) as Message);
  while (!relay.isFull) send();
  receive();
  // Written after one document was read and held back, so that it can arrive both in time and too
  // late.
  const early = window.write({ type: "ping" });
  while (!window.needsAnswer) receive();
  // The window asks to answer before it has read everything, so its word can reach the relay while
  // documents are still unread.
  expect(unread).not.toHaveLength(0);
  expect(relay.read(early)).toEqual({ type: "ping" });
  expect(relay.isFull).toBe(true);
  // This newer ping carries how far the window has read. The relay then lets go of older documents
  // and is no longer full, and writing has settled the window's need to answer.
  relay.read(window.write({ type: "ping" }));
  expect([relay.isFull, window.needsAnswer]).toEqual([false, false]);
  // The same text could be read a moment ago; now the document it builds on has been let go.
  expect(() => relay.read(early)).toThrow("This builds on a document that isn't here.");
});
