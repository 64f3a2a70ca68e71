import { cpSync } from "node:fs";
import { join } from "node:path";
import { isValidLiveDocument, type LiveDocument, type RelayMessage } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { hello, startRelay, type TestClient, type TestRelay } from "./support/relay.js";
import { createRandom, Scribbler, ScriptedWindow } from "./support/scriptedWindow.js";
import { createTypedDocument, findTypingFaults, TYPING_PLACES, Typist } from "./support/typist.js";

/** A failure names its seed. The network decides what meets what, so a seed doesn't repeat a run exactly. */
const SEEDS = Array.from({ length: 30 }, (_, seed) => seed);
const STEPS = 150;
const MAX_DELETIONS = 3;
const MAX_CLEARINGS = 5;

/** A window on a real connection. */
class Client {
  readonly window: ScriptedWindow;
  readonly failures: unknown[] = [];
  #connection!: TestClient;

  private constructor(
    readonly clientId: string,
    document: LiveDocument,
  ) {
    this.window = new ScriptedWindow(clientId, document, clientId !== "c");
  }

  static async create(clientId: string, relay: TestRelay): Promise<Client> {
    const { document, socket } = await relay.join(clientId);
    socket.terminate();
    const client = new Client(clientId, document);
    await client.connect(relay);
    return client;
  }

  async connect(relay: TestRelay): Promise<void> {
    const connection = await relay.connect();
    this.#connection = connection;
    connection.send(hello(this.clientId));
    this.window.connect((message) => connection.send(message), await connection.next("snapshot"));
    for (const message of connection.received.splice(0)) this.#receive(message);
    connection.socket.on("message", () => {
      for (const message of connection.received.splice(0)) this.#receive(message);
    });
  }

  #receive(message: RelayMessage): void {
    try {
      this.window.receive(message);
    } catch (error) {
      this.failures.push(error);
    }
  }

  disconnect(): void {
    this.#connection.socket.terminate();
    this.window.disconnect();
  }

  /** Resolves when the relay has answered everything that was sent before. */
  settle = () => this.#connection.settle();
}

test("people write, drop out and come back while the relay restarts: all end equal, and no text is lost", async () => {
  let now = 1_000_000;
  for (const seed of SEEDS) {
    const random = createRandom(seed);
    const scribbler = new Scribbler(random, MAX_DELETIONS);
    let folder = await temporaryFolder();
    const start = () => startRelay({ stateFile: join(folder.path, "relay-state.json"), now: () => now });
    let relay = await start();
    const clients: Client[] = [];
    for (const clientId of ["a", "b", "c"]) clients.push(await Client.create(clientId, relay));
    if (seed % 2) clients[0]!.window.edit((document) => ({ ...document, autoClearSeconds: 15 }));
    let [clearings, restarts] = [0, 0];

    for (let step = 0; step < STEPS; step++) {
      const client = scribbler.pick(clients);
      const chance = random();
      now++;
      if (chance < 0.5) scribbler.use(client.window, now);
      else if (chance < 0.9) await new Promise(setImmediate);
      else if (chance < 0.92 && clearings++ < MAX_CLEARINGS) {
        now += 20_000;
        client.window.requestAutoDelete();
      } else if (chance < 0.98) {
        if (client.window.send) client.disconnect();
        else await client.connect(relay);
      } else {
        restarts++;
        const connected = clients.filter(({ window }) => window.send);
        const abandoned = folder;
        folder = await temporaryFolder();
        if (random() < 0.5) await relay.close();
        for (const other of connected) other.disconnect();
        // Unless it was closed, this is what a killed relay leaves: the disk as it is at this moment.
        cpSync(abandoned.path, folder.path, { recursive: true });
        await relay.close();
        await abandoned.remove();
        relay = await start();
        for (const other of connected) await other.connect(relay);
      }
    }
    for (const client of clients) if (!client.window.send) await client.connect(relay);
    // The second round brings everybody what the answers of the first one changed.
    for (let round = 0; round < 2; round++) for (const client of clients) await client.settle();

    const { document, autoDeletedNotes } = await snapshotOf(relay);
    expect(
      clients.flatMap(({ failures }) => failures),
      `seed ${seed}`,
    ).toEqual([]);
    expect(isValidLiveDocument(document), `seed ${seed}`).toBe(true);
    for (const { window } of clients) expect(window.document, `seed ${seed}`).toEqual(document);
    expect(scribbler.findLost(document, autoDeletedNotes), `seed ${seed}`).toEqual([]);
    // What is sent again to a relay that has forgotten it may be there twice where others write in the midst of it.
    expect(scribbler.findDoubled(document).length, `seed ${seed}`).toBeLessThanOrEqual(restarts > 0 ? 2 : 0);
    await relay.close();
    await folder.remove();
  }
});

test.each(TYPING_PLACES)(
  "people who type at once %s of one note all see every word whole",
  async (where, placeOf) => {
    for (const seed of SEEDS) {
      const random = createRandom(seed);
      const relay = await startRelay();
      const people: { client: Client; typist: Typist }[] = [];
      for (const clientId of ["a", "b", "d"].slice(0, 2 + (seed % 2))) {
        const client = await Client.create(clientId, relay);
        if (people.length === 0) {
          client.window.edit(({ version }) => ({ ...createTypedDocument(), version }));
          await client.settle();
        }
        const typist = new Typist(client.window, clientId.toUpperCase(), placeOf(people.length));
        people.push({ client, typist });
      }
      const haste = random();
      for (let now = 2; people.some(({ typist }) => !typist.isDone); now++) {
        const { client, typist } = people[Math.floor(random() * people.length)]!;
        if (random() > haste) await new Promise(setImmediate);
        else if (random() < 0.01 && where === "in different places") {
          client.disconnect();
          await client.connect(relay);
        } else if (!typist.isDone) typist.type(now, random() < 0.1);
      }
      for (let round = 0; round < 2; round++) for (const { client } of people) await client.settle();

      const { document } = await snapshotOf(relay);
      const typists = people.map(({ typist }) => typist);
      expect(findTypingFaults(document, typists), `seed ${seed}`).toEqual([]);
      for (const { client } of people) expect(client.window.document, `seed ${seed}`).toEqual(document);
      await relay.close();
    }
  },
);

async function snapshotOf(relay: TestRelay) {
  const client = await relay.connect();
  client.send(hello("reader"));
  return client.next("snapshot");
}
