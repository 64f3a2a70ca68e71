import { randomBytes } from "node:crypto";
import { type NativeCrypto, startNativeCrypto } from "@vantorel/native-crypto";
import {
  EMPTY_DOCUMENT,
  isAssetRelayMessage,
  type LiveDocument,
  type RelayMessage,
  type RoomSnapshot,
} from "@vantorel/protocol";
import type { GroupBootstrap } from "@vantorel/protocol/mesh";
import {
  createVantorelNativeCrypto,
  parseSecurePairingInvitationUrl,
  relayAdmissionHeaders,
  removalUrl,
  SECURE_RECONNECT_REJECTED,
  SecureClientSocket,
  type SecureClientSocketOptions,
  type SecureReconnectProfile,
  type SecureSocketTarget,
  type VantorelNativeCrypto,
} from "@vantorel/protocol/v2";
import { WebSocket } from "ws";
import { PhoneAttachments, type PhoneFile } from "./attachments.js";
import { ScriptedClient } from "./scriptedClient.js";

/** Until the next try after a line broke. */
const RECONNECT_DELAY_MS = 500;

/** What a phone keeps when it is switched off. The key and the credential are secrets. */
export interface PhoneMemory {
  readonly privateKeyBase64: string;
  readonly deviceId: string;
  readonly deviceCredential: string;
  readonly profile?: SecureReconnectProfile;
}

export interface PhoneOptions {
  readonly name: string;
  /** Where a phone finds desktops that it can't see. */
  readonly cloudRelayUrl: string;
  /** Of an earlier phone, to go on as it. */
  readonly memory?: PhoneMemory;
  readonly createRawSocket?: SecureClientSocketOptions["createRawSocket"];
  /** Told after everything that happens to the phone. */
  readonly onChange?: () => void;
}

const createToken = () => randomBytes(32).toString("base64url");

export const createWebSocket: SecureClientSocketOptions["createRawSocket"] = (url, protocols = []) =>
  new WebSocket(url, protocols, { perMessageDeflate: false });

/**
 * A phone without a screen, as earlier releases had them: pairs with a desktop, shows its document, writes in it and
 * comes back by itself. `GroupPhone` is what phones are now.
 */
export class Phone {
  status: "unpaired" | "connecting" | "online" | "removed" = "unpaired";
  /** Why the latest connection failed or was refused. */
  failure: Error | undefined;
  readonly #client: ScriptedClient;
  readonly #native: VantorelNativeCrypto;
  #attachments: PhoneAttachments | undefined;
  #socket: SecureClientSocket | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #post = (_message: object) => {};
  #takeBootstrap = (_bootstrap: GroupBootstrap) => {};
  #takeInvitation = (_link: string) => {};

  private constructor(
    readonly options: PhoneOptions,
    readonly crypto: NativeCrypto,
    public memory: PhoneMemory,
  ) {
    const { publicKey, fingerprint } = crypto.identity;
    const status = async () => ({ available: true, publicKey, fingerprint });
    this.#native = createVantorelNativeCrypto(status, crypto.invoke, "uint8array");
    this.#client = new ScriptedClient(memory.deviceId, EMPTY_DOCUMENT(), true);
  }

  /** Switches a phone on; one that has paired before is on its way to its desktop. */
  static async start(options: PhoneOptions): Promise<Phone> {
    const key = options.memory && Buffer.from(options.memory.privateKeyBase64, "base64");
    const crypto = await startNativeCrypto({ privateKey: key });
    const memory = options.memory ?? {
      privateKeyBase64: Buffer.from(crypto.identity.privateKeyForPlatformStorage!).toString("base64"),
      deviceId: `phone-${createToken()}`,
      deviceCredential: createToken(),
    };
    const phone = new Phone(options, crypto, memory);
    phone.reconnect();
    return phone;
  }

  get document(): LiveDocument {
    return this.#client.document;
  }

  /** "lan" or "cloud". */
  get transport(): string | undefined {
    return this.#socket?.transport;
  }

  /** Joins by the link of a QR code; resolves when the phone shows the desktop's document. */
  async pairByLink(link: string): Promise<void> {
    const invitation = parseSecurePairingInvitationUrl(link);
    if (!invitation) throw new Error("This is no invitation, or it has expired.");
    const { cloudRelayUrl: relayUrl } = this.options;
    const target = { mode: "pairing", invitation, localDeviceId: this.memory.deviceId, relayUrl } as const;
    await this.#connect(target, invitation.roomCode);
  }

  /** Joins by six digits, which the desktop's user has to approve. */
  async pairByCode(pairingCode: string): Promise<void> {
    const { cloudRelayUrl: relayUrl, name: deviceName } = this.options;
    const localDeviceId = this.memory.deviceId;
    await this.#connect(
      { mode: "manual-pairing", pairingCode, localDeviceId, relayUrl, deviceName },
      pairingCode,
    );
  }

  /** Writes at the end of the live note. Without a connection it is sent later. */
  write(text: string): void {
    this.edit((document) => {
      const live = { ...document.live, text: document.live.text + text, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
    this.#client.showCaret();
  }

  /** The relay alone counts versions: it refuses a document that began from one it hasn't reached. */
  edit(change: (document: LiveDocument) => LiveDocument): void {
    this.#client.edit(change);
  }

  async loadAttachment(assetId: string): Promise<PhoneFile> {
    return this.#online().load(assetId);
  }

  async storeAttachment(assetId: string, file: PhoneFile): Promise<void> {
    await this.#online().store(assetId, file);
  }

  /** Asks the desktop for what a newer phone needs to be a member of their group. */
  askForGroup(): Promise<GroupBootstrap> {
    return new Promise((resolve) => {
      this.#takeBootstrap = resolve;
      this.#post({ type: "group:bootstrap:request" });
    });
  }

  /** Asks the desktop for a link by which another phone may come. */
  invite(inviteCode: string): Promise<string> {
    return new Promise((resolve) => {
      this.#takeInvitation = resolve;
      this.#post({ type: "pairing:invite", inviteCode });
    });
  }

  /** Out of reach until `reconnect`. */
  disconnect(): void {
    clearTimeout(this.#retryTimer);
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.close();
    this.#stopClient();
  }

  /** Goes back to the desktop that it has paired with, now and whenever the line breaks. */
  reconnect(): void {
    const { profile } = this.memory;
    if (profile) this.#connect({ mode: "reconnect", profile }, profile.roomCode).catch(() => {});
  }

  /** Ends the pairing at the cloud relay, where the desktop learns of it even when it is away now. */
  async leave(): Promise<void> {
    const { profile } = this.memory;
    if (!profile) return;
    const { status } = await fetch(removalUrl(profile.relayUrl), {
      method: "DELETE",
      headers: {
        "content-type": "application/json",
        ...relayAdmissionHeaders(profile.relayAdmission),
      },
      body: JSON.stringify({ secret: profile.listenerRemovalSecret }),
    });
    if (status !== 204) throw new Error(`The cloud relay answered ${status}.`);
    this.#forget();
    this.disconnect();
  }

  /** Switches the phone off. */
  close(): void {
    this.disconnect();
    this.crypto.close();
  }

  #connect(target: SecureSocketTarget, code: string): Promise<void> {
    this.disconnect();
    this.status = "connecting";
    this.failure = undefined;
    const { createRawSocket = createWebSocket, name: deviceName } = this.options;
    const { deviceId, deviceCredential } = this.memory;
    const socket = new SecureClientSocket({
      native: this.#native,
      target,
      createRawSocket,
      createMessageId: createToken,
      saveProfile: async (profile) => {
        this.memory = { ...this.memory, profile };
      },
    });
    this.#socket = socket;
    const send = (message: object) => socket.send(JSON.stringify(message));
    socket.onopen = () =>
      send({
        type: "hello",
        code,
        clientId: deviceId,
        deviceId,
        deviceKind: "mobile",
        deviceName,
        deviceCredential,
        // A phone that was removed may come back by a new invitation.
        ...(target.mode !== "reconnect" && { reauthorize: true }),
      });
    socket.onerror = ({ error }) => {
      this.failure = error;
    };
    return new Promise((resolve, reject) => {
      socket.onmessage = ({ data }) => {
        const message = JSON.parse(data) as RelayMessage;
        if (message.type === "snapshot") {
          this.#welcome(message, send);
          resolve();
        } else this.#receive(message);
      };
      socket.onclose = ({ code, reason }) => {
        reject(this.failure ?? new Error(reason || `The connection was closed with ${code}.`));
        if (this.#socket === socket) this.#lineBroke(code);
      };
    });
  }

  #welcome(snapshot: RoomSnapshot, send: (message: object) => void): void {
    const { code } = snapshot;
    const { deviceId: clientId } = this.memory;
    this.status = "online";
    this.#post = (message) => send({ ...message, code, clientId });
    this.#attachments = new PhoneAttachments(this.#post);
    this.#client.connect(send, snapshot);
    this.options.onChange?.();
  }

  #receive(message: RelayMessage): void {
    if (message.type === "error") {
      this.failure = new Error(message.message);
      // Without a document there is nothing that the connection could be good for.
      if (this.status !== "online") this.#socket?.close();
    } else if (isAssetRelayMessage(message)) this.#attachments?.receive(message);
    else if (message.type === "group:bootstrap") this.#takeBootstrap(message as GroupBootstrap);
    else if (message.type === "pairing:invite:ready" && message.pairingUrl)
      this.#takeInvitation(message.pairingUrl);
    else if (message.type === "device:removed" && message.targetDeviceId === this.memory.deviceId)
      this.#forget();
    else this.#client.receive(message);
    this.options.onChange?.();
  }

  #lineBroke(code: number): void {
    this.#stopClient();
    // 4002 says that the pairing has ended, and so does a desktop that doesn't know the phone.
    if (code === 4002 || this.failure?.message === SECURE_RECONNECT_REJECTED) this.#forget();
    if (this.memory.profile) this.#retryTimer = setTimeout(() => this.reconnect(), RECONNECT_DELAY_MS);
    this.options.onChange?.();
  }

  #stopClient(): void {
    this.#client.disconnect();
    this.#attachments?.close();
    this.#attachments = undefined;
    if (this.status !== "removed") this.status = this.memory.profile ? "connecting" : "unpaired";
  }

  #forget(): void {
    const { profile: _, ...memory } = this.memory;
    this.memory = memory;
    this.status = "removed";
  }

  #online(): PhoneAttachments {
    if (!this.#attachments) throw new Error("The phone is not connected.");
    return this.#attachments;
  }
}
