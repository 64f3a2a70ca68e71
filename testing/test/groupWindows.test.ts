import { EMPTY_NOTE, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import { createGroupService } from "@vantorel/relay/groupBridge/groupService";
import type { GroupSyncBridge } from "@vantorel/relay/services/group";
import { ManualClock, temporaryFolder } from "@vantorel/testing";
import { afterEach, expect, test, vi } from "vitest";
import { Network } from "../../relay/test/groupBridge/support/network.js";
import { Desktop } from "./people/desktop.js";
import { RelayHost } from "./people/relayHost.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

const cleanUps: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/** A whole desktop but for its real mesh: windows, relay and group. */
class Computer {
  bridge!: GroupSyncBridge;
  relay!: RelayHost;
  desktop!: Desktop;

  private constructor(readonly clock: ManualClock) {}

  static async start(index: number, network: Network, clock: ManualClock): Promise<Computer> {
    const computer = new Computer(clock);
    const folder = await temporaryFolder();
    cleanUps.push(folder.remove);
    const service = createGroupService({ createMesh: network.createMesh });
    const group: typeof service = {
      ...service,
      async create(...values) {
        computer.bridge = await service.create(...values);
        return computer.bridge;
      },
    };
    const groupSync = {
      localDeviceCredential: "c".repeat(43),
      localFingerprintBase64: `${"AB"[index]}${"A".repeat(20)}A==`,
      stateFile: `${folder.path}/group-sync-v1.json`,
      native: {},
      relayUrl: "wss://relay.example/v2/connect",
      loadPeerFingerprints: async () => [],
      loadJournal: async () => null,
      saveJournal: async () => {},
      archiveJournal: async () => {},
    };
    computer.relay = await RelayHost.open(clock.now, { groupSync }, { group });
    cleanUps.push(() => computer.relay.close());
    computer.desktop = new Desktop(computer.relay, clock);
    computer.desktop.board.close();
    return computer;
  }

  get window() {
    return this.desktop.main.session;
  }
  get document(): LiveDocument {
    return this.window.getState().document;
  }
  /** The texts of all notes. */
  get texts(): string[] {
    const { live, pins } = this.document;
    return [live, ...pins]
      .map(({ text }) => text)
      .filter((text) => text !== "")
      .sort();
  }

  /** Writes on in the note with that text. */
  write(text: string, more: string): void {
    this.window.operations.setDocument((document) => {
      const write = (note: NuvrelNote) =>
        note.text === text ? { ...note, text: text + more, updatedAt: this.clock.now() } : note;
      const live = write(document.live);
      return { ...document, live, active: live, pins: document.pins.map(write) };
    });
  }

  savePin(text: string): void {
    const now = this.clock.now();
    const pin = { ...EMPTY_NOTE(now), text };
    this.window.operations.setDocument((document) => ({ ...document, pins: [...document.pins, pin] }));
  }
}

/** Lets all messages arrive, until nobody has anything more to say. */
async function comeToRest(...computers: Computer[]): Promise<void> {
  const links = () => computers.flatMap(({ relay }) => relay.links.filter(({ hasMessages }) => hasMessages));
  for (let idle = 0; idle < 20; idle++) {
    for (const link of links()) {
      link.deliver(false);
      idle = 0;
    }
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}

test.each([false, true])(
  "what a window was writing while its notes got other ids is there once (lost connection: %s)",
  async (isCut) => {
    const network = new Network();
    const clock = new ManualClock();
    const one = await Computer.start(0, network, clock);
    const two = await Computer.start(1, network, clock);
    const goOn = async () => {
      if (isCut) two.desktop.main.cut();
      clock.advance(2000);
      await comeToRest(one, two);
    };
    await comeToRest(one, two);
    one.write("", "Milk");
    two.savePin("Rye");
    two.write("", "Bread");
    await comeToRest(one, two);

    // Its relay hears of all this only when the groups are one.
    two.write("Bread", ", salt");
    two.write("Rye", "!");
    const { pairingCode } = await one.bridge.mesh.host("654321");
    await two.bridge.mesh.join(pairingCode);
    two.write("Bread, salt", ", eggs");
    await goOn();
    expect(two.texts).toEqual(["Bread, salt, eggs", "Milk", "Rye!"]);
    expect(one.texts).toEqual(two.texts);

    two.write("Rye!", "!");
    two.write("Milk", " and honey");
    await two.bridge.node.remove(one.bridge.localDeviceId);
    await vi.waitFor(() => expect(two.bridge.isStandalone).toBe(true));
    two.write("Rye!!", "!");
    await goOn();
    two.write("Rye!!!", "!");
    await comeToRest(two);
    expect(two.texts).toEqual(["Bread, salt, eggs", "Milk and honey", "Rye!!!!"]);
  },
);
