import { randomBytes } from "node:crypto";
import { type NativeCrypto, startNativeCrypto } from "@vantorel/native-crypto";
import {
  type AssetClientMessage,
  caretAt,
  createRoomCode,
  EMPTY_DOCUMENT,
  isAssetRelayMessage,
  isClientMessage,
  type LiveDocument,
  SerialQueue,
} from "@vantorel/protocol";
import {
  activeGroupControlMembers,
  createGroupControlReplica,
  createGroupDocumentReplica,
  createGroupPresence,
  type GroupPresence,
  GroupSyncNode,
  type GroupSyncState,
} from "@vantorel/protocol/group";
import {
  createGroupMesh,
  emptyGroupMeshJournal,
  type GroupBootstrap,
  type GroupMesh,
  type GroupMeshJournal,
} from "@vantorel/protocol/mesh";
import {
  createVantorelNativeCrypto,
  encodeNativeBase64,
  type GroupPeerConnection,
  parseSecurePairingInvitationUrl,
} from "@vantorel/protocol/v2";
import { PhoneAttachments, type PhoneFile } from "./attachments.js";
import { OwnAttachments } from "./ownAttachments.js";
import { createWebSocket, type PhoneMemory, type PhoneOptions } from "./phone.js";

/** What a phone keeps when it is switched off. The key and the journal are secrets. */
export interface GroupPhoneMemory {
  readonly privateKeyBase64: string;
  readonly deviceId: string;
  readonly roomCode: string;
  readonly state: GroupSyncState;
  readonly journal?: GroupMeshJournal;
}

export interface GroupPhoneOptions extends Omit<PhoneOptions, "memory"> {
  /** Of an earlier phone, to go on as it. */
  readonly memory?: GroupPhoneMemory;
}

const createToken = () => randomBytes(24).toString("base64url");

/** A phone without a screen that is a member of its group: it has a copy of all notes, and links to the others. */
export class GroupPhone {
  /** What went wrong on the way, for people. */
  readonly failures: string[] = [];
  /** Photos and files that it has itself, by asset id: the others load from it what its notes show. */
  readonly files = new Map<string, PhoneFile>();
  readonly #attachments = new Map<GroupPeerConnection, PhoneAttachments>();
  /** Each starts from what the one before has left. */
  readonly #edits = new SerialQueue();
  readonly #node: GroupSyncNode;
  readonly #mesh: GroupMesh;
  readonly #presence: GroupPresence;

  private constructor(
    readonly options: GroupPhoneOptions,
    readonly crypto: NativeCrypto,
    public memory: GroupPhoneMemory,
  ) {
    const { publicKey, fingerprint } = crypto.identity;
    const { deviceId: localDeviceId, roomCode } = memory;
    const { createRawSocket = createWebSocket, cloudRelayUrl: relayUrl, onChange } = options;
    const onError = ({ message }: Error) => this.failures.push(message);
    this.#node = new GroupSyncNode({
      initialState: memory.state,
      localDeviceId,
      createId: createToken,
      persist: (state) => {
        this.memory = { ...this.memory, state };
      },
      onState: () => {
        this.#mesh.reconcileNodeChange();
        onChange?.();
      },
      onError,
    });
    this.#presence = createGroupPresence({
      session: createToken(),
      admitted: () => this.#isMember,
      onPresence() {},
    });
    this.#mesh = createGroupMesh({
      node: this.#node,
      native: createVantorelNativeCrypto(
        async () => ({ available: true, publicKey, fingerprint }),
        crypto.invoke,
        "uint8array",
      ),
      localDeviceId,
      roomCode,
      relayUrl,
      createRawSocket,
      fetch: (url, request) => fetch(url, request),
      randomBytes,
      createId: createToken,
      journal: memory.journal,
      persist: async (journal) => {
        this.memory = { ...this.memory, journal };
      },
      onError,
      onConnection: (connection, isOnline) => this.#noteConnection(connection, isOnline),
    });
  }

  /** Switches a phone on; one that has paired before is on its way to its group. */
  static async start(options: GroupPhoneOptions): Promise<GroupPhone> {
    const key = options.memory && Buffer.from(options.memory.privateKeyBase64, "base64");
    const crypto = await startNativeCrypto({ privateKey: key });
    const phone = new GroupPhone(options, crypto, options.memory ?? createMemory(options.name, crypto));
    await phone.#mesh.start();
    return phone;
  }

  get document(): LiveDocument {
    return this.#node.view.document;
  }

  get status(): "unpaired" | "connecting" | "online" | "removed" {
    if (!this.#isMember) return "removed";
    if (this.#attachments.size > 0) return "online";
    return activeGroupControlMembers(this.#node.shared.control).length > 1 ? "connecting" : "unpaired";
  }

  /** Joins by the link of a QR code; resolves when the phone has the group's notes. */
  async pairByLink(link: string): Promise<void> {
    const invitation = parseSecurePairingInvitationUrl(link);
    if (!invitation) throw new Error("This is no invitation, or it has expired.");
    await this.#mesh.join({ invitation });
  }

  /** Joins by six digits, which the desktop's user has to approve. */
  async pairByCode(pairingCode: string): Promise<void> {
    await this.#mesh.join({ pairingCode });
  }

  /** Writes at the end of the live note; resolves when the phone has stored that. The others get it when they can. */
  async write(text: string): Promise<void> {
    await this.edit((document) => {
      const live = { ...document.live, text: document.live.text + text, updatedAt: Date.now() };
      return { ...document, live, active: live, version: document.version + 1 };
    });
    const { id: activeNoteId, text: written } = this.document.live;
    this.#presence.publish({ isEditing: true, selection: caretAt(written.length), activeNoteId });
  }

  edit(change: (document: LiveDocument) => LiveDocument): Promise<void> {
    const write = async (): Promise<void> => {
      const { groupId } = this.#node.shared.document;
      const { document, history, deletedPinIds } = this.#node.view;
      const after = change(document);
      const kept = new Set(after.pins.map(({ id }) => id));
      const deleted = document.pins.map(({ id }) => id).filter((id) => !kept.has(id));
      try {
        await this.#node.updateDocument(document, after, history, [...deletedPinIds, ...deleted]);
      } catch (error) {
        // The group has joined another one meanwhile, where the notes have other ids.
        if (this.#node.shared.document.groupId === groupId) throw error;
        await write();
      }
    };
    return this.#edits.run(write);
  }

  /** Fetches an attachment from whichever member has it. */
  loadAttachment(assetId: string): Promise<PhoneFile> {
    return Promise.any([...this.#attachments.values()].map((attachments) => attachments.load(assetId)));
  }

  /** Switches the phone off; what it has in its memory is enough to go on. */
  async close(): Promise<void> {
    this.#presence.close();
    await this.#node.drain();
    await this.#mesh.close();
    this.#node.close();
    this.crypto.close();
  }

  get #isMember(): boolean {
    return activeGroupControlMembers(this.#node.shared.control).some(
      ({ deviceId }) => deviceId === this.memory.deviceId,
    );
  }

  #noteConnection(connection: GroupPeerConnection, isOnline: boolean): void {
    if (isOnline) {
      const place = { code: connection.profile.roomCode, clientId: this.memory.deviceId };
      const attachments = new PhoneAttachments((message) => {
        connection.send({ ...message, ...place }).catch(() => attachments.close());
      });
      this.#attachments.set(connection, attachments);
      const own = new OwnAttachments(this.files, (message) => void connection.send(message).catch(() => {}));
      connection.onMessage((message) => {
        if (isAssetRelayMessage(message)) attachments.receive(message);
        else if (isClientMessage(message) && message.type.startsWith("asset:"))
          own.answer(message as AssetClientMessage);
      });
      this.#presence.attach(connection);
    } else {
      this.#attachments.get(connection)?.close();
      this.#attachments.delete(connection);
      this.#presence.detach(connection);
    }
    this.options.onChange?.();
  }
}

/** Of a phone that has met nobody: a group of its own. */
function createMemory(deviceName: string, { identity }: NativeCrypto): GroupPhoneMemory {
  const deviceId = `phone-${createToken()}`;
  const groupId = `local:${deviceId}`;
  const member = {
    deviceId,
    enrollmentId: createToken(),
    fingerprintBase64: encodeNativeBase64(identity.fingerprint),
    deviceKind: "mobile",
    deviceName,
    pairedAt: Date.now(),
  } as const;
  return {
    privateKeyBase64: Buffer.from(identity.privateKeyForPlatformStorage!).toString("base64"),
    deviceId,
    roomCode: createRoomCode(),
    state: {
      version: 1,
      control: createGroupControlReplica({ groupId, incarnationId: createToken(), members: [member] }),
      document: createGroupDocumentReplica(groupId, EMPTY_DOCUMENT()),
      merges: [],
      documentMappings: [],
    },
  };
}

/** Of a phone that an earlier release has paired, whose desktop has made a group of both since. */
export const updateMemory = (
  { privateKeyBase64, deviceId }: PhoneMemory,
  { state, profiles }: GroupBootstrap,
): GroupPhoneMemory => ({
  privateKeyBase64,
  deviceId,
  roomCode: createRoomCode(),
  state,
  journal: { ...emptyGroupMeshJournal(), profiles },
});
