/*
 * Simulates a phone that edits the group's notes directly in its own sync node. Reads come from
 * the node's current view, while edits, deletions and restored pins all pass through one queue,
 * which computes each change from the view at its turn and hands the result to the node. The mesh
 * shares that node and is told of its state changes. Errors end up as text in a list that the test
 * reads afterwards.
 */
import {
  type AutoDeletedNote,
  createManualDeleteHistoryEntry,
  EMPTY_DOCUMENT,
  type LiveDocument,
  mergeAutoDeletedNotes,
  type NuvrelNote,
  restoreAutoDeletedHistory,
  SerialQueue,
} from "@vantorel/protocol";
import {
  createGroupControlReplica,
  createGroupDocumentReplica,
  type GroupDocumentView,
  GroupSyncNode,
} from "@vantorel/protocol/group";
import type { GroupMesh } from "@vantorel/protocol/mesh";
import type { Network } from "../../../relay/test/groupBridge/support/network.js";
import type { Delays } from "./delays.js";
import type { Author } from "./writing.js";

/** A phone that is a member of its group: it has a copy of all notes, and no relay between them and its user. */
export class MemberPhone implements Author {
  readonly deviceId: string;
  readonly node: GroupSyncNode;
  readonly mesh: GroupMesh;
  readonly failures: string[] = [];
  /** Each edit starts from what the one before has left. */
  readonly #edits = new SerialQueue();
  #ids = 0;

  constructor(index: number, network: Network, now: () => number, delays: Delays) {
    const deviceId = `phone-${index}`;
    const groupId = `local:${deviceId}`;
    const createId = () => `${deviceId}-${++this.#ids}`;
    // The first id, such as "phone-0-1" with 9 characters, is filled up with "e" to 22. Only
    // indexes 0 and 1 have a letter of their own for the fingerprint.
    const member = {
      deviceId,
      enrollmentId: createId().padEnd(22, "e"),
      fingerprintBase64: `${"PQ"[index]}${"A".repeat(20)}A==`,
      deviceKind: "mobile",
      deviceName: deviceId,
      pairedAt: now(),
    } as const;
    const onError = ({ message }: Error) => {
      // Here whole minutes may pass until a disk has stored something.
      if (!message.startsWith("ETIMEDOUT")) this.failures.push(`${deviceId}: ${message}`);
    };
    this.deviceId = deviceId;
    this.node = new GroupSyncNode({
      initialState: {
        version: 1,
        control: createGroupControlReplica({ groupId, incarnationId: createId(), members: [member] }),
        document: createGroupDocumentReplica(groupId, EMPTY_DOCUMENT()),
        merges: [],
        documentMappings: [],
      },
      localDeviceId: deviceId,
      createId,
      now,
      persist: () => new Promise((stored) => delays.add(this, stored)),
      // The mesh is created after the node, which it needs, so it is looked up when a state is
      // reported and not before.
      onState: () => this.mesh.reconcileNodeChange(),
      onError,
    });
    this.mesh = network.createMesh({
      node: this.node,
      localDeviceId: deviceId,
      persist: async () => {},
      onError,
    } as unknown as Parameters<Network["createMesh"]>[0]);
  }

  get document(): LiveDocument {
    return this.node.view.document;
  }
  get history(): readonly AutoDeletedNote[] {
    return this.node.view.history;
  }
  get replica(): GroupDocumentView {
    return this.node.view;
  }

  edit(change: (document: LiveDocument) => LiveDocument): void {
    this.#change((content) => ({ ...content, document: change(content.document) }));
  }

  deletePin({ id }: NuvrelNote, now: number): void {
    this.#change(({ document, history, deletedPinIds }) => {
      // The pin is looked up by id when the edit's turn comes, as an earlier edit may have removed
      // or changed it. If it is gone, the content stays as it is.
      const pin = document.pins.find((note) => note.id === id);
      if (!pin) return { document, history, deletedPinIds };
      const entry = createManualDeleteHistoryEntry(pin, document.defaultColor, now);
      const pins = document.pins.filter((note) => note !== pin);
      return {
        document: { ...document, active: document.live, pins },
        history: mergeAutoDeletedNotes([entry], history),
        deletedPinIds: [...deletedPinIds, id],
      };
    });
  }

  restorePin(historyId: string, _noteId: string, now: number): void {
    // The id is made outside the change, so a repeated attempt uses the same one. The id that the
    // caller passes is ignored.
    const noteId = `${this.deviceId}-restored-${++this.#ids}`;
    this.#change((content) => {
      const restored = restoreAutoDeletedHistory(content.document, content.history, historyId, noteId, now);
      return restored
        ? { ...content, document: restored.document, history: restored.autoDeletedNotes }
        : content;
    });
  }

  /**
   * Returns before the change is made. The callback can run more than once, so it has to work from
   * the content it is given and have no effects of its own.
   */
  #change(change: (content: GroupDocumentView) => GroupDocumentView): void {
    const write = async (): Promise<void> => {
      // Remembered before the update, to tell afterwards whether a failure came with a change of
      // group. Only then is the edit tried again, on a fresh view; any other error goes to the
      // failures.
      const { groupId } = this.node.shared.document;
      const { document, history, deletedPinIds } = this.node.view;
      const after = change({ document, history, deletedPinIds });
      try {
        await this.node.updateDocument(document, after.document, after.history, after.deletedPinIds);
      } catch (error) {
        // The group has joined another one meanwhile, where the notes have other ids.
        if (this.node.shared.document.groupId === groupId) throw error;
        // Awaited within the same turn of the queue, so later edits can't overtake the repeated
        // one.
        await write();
      }
    };
    this.#edits.run(write).catch(({ message }: Error) => this.failures.push(`${this.deviceId}: ${message}`));
  }

  close(): void {
    this.node.close();
  }
}
