/*
 * Runs two relays with a simulated mesh between them and looks at what their clients receive. A
 * `Window` keeps the latest document of its client, sends changes with that document as their
 * base, and takes in updates until one is as wanted. Changes don't alter the kept document, so a
 * test has to call `see` before it builds on what it wrote. Before each test the desktops are
 * paired and both have the pin Hello.
 */
import { createManualDeleteHistoryEntry, type LiveDocument } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createGroupService } from "../../src/groupBridge/groupService.js";
import { Network } from "../groupBridge/support/network.js";
import { noJournal } from "../groupBridge/support/noJournal.js";
import { hello, startRelay, type TestClient } from "../support/relay.js";

const cleanUps: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  // In reverse order a relay is closed before the folder with its state file is removed.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/** The main window of a desktop whose relay has everything but a real mesh. */
class Window {
  /**
   * The version that `see` returned last; -1 keeps a first document of version 0 from counting as
   * seen.
   */
  #version = -1;

  private constructor(
    readonly clientId: string,
    readonly client: TestClient & { document: LiveDocument },
  ) {}

  static async open(clientId: string, network: Network): Promise<Window> {
    const folder = await temporaryFolder();
    // The first letter of the client's name goes into the fingerprint, O for `one` and T for
    // `two`, so the desktops differ.
    const relay = await startRelay({
      groupSync: {
        localDeviceCredential: hello(clientId).deviceCredential,
        localFingerprintBase64: `${clientId[0]!.toUpperCase()}${"A".repeat(20)}A==`,
        stateFile: `${folder.path}/group-sync-v1.json`,
        native: {},
        relayUrl: "wss://relay.example/v2/connect",
        ...noJournal,
      },
      services: { group: createGroupService({ createMesh: network.createMesh }) },
    });
    cleanUps.push(folder.remove, relay.close);
    return new Window(clientId, await relay.join(clientId));
  }

  send(type: string, more: object): void {
    this.client.send({ type, code: "123456", clientId: this.clientId, ...more });
  }

  /** The first document from now on that is as wanted. */
  async see(isWanted: (document: LiveDocument) => boolean): Promise<string | undefined> {
    // `updatedBy` stays undefined if the document at hand already fits, as no update was read for
    // it. A version that was returned before doesn't count again, so a second call waits for
    // something newer.
    for (let updatedBy: string | undefined; ; ) {
      const { document } = this.client;
      if (document.version !== this.#version && isWanted(document)) {
        this.#version = document.version;
        return updatedBy;
      }
      const update = await this.client.next("document:updated");
      this.client.document = update.document;
      updatedBy = update.updatedBy;
    }
  }

  /**
   * `change` returns only the fields that differ. `more` is for what belongs in the message beside
   * the documents, such as `deletedPinIds`.
   */
  change(change: (document: LiveDocument) => Partial<LiveDocument>, more: object = {}): void {
    const { document: baseDocument } = this.client;
    const document = { ...baseDocument, ...change(baseDocument) };
    this.send("document:update", { document, baseDocument, ...more });
  }

  savePin(text: string): void {
    const now = Date.now();
    // The id comes from the text, so one text can be saved only once per document.
    const pin = { ...this.client.document.live, id: `pin-${text}`, text, createdAt: now, updatedAt: now };
    this.change(({ pins }) => ({ pins: [...pins, pin] }));
  }

  write(text: string): void {
    this.change(({ live }) => {
      const written = { ...live, text, updatedAt: Date.now() };
      return { live: written, active: written };
    });
  }
}

let one: Window;
let two: Window;
beforeEach(async () => {
  const network = new Network();
  one = await Window.open("one", network);
  two = await Window.open("two", network);
  // The invitation must be confirmed before the other desktop joins with the same code.
  one.send("pairing:invite", { inviteCode: "222222" });
  expect(await one.client.next("pairing:invite:ready")).toMatchObject({ accepted: true });
  two.send("group:join", { requestId: "r", pairingCode: "222222" });
  expect(await two.client.next("group:join:result")).toMatchObject({ requestId: "r", accepted: true });
  // Whoever sees that has the notes of the common group, under their present ids.
  one.savePin("Hello");
  await seeOnBoth(hasPin("Hello"));
});

const hasPin =
  (text: string) =>
  ({ pins }: LiveDocument) =>
    pins.some((pin) => pin.text === text);
const seeOnBoth = (isWanted: (document: LiveDocument) => boolean) =>
  Promise.all([one.see(isWanted), two.see(isWanted)]);

test("what a window writes reaches the other desktop's windows, and both may write at once", async () => {
  one.write("Milk");
  // The writer's window learns its own client id as the source, while the other desktop's window
  // is told that the change came over the mesh.
  expect(await seeOnBoth(({ live }) => live.text === "Milk")).toEqual(["one", "group:mesh"]);
  // Both start from Milk: one adds ", eggs" behind it and the other "Bread, " before it, so the
  // merged text has to keep both additions.
  one.write("Milk, eggs");
  two.write("Bread, Milk");
  await seeOnBoth(({ live }) => live.text === "Bread, Milk, eggs");
});

test("a restored pin stays on every desktop, though its former id is deleted for good", async () => {
  const pin = one.client.document.pins.find(({ text }) => text === "Hello")!;
  const entry = createManualDeleteHistoryEntry(pin, "default", Date.now());
  one.send("history:archive", { entry });
  one.change(({ pins }) => ({ pins: pins.filter(({ id }) => id !== pin.id) }), { deletedPinIds: [pin.id] });
  await seeOnBoth((document) => !hasPin("Hello")(document));

  // The former id is asked for, but as it is deleted for good, the pin comes back under another
  // one, and the entry leaves the history.
  two.send("history:restore", { historyId: entry.id, restoredNoteId: pin.id });
  const restored = await two.client.next("history:restored");
  expect([restored.restoredNoteId === pin.id, restored.autoDeletedNotes]).toEqual([false, []]);
  // The answer to a restoring brings the document itself and doesn't pass through `see`, so it has
  // to be stored here by hand.
  two.client.document = restored.document;
  await one.see(hasPin("Hello"));
  // A further change from the desktop that had deleted the pin shows that its deletion isn't
  // applied again.
  one.write("Milk");
  await seeOnBoth((document) => hasPin("Hello")(document) && document.live.text === "Milk");
});
