import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { isValidLiveDocument, type RelayMessage } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ApplicationConnection } from "../../src/connection/connectionState.js";
import { dispatchClientMessage } from "../../src/messages/dispatch.js";
import type { RelayState } from "../../src/relayState.js";
import { autoDeleteNote, changeRoom } from "../../src/rooms/changeRoom.js";
import { describeRoom } from "../../src/rooms/describeRoom.js";
import type { RelayRoom } from "../../src/rooms/room.js";
import { encodeSubmissions, followSubmissions } from "../../src/state/notedSubmissions.js";
import { encodeRoom, readStoredRoom, writeMembers } from "../../src/state/storedRoom.js";
import { addClient, addRoom, createTestState } from "../support/context.js";
import { createRandom, Scribbler } from "../support/scribbler.js";
import { findTypingFaults, startWithText, TYPING_PLACES, Typist } from "../support/typist.js";

/** A failure names its seed. */
const SEEDS = Array.from({ length: 1000 }, (_, seed) => seed);
const STEPS = 120;
const MAX_CLEARINGS = 5;
const MAX_DELETIONS = 3;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
let now = 1;
beforeAll(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path, now: () => now });
});
afterAll(() => folder.remove());

/** As the network carries it. */
const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

/** A window and its connection, which carries one message at a time. */
class Line {
  readonly window: ScriptedClient;
  #toRelay: { connection: ApplicationConnection; message: object }[] = [];
  #toWindow: RelayMessage[] = [];

  constructor(
    readonly clientId: string,
    readonly room: RelayRoom,
  ) {
    this.window = new ScriptedClient(clientId, room.document, clientId !== "c");
    this.connect();
  }

  get isQuiet(): boolean {
    return this.#toRelay.length + this.#toWindow.length === 0;
  }

  connect(): void {
    const { clientId, room } = this;
    const { socket } = addClient(room, clientId, `device-${clientId}`);
    this.#toWindow = socket.received;
    const connection = {
      socket,
      room,
      clientId,
      acceptedCode: room.code,
    } as unknown as ApplicationConnection;
    this.window.connect(
      (message) => this.#toRelay.push({ connection, message: copy(message) }),
      copy(describeRoom(relay, room, "")),
    );
  }

  /** What is on its way to the relay may still arrive, before or after the next connection. */
  disconnect(isLost: boolean): void {
    this.window.disconnect();
    this.#toWindow = [];
    if (isLost) this.#toRelay = [];
  }

  async send(): Promise<void> {
    const next = this.#toRelay.shift();
    now++;
    if (next) await dispatchClientMessage(relay, next.connection, next.message as never);
  }

  receive(): void {
    const message = this.#toWindow.shift();
    if (message) this.window.receive(message);
  }
}

/** The relay is killed and started again: it knows what it has written, and what was on its way is lost. */
function restart(room: RelayRoom, lines: readonly Line[]): void {
  const connected = lines.filter((line) => line.window.send);
  for (const line of lines) line.disconnect(true);
  const stored = JSON.parse(Buffer.concat(writeMembers(Object.entries(encodeRoom(room)))).toString());
  const submissions = followSubmissions(undefined, JSON.parse(encodeSubmissions(room)), stored.document);
  Object.assign(room, readStoredRoom({ ...stored, submissions }, now).room);
  for (const line of connected) line.connect();
}

/** Until nothing is on its way any more. */
async function settle(lines: readonly Line[]): Promise<void> {
  while (lines.some((line) => !line.isQuiet))
    for (const line of lines) {
      await line.send();
      line.receive();
    }
}

test("whatever meets whatever, all end with one document and nothing written is lost", async () => {
  for (const seed of SEEDS) {
    const random = createRandom(seed);
    const scribbler = new Scribbler(random, MAX_DELETIONS);
    const room = addRoom(relay);
    changeRoom(relay, room, { document: { ...room.document, autoClearSeconds: seed % 2 ? 15 : 0 } });
    const lines = ["a", "b", "c"].map((clientId) => new Line(clientId, room));
    let clearings = 0;

    for (let step = 0; step < STEPS; step++) {
      const line = scribbler.pick(lines);
      const chance = random();
      if (chance < 0.36) scribbler.use(line.window, now++);
      else if (chance < 0.62) await line.send();
      else if (chance < 0.9) line.receive();
      else if (chance < 0.93 && clearings++ < MAX_CLEARINGS) {
        const deadline = room.document.autoClearDeadline;
        now = Math.max(now, deadline ?? 0);
        if (deadline !== null) autoDeleteNote(relay, room, deadline);
      } else if (chance < 0.95) restart(room, lines);
      else if (chance > 0.96) line.window.send ? line.disconnect(random() < 0.5) : line.connect();
    }
    for (const line of lines) if (!line.window.send) line.connect();
    await settle(lines);
    clearTimeout(room.autoClearTimer);

    const { document, autoDeletedNotes } = room;
    expect(isValidLiveDocument(document), `seed ${seed}`).toBe(true);
    for (const { window } of lines) expect(window.document, `seed ${seed}`).toEqual(copy(document));
    expect(scribbler.findLost(document, autoDeletedNotes), `seed ${seed}`).toEqual([]);
    expect(scribbler.findDoubled(document), `seed ${seed}`).toEqual([]);
  }
});

test.each(TYPING_PLACES)(
  "people who type at once %s of one note all see every word whole and once, also while the relay restarts",
  async (_, placeOf) => {
    for (const seed of SEEDS.slice(0, 200)) {
      const random = createRandom(seed);
      const room = addRoom(relay);
      startWithText(room);
      const people = ["a", "b", "d"].slice(0, 2 + (seed % 2)).map((clientId, index) => {
        const line = new Line(clientId, room);
        return { line, typist: new Typist(line.window, clientId.toUpperCase(), placeOf(index)) };
      });
      const lines = people.map(({ line }) => line);
      // Up to far more letters than there are answers.
      const haste = random();
      while (people.some(({ line, typist }) => !typist.isDone || !line.isQuiet)) {
        const { line, typist } = people[Math.floor(random() * people.length)]!;
        if (random() < 0.01) restart(room, lines);
        else if (!typist.isDone && random() < haste) typist.type(now++, random() < 0.1);
        else if (random() < 0.5) await line.send();
        else line.receive();
      }
      const typists = people.map(({ typist }) => typist);
      expect(findTypingFaults(room.document, typists), `seed ${seed}`).toEqual([]);
      for (const line of lines) expect(line.window.document, `seed ${seed}`).toEqual(copy(room.document));
    }
  },
);

test("the rest of a word that was written offline stays with it, however much stands behind it by now", async () => {
  const room = addRoom(relay);
  const lines = [new Line("a", room), new Line("b", room)] as const;
  const write = (line: Line, more: string) =>
    line.window.edit((document) => {
      const live = { ...document.live, text: document.live.text + more, updatedAt: now++ };
      return { ...document, live, active: live };
    });
  write(lines[0], "Mil");
  await settle(lines);
  lines[0].disconnect(false);
  write(lines[0], "k");
  for (const letter of "\nEggs, bread and butter") {
    write(lines[1], letter);
    await settle([lines[1]]);
  }
  lines[0].connect();
  await settle(lines);
  expect(room.document.live.text).toBe("Milk\nEggs, bread and butter");
});
