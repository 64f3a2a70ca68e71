import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import { deepCopy, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import type { GroupMeshJournal } from "@vantorel/protocol/mesh";
import type { DeploymentEnvironment } from "@vantorel/protocol/v2";
import { temporaryFolder } from "@vantorel/testing";
import { ensureGroupBridge, settleStandalone } from "../../../src/group/ensureGroupBridge.js";
import { createGroupService } from "../../../src/groupBridge/groupService.js";
import type { GroupBridgeOptions } from "../../../src/groupBridge/options.js";
import { createRelayState } from "../../../src/lifecycle/createRelayState.js";
import { runInMutationScope } from "../../../src/messages/mutationScope.js";
import type { GroupSyncBridge } from "../../../src/model/group.js";
import { resolveRelayOptions } from "../../../src/model/options.js";
import type { RelayRoom } from "../../../src/model/room.js";
import type { RelayState } from "../../../src/relayState.js";
import { changeRoom } from "../../../src/rooms/changeRoom.js";
import type { ChangeLog } from "../../../src/state/changeLog.js";
import { cancelScheduledPersistence, noteChanges, persistNow } from "../../../src/state/persistence.js";
import { createAssetTransfers } from "../../../src/transfers/transfers.js";
import { addClient, addRoom, type FakeSocket } from "../../support/context.js";
import type { Network } from "./network.js";

const fingerprint = (index: number): string => `${"ABCDEFGHIJ"[index]}${"A".repeat(20)}A==`;

/** What a kill can't take away, and which ends the process at a given write. */
class Disk {
  journal: GroupMeshJournal | null = null;
  /** Thrown by every write. */
  failure: Error | undefined;
  writes = 0;
  /** After so many the next one fails, once. */
  writesToFailure = Number.POSITIVE_INFINITY;
  #writesToLive = Number.POSITIVE_INFINITY;
  #onKilled = () => {};
  #life = 0;

  killAfter(writes: number): Promise<"killed"> {
    this.#writesToLive = writes;
    return new Promise((resolve) => {
      this.#onKilled = () => resolve("killed");
    });
  }

  /** The disk as one life of the process sees it; whoever is dead waits for ever. */
  open() {
    const life = ++this.#life;
    this.#writesToLive = Number.POSITIVE_INFINITY;
    /** Whether the process still lives after this write. */
    const count = (): boolean => {
      this.writes++;
      this.#writesToLive--;
      if (this.#writesToLive > 0) return true;
      this.#life++;
      this.#onKilled();
      return false;
    };
    const fail = () => {
      if (this.failure) throw this.failure;
      if (this.writesToFailure-- === 0) throw Object.assign(new Error("EIO"), { syscall: "write" });
    };
    const write = async <Result>(put: () => Promise<Result>): Promise<Result> => {
      if (life !== this.#life) return new Promise(() => {});
      fail();
      const result = await put();
      return count() ? result : new Promise(() => {});
    };
    const fileSystem: FileSystem = {
      ...realFileSystem,
      rename: (from, to) => write(() => realFileSystem.rename(from, to)),
      link: (from, to) => write(() => realFileSystem.link(from, to)),
    };
    return {
      fileSystem,
      /** A process that was killed while it stored its rooms doesn't put them in place any more. */
      roomFiles: {
        ...realFileSystem,
        rename: async (from: string, to: string) => {
          if (life !== this.#life) return new Promise<never>(() => {});
          if (this.failure) throw this.failure;
          return realFileSystem.rename(from, to);
        },
      },
      loadJournal: async () => deepCopy(this.journal),
      saveJournal: (journal: GroupMeshJournal) =>
        write(async () => {
          this.journal = deepCopy(journal);
        }),
      archiveJournal: () => write(async () => {}),
      /** A room's log takes the group's changes as well. */
      watchLog: (log: ChangeLog) => {
        const note = log.note.bind(log);
        let last: string | undefined;
        log.note = (rooms) => {
          if (life !== this.#life) return new Error("killed");
          const newest = [...rooms.values()].flatMap(({ groupChanges }) => groupChanges).at(-1);
          if (newest === undefined || newest === last) return note(rooms);
          try {
            fail();
            last = newest;
            const failure = note(rooms);
            if (!count()) throw new Error("killed");
            return failure;
          } catch (error) {
            const fail = () => {
              throw error;
            };
            return note({ [Symbol.iterator]: fail } as never);
          }
        };
      },
    };
  }
}

/** A desktop's relay with one window in its room, joined to its group; everything but the mesh is the real thing. */
export class Desktop {
  readonly disk = new Disk();
  readonly deviceId: string;
  /** Holds from the next start. */
  environment: DeploymentEnvironment = "production";
  relay!: RelayState;
  room!: RelayRoom;
  window!: FakeSocket;
  /** Phones that have proved their keys. */
  phones: { deviceId: string; fingerprintBase64: string }[] = [];
  now = Date.now;
  #folder = "";
  #removeFolder = async () => {};

  constructor(
    readonly index: number,
    readonly network: Network,
    public roomCode = `12345${index}`,
  ) {
    this.deviceId = `pc${index}`;
  }

  get bridge(): GroupSyncBridge {
    return this.room.sharing!.bridge;
  }

  get stateFile(): string {
    return join(this.#folder, "group-sync-v1.json");
  }

  /** Starts the relay, and its window's hello opens the group. */
  async start(): Promise<void> {
    await this.startRelay();
    await this.openGroup();
  }

  /** Also after a kill. The group is closed until the window comes. */
  async startRelay(): Promise<void> {
    if (this.#folder === "") {
      const { path, remove } = await temporaryFolder();
      this.#folder = path;
      this.#removeFolder = remove;
    }
    if (this.relay) {
      this.relay.closing = true;
      cancelScheduledPersistence(this.relay);
      clearTimeout(this.room.autoClearTimer);
      this.network.cut(this.deviceId);
      void this.relay.persistence!.changes.close();
    }
    const { fileSystem, roomFiles, watchLog, ...journal } = this.disk.open();
    const groupSync: Omit<GroupBridgeOptions, "manualApproval" | "environment"> = {
      localDeviceCredential: "c".repeat(43),
      localFingerprintBase64: fingerprint(this.index),
      stateFile: this.stateFile,
      native: {} as never,
      relayUrl: "wss://relay.example/v2/connect",
      lanUrls: ["ws://127.0.0.1/sync/v2"],
      loadPeerFingerprints: async () => this.phones,
      ...journal,
    };
    this.relay = await createRelayState(
      resolveRelayOptions({
        stateFile: join(this.#folder, "relay-state.json"),
        groupSync: groupSync as never,
        now: () => this.now(),
        environment: this.environment,
      }),
      {
        fileSystem: roomFiles,
        createAssetTransfers,
        group: createGroupService({ createMesh: this.network.createMesh, fileSystem, now: () => this.now() }),
      },
      0,
    );
    watchLog(this.relay.persistence!.changes);
    this.enterRoom(this.roomCode);
  }

  /** Copies its files. The result starts it with them, as somebody does who has restored them from a backup. */
  async backUp(): Promise<() => Promise<void>> {
    const { path, remove } = await temporaryFolder();
    const removeFolder = this.#removeFolder;
    this.#removeFolder = async () => {
      await remove();
      await removeFolder();
    };
    cpSync(this.#folder, path, { recursive: true });
    return async () => {
      await this.bridge.close();
      rmSync(this.#folder, { recursive: true });
      cpSync(path, this.#folder, { recursive: true });
      await this.start();
    };
  }

  enterRoom(code: string): void {
    this.roomCode = code;
    this.room = this.relay.rooms.get(code) ?? this.#createRoom(code);
    this.window = addClient(this.room, "window", this.deviceId).socket;
  }

  #createRoom(code: string): RelayRoom {
    const member = {
      deviceId: this.deviceId,
      deviceKind: "desktop" as const,
      deviceName: `Computer ${this.index}`,
      pairedAt: 1000,
    };
    const group = { schemaVersion: 1 as const, groupId: `group-${code}`, revision: 1, members: [member] };
    return addRoom(this.relay, { code, group });
  }

  async openGroup(): Promise<void> {
    const open = () => ensureGroupBridge(this.relay, this.room, this.deviceId);
    await this.relay.group.applicationQueue.run(open);
  }

  /** In its turn, as each message of a client. */
  async handle(apply: () => unknown = () => {}): Promise<void> {
    const { relay, room } = this;
    await relay.group.applicationQueue.run(async () => {
      await settleStandalone(relay, room);
      await apply();
    });
  }

  /** What a message of a client does to the room, and the room to the group. */
  async edit(
    change: (document: LiveDocument) => LiveDocument,
    deleted: readonly string[] = [],
  ): Promise<void> {
    const { relay, room } = this;
    const apply = () => {
      const document = { ...change(room.document), version: room.document.version + 1 };
      changeRoom(relay, room, { document, deletedPinIds: new Set([...room.deletedPinIds, ...deleted]) });
    };
    await this.handle(() => runInMutationScope(relay, room, apply));
    // Its windows hear of it then, and other computers when it is safe.
    noteChanges();
    if (!this.disk.failure) await relay.persistence!.changes.whenSafe();
  }

  pin(text: string): Promise<void> {
    const note: NuvrelNote = {
      ...this.room.document.live,
      id: `pin-${this.index}-${text}`,
      text,
      createdAt: Date.now(),
      updatedAt: Date.now(),
    };
    return this.edit((document) => ({ ...document, pins: [...document.pins, note] }));
  }

  type(text: string): Promise<void> {
    return this.edit((document) => {
      const live = { ...document.live, text: document.live.text + text, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
  }

  /** The texts of the saved pins, in order. */
  get pins(): string[] {
    return this.room.document.pins.map(({ text }) => text).sort();
  }

  get members(): string[] {
    return this.room.group.members.map(({ deviceId }) => deviceId).sort();
  }

  get errors(): string[] {
    return this.window.received.flatMap((message) => (message.type === "error" ? [message.message] : []));
  }

  async stop(): Promise<void> {
    this.relay.closing = true;
    // Whoever wasn't killed until now isn't any more.
    void this.disk.killAfter(Number.POSITIVE_INFINITY);
    await this.room.sharing?.bridge.close();
    cancelScheduledPersistence(this.relay);
    clearTimeout(this.room.autoClearTimer);
    await persistNow(this.relay);
    await this.#removeFolder();
  }
}
