/*
 * Runs scripted windows against a real relay over real sockets, while connections drop and the
 * relay is closed or killed and started again. Client ties a window to its current connection, and
 * RestartingRelay carries the stored state from one relay to the next. The first test mixes random
 * edits, deletions and clearings; the second has people type at the same place. Both then
 * reconnect or settle everyone and compare each window with a snapshot read by a separate client.
 */
import { cpSync } from "node:fs";
import { join } from "node:path";
import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { isValidLiveDocument, type LiveDocument, type RelayMessage } from "@vantorel/protocol";
import { createRandom, temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { hello, startRelay, type TestClient, type TestRelay } from "./support/relay.js";
import { Scribbler } from "./support/scribbler.js";
import {
  createWrittenDocument,
  findWritingFaults,
  startTextOf,
  WRITING_PLACES,
  Writer,
} from "./support/writer.js";

/** A failure names its seed. The network decides what meets what, so a seed doesn't repeat a run exactly. */
const SEEDS = Array.from({ length: 10 }, (_, seed) => seed);
const STEPS = 150;
const MAX_DELETIONS = 3;
const MAX_CLEARINGS = 5;

/** A window on a real connection. */
class Client {
  readonly window: ScriptedClient;
  readonly failures: unknown[] = [];
  #connection!: TestClient;

  private constructor(
    readonly clientId: string,
    document: LiveDocument,
  ) {
    // Only "c" gets false here. The second test names its third person "d", so all of its windows
    // get true.
    this.window = new ScriptedClient(clientId, document, clientId !== "c");
  }

  static async create(clientId: string, relay: TestRelay): Promise<Client> {
    const { document, socket } = await relay.join(clientId);
    // This connection only serves to fetch a document to start from. The window then connects the
    // same way as after any later drop.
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
    // Messages that came in behind the snapshot are already waiting and would otherwise be seen
    // only with the next one. Nothing is awaited between here and the listener, so none can slip
    // in between. The splice empties the list, so each message is handed over once.
    for (const message of connection.received.splice(0)) this.#receive(message);
    connection.socket.on("message", () => {
      for (const message of connection.received.splice(0)) this.#receive(message);
    });
  }

  #receive(message: RelayMessage): void {
    try {
      this.window.receive(message);
    } catch (error) {
      // An error thrown inside a socket listener wouldn't reach the test, so it is collected here
      // and checked at the end.
      this.failures.push(error);
    }
  }

  disconnect(): void {
    // Cuts the connection without a closing handshake, as a lost network would.
    this.#connection.socket.terminate();
    this.window.disconnect();
  }

  get isConnected(): boolean {
    return this.window.send !== undefined;
  }

  /** Resolves when the relay has answered everything that was sent before. */
  settle = () => this.#connection.settle();
}

/** A relay that stores its rooms, and can be closed or killed and started again. */
class RestartingRelay {
  relay!: TestRelay;
  #folder!: Awaited<ReturnType<typeof temporaryFolder>>;

  private constructor(readonly now: () => number) {}

  static async start(now: () => number): Promise<RestartingRelay> {
    const restarting = new RestartingRelay(now);
    restarting.#folder = await temporaryFolder();
    await restarting.#start();
    return restarting;
  }

  async #start(): Promise<void> {
    this.relay = await startRelay({
      stateFile: join(this.#folder.path, "relay-state.json"),
      now: this.now,
    });
  }

  /** Its clients lose their connections and come back. */
  async restart(clients: readonly Client[], isKilled: boolean): Promise<void> {
    // Noted before anything is cut, so that windows that were offline stay offline after the
    // restart.
    const connected = clients.filter(({ isConnected }) => isConnected);
    const abandoned = this.#folder;
    this.#folder = await temporaryFolder();
    // A clean close comes before the copy, so what the relay writes while closing is carried over.
    if (!isKilled) await this.relay.close();
    for (const client of connected) client.disconnect();
    // Unless it was closed, this is what a killed relay leaves: the disk as it is at this moment.
    cpSync(abandoned.path, this.#folder.path, { recursive: true });
    // A "killed" relay is in fact still running until here. Whatever it writes on closing goes to
    // the abandoned folder, which the next relay doesn't read. After a clean close this is a
    // second call.
    await this.relay.close();
    await abandoned.remove();
    await this.#start();
    for (const client of connected) await client.connect(this.relay);
  }

  async close(): Promise<void> {
    await this.relay.close();
    await this.#folder.remove();
  }
}

test("people write, drop out and come back while the relay restarts: all end equal, and no text is lost or doubled", async () => {
  let now = 1_000_000;
  for (const seed of SEEDS) {
    const random = createRandom(seed);
    const scribbler = new Scribbler(random, MAX_DELETIONS);
    // The relay reads the test's own clock through this function, so raising now moves its time
    // without waiting.
    const restarting = await RestartingRelay.start(() => now);
    const clients: Client[] = [];
    for (const clientId of ["a", "b", "c"]) clients.push(await Client.create(clientId, restarting.relay));
    if (seed % 2) clients[0]!.window.edit((document) => ({ ...document, autoClearSeconds: 15 }));
    let clearings = 0;

    for (let step = 0; step < STEPS; step++) {
      const client = scribbler.pick(clients);
      const chance = random();
      now++;
      if (chance < 0.5) scribbler.use(client.window, now);
      else if (chance < 0.9) await new Promise(setImmediate);
      else if (chance < 0.92 && clearings++ < MAX_CLEARINGS) {
        // Longer than the 15 seconds set for odd seeds, so a running deadline has passed when the
        // window asks.
        now += 20_000;
        client.window.requestAutoDelete();
      } else if (chance < 0.98) {
        if (client.isConnected) client.disconnect();
        else await client.connect(restarting.relay);
      } else await restarting.restart(clients, random() < 0.5);
    }
    for (const client of clients) if (!client.isConnected) await client.connect(restarting.relay);
    // The second round brings everybody what the answers of the first one changed.
    for (let round = 0; round < 2; round++) for (const client of clients) await client.settle();

    const { document, autoDeletedNotes } = await snapshotOf(restarting.relay);
    expect(
      clients.flatMap(({ failures }) => failures),
      `seed ${seed}`,
    ).toEqual([]);
    expect(isValidLiveDocument(document), `seed ${seed}`).toBe(true);
    for (const { window } of clients) expect(window.document, `seed ${seed}`).toEqual(document);
    // Lost text is searched for in the history too, since clearings move it there. Doubled text is
    // looked for in the document alone.
    expect(scribbler.findLost(document, autoDeletedNotes), `seed ${seed}`).toEqual([]);
    expect(scribbler.findDoubled(document), `seed ${seed}`).toEqual([]);
    await restarting.close();
  }
});

test.each(WRITING_PLACES)(
  "people who write at once %s all see every letter once and in its place, also while the relay restarts",
  async (place) => {
    for (const seed of SEEDS) {
      const random = createRandom(seed);
      const restarting = await RestartingRelay.start(Date.now);
      const people: { client: Client; writer: Writer }[] = [];
      // Two people for even seeds, three for odd ones.
      for (const clientId of ["a", "b", "d"].slice(0, 2 + (seed % 2))) {
        const client = await Client.create(clientId, restarting.relay);
        if (people.length === 0) {
          // The first person lays down the starting text on top of the room's current version.
          // Settling before the next one is created makes sure that everybody else joins with that
          // text.
          client.window.edit(({ version }) => ({ ...createWrittenDocument(startTextOf(place)), version }));
          await client.settle();
        }
        people.push({ client, writer: new Writer(client.window, people.length, place) });
      }
      const clients = people.map(({ client }) => client);
      // Drawn once per seed: near 0 almost every turn waits for the network, near 1 the writers
      // act almost without a pause.
      const haste = random();
      for (let now = 2; people.some(({ writer }) => !writer.isDone); now++) {
        const { client, writer } = people[Math.floor(random() * people.length)]!;
        if (random() > haste) await new Promise(setImmediate);
        else if (random() < 0.01) {
          client.disconnect();
          await client.connect(restarting.relay);
        } else if (random() < 0.02) await restarting.restart(clients, random() < 0.5);
        else if (!writer.isDone) writer.act(random, now);
      }
      for (let round = 0; round < 2; round++) for (const client of clients) await client.settle();

      const { document } = await snapshotOf(restarting.relay);
      const writers = people.map(({ writer }) => writer);
      expect(findWritingFaults(document, writers, startTextOf(place)), `seed ${seed}`).toEqual([]);
      for (const client of clients) expect(client.window.document, `seed ${seed}`).toEqual(document);
      await restarting.close();
    }
  },
);

/**
 * Joins under an id that no writer uses, so what it gets is the relay's own state.
 */
async function snapshotOf(relay: TestRelay) {
  const client = await relay.connect();
  client.send(hello("reader"));
  return client.next("snapshot");
}
