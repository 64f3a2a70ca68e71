/*
 * Joins a relay host, a group service on the test's network and a desktop into one computer, and
 * lets tests write in its main window, read what the window and the group hold, and kill the relay
 * in the middle of its work. The group's files lie on a disk in memory that restart exchanges for
 * its successor, so a new bridge finds what the old one left. Computers come from start, which
 * does the wiring, and end with close.
 */
import { EMPTY_NOTE, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import type { GroupDocumentView } from "@vantorel/protocol/group";
import { createGroupService } from "@vantorel/relay/groupBridge/groupService";
import type { GroupSyncBridge } from "@vantorel/relay/model/group";
import type { ManualClock, Random } from "@vantorel/testing";
import type { Network } from "../../../relay/test/groupBridge/support/network.js";
import { noJournal } from "../../../relay/test/groupBridge/support/noJournal.js";
import type { Delays } from "./delays.js";
import { Desktop } from "./desktop.js";
import { MemoryDisk } from "./memoryDisk.js";
import { RelayHost } from "./relayHost.js";

/**
 * Gives 24 base64 characters, the length of 16 bytes, of which the first tells the computers
 * apart. Letters come from "ABC", so index has to be 0, 1 or 2.
 */
const fingerprintOf = (letter: string): string => `${letter}${"A".repeat(20)}A==`;

/** A whole desktop but for its real mesh: windows, relay and group. */
export class Computer {
  /**
   * Set anew whenever create runs, so don't hold on to it across a restart.
   */
  bridge!: GroupSyncBridge;
  relay!: RelayHost;
  desktop!: Desktop;
  #disk: MemoryDisk;

  private constructor(
    readonly network: Network,
    readonly clock: ManualClock,
    delays?: Delays,
  ) {
    this.#disk = new MemoryDisk(delays);
  }

  static async start(
    index: number,
    network: Network,
    clock: ManualClock,
    delays?: Delays,
  ): Promise<Computer> {
    const computer = new Computer(network, clock, delays);
    const groupSync = {
      localDeviceCredential: "c".repeat(43),
      localFingerprintBase64: fingerprintOf("ABC"[index]!),
      stateFile: "/group/group-sync-v1.json",
      native: {},
      relayUrl: "wss://relay.example/v2/connect",
      ...noJournal,
    };
    const parts = { createMesh: network.createMesh, now: clock.now };
    const service = createGroupService(parts);
    const group: typeof service = {
      ...service,
      // Replaces create and keeps the rest of the first service. The disk is looked up during the
      // call, because a file system taken earlier would belong to a disk that restart has since
      // killed.
      async create(...values) {
        // Each process has the disk as it finds it.
        const { fileSystem } = computer.#disk;
        computer.bridge = await createGroupService({ ...parts, fileSystem }).create(...values);
        return computer.bridge;
      },
    };
    computer.relay = await RelayHost.open(clock.now, { groupSync }, { group }, delays);
    computer.desktop = new Desktop(computer.relay, clock);
    // Desktop opens both windows by itself; the methods here work with the main one.
    computer.desktop.board.close();
    return computer;
  }

  get window() {
    return this.desktop.main.session;
  }
  get deviceId(): string {
    return this.bridge.localDeviceId;
  }
  get document(): LiveDocument {
    return this.window.getState().document;
  }
  /** What it holds of the group's document. */
  get replica(): GroupDocumentView {
    return this.bridge.node.view;
  }
  /** The texts of all notes. */
  get texts(): string[] {
    // Sorting makes the result independent of the order of the pins, and equal texts stay double.
    // An empty live note with pins "b" and "a" gives ["a", "b"].
    const { live, pins } = this.document;
    return [live, ...pins]
      .map(({ text }) => text)
      .filter((text) => text !== "")
      .sort();
  }

  /** Writes on in the note with that text. */
  write(text: string, more: string): void {
    // Compares whole texts: write("Milk", " and eggs") changes the notes that say exactly "Milk"
    // and leaves "Milk!" with its old time. live and active get the same object, so they can't
    // drift apart.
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

  /**
   * Its relay dies with the group, whatever they were writing, and starts again. The windows stay. In a power cut the disk
   * has less, by chance of `power`.
   */
  async restart(power?: Random): Promise<void> {
    // deviceId still comes from the old bridge here, and the disk's successor is in place before
    // the relay starts again.
    const end = () => {
      this.network.cut(this.deviceId);
      this.#disk = this.#disk.kill();
    };
    await this.relay.stop(true, end, power);
    await this.relay.start();
  }

  async close(): Promise<void> {
    this.desktop.main.close();
    // There is no bridge to cut if create never finished.
    if (this.bridge) this.network.cut(this.deviceId);
    this.#disk.kill();
    await this.relay.close();
  }
}
