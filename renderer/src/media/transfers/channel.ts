import type { AssetClientMessage, AssetRelayMessage, WithoutEnvelope } from "@vantorel/protocol";
import type { Clock } from "../../clock.js";
import { AssetTransferRefusal } from "./transferErrors.js";

/** Messages that arrived before anybody waited for them; eight downloads at once leave far fewer. */
export const MAX_UNCLAIMED_ASSET_MESSAGES = 512;
export const SECURE_ASSET_WAIT_MS = 30_000;
const SOCKET_OPEN = 1;

/** As much of the session's connection as attachments need. */
export interface AttachmentSocket {
  readonly readyState: number;
  /** Sends a JSON text, with the value that was written as such. Throws when the socket isn't open. */
  send(text: string, written?: object): void;
}

/** A connection to the relay, and who this window is on it. Another generation is another connection. */
export interface SecureAttachmentConnection {
  readonly socket: AttachmentSocket;
  readonly code: string;
  readonly clientId: string;
  readonly generation: number;
}

type MessageOf<Type extends AssetRelayMessage["type"]> = Extract<AssetRelayMessage, { type: Type }>;
export type OutgoingAssetMessage = WithoutEnvelope<AssetClientMessage>;

/** By its type and all given fields, of which `requestId` and `transferId` also tell which errors concern it. */
type Expected<Type extends AssetRelayMessage["type"] = AssetRelayMessage["type"]> = { type: Type } & Partial<
  MessageOf<Type>
>;

interface Wait {
  readonly expected: Expected;
  resolve(message: AssetRelayMessage): void;
  reject(error: Error): void;
}

type Identifiers = { requestId?: string; transferId?: string };

const isExpected = (message: AssetRelayMessage, expected: Expected): boolean =>
  Object.entries(expected).every(([field, value]) => message[field as "type"] === value);

function concerns(message: AssetRelayMessage, expected: object): boolean {
  if (message.type !== "asset:transfer:error") return false;
  const { requestId, transferId } = message;
  const own = expected as Identifiers;
  return (
    (requestId === undefined && transferId === undefined) ||
    (requestId !== undefined && requestId === own.requestId) ||
    (transferId !== undefined && transferId === own.transferId)
  );
}

/** Carries the messages of all transfers over the one connection that the window's session has. */
export class AttachmentChannel {
  #connection: SecureAttachmentConnection | null = null;
  #generation = 0;
  readonly #waits = new Set<Wait>();
  readonly #connectionWaits = new Set<() => void>();
  #unclaimed: AssetRelayMessage[] = [];
  /** Ids under which something may arrive before it is waited for. */
  readonly #transfers = new Set<string>();

  constructor(private readonly clock: Clock) {}

  /** Transfers go over this socket from now on. Returns what ends that, unless another one has taken over. */
  registerSecureAttachmentConnection(socket: AttachmentSocket, code: string, clientId: string): () => void {
    this.#change({ socket, code, clientId, generation: this.#generation + 1 });
    for (const call of [...this.#connectionWaits]) call();
    const { generation } = this.#connection!;
    return () => {
      if (this.#connection?.generation === generation) this.#change(null);
    };
  }

  #change(connection: SecureAttachmentConnection | null): void {
    this.#generation++;
    this.#connection = connection;
    this.#unclaimed = [];
    for (const wait of [...this.#waits]) wait.reject(connectionChanged());
  }

  /** Takes a message that belongs to a transfer; false for any other. */
  routeSecureAssetMessage(message: { type: string }): boolean {
    if (!message.type.startsWith("asset:") || message.type === "asset:available") return false;
    this.#dispatch(message as AssetRelayMessage);
    return true;
  }

  #dispatch(message: AssetRelayMessage): void {
    let isClaimed = false;
    for (const wait of [...this.#waits]) {
      if (concerns(message, wait.expected)) wait.reject(new AssetTransferRefusal(message));
      else if (isExpected(message, wait.expected)) wait.resolve(message);
      else continue;
      isClaimed = true;
    }
    const { requestId = "", transferId = "" } = message as Identifiers;
    // What comes for a transfer that has ended would only lie here.
    if (isClaimed || !(this.#transfers.has(requestId) || this.#transfers.has(transferId))) return;
    this.#unclaimed.push(message);
    if (this.#unclaimed.length > MAX_UNCLAIMED_ASSET_MESSAGES) this.#unclaimed.shift();
  }

  /** Keeps what arrives for a transfer until it is waited for. Returns what ends that and forgets the rest. */
  openTransfer(id: string): () => void {
    this.#transfers.add(id);
    return () => {
      this.#transfers.delete(id);
      this.#unclaimed = this.#unclaimed.filter((message) => {
        const { requestId, transferId } = message as Identifiers;
        return requestId !== id && transferId !== id;
      });
    };
  }

  get isSecureAttachmentConnectionOpen(): boolean {
    return this.#connection?.socket.readyState === SOCKET_OPEN;
  }

  requireSecureAttachmentConnection(): SecureAttachmentConnection {
    if (!this.isSecureAttachmentConnectionOpen) throw notConnected();
    return this.#connection!;
  }

  /** The connection, as soon as there is one. Fails when none comes. */
  awaitSecureAttachmentConnection(): Promise<SecureAttachmentConnection> {
    if (this.isSecureAttachmentConnectionOpen) return Promise.resolve(this.#connection!);
    return new Promise((resolve, reject) => {
      const end = () => {
        cancel();
        this.#connectionWaits.delete(check);
      };
      const check = () => {
        if (!this.isSecureAttachmentConnectionOpen) return;
        end();
        resolve(this.#connection!);
      };
      const cancel = this.clock.after(SECURE_ASSET_WAIT_MS, () => {
        end();
        reject(notConnected());
      });
      this.#connectionWaits.add(check);
    });
  }

  sendSecureAssetMessage(connection: SecureAttachmentConnection, message: OutgoingAssetMessage): void {
    if (connection !== this.#connection || !this.isSecureAttachmentConnectionOpen)
      throw new Error("The secure attachment connection closed.");
    const { type, ...fields } = message;
    const { socket, code, clientId } = connection;
    const written = { type, code, clientId, ...fields };
    socket.send(JSON.stringify(written), written);
  }

  /** The first such message, which may be there already. Fails with a refusal, with the connection, or after a while. */
  awaitAssetTransferMessage<Type extends AssetRelayMessage["type"]>(
    expected: Expected<Type>,
    generation: number,
  ): Promise<MessageOf<Type>> {
    const answer = new Promise<AssetRelayMessage>((resolve, reject) => {
      if (generation !== this.#connection?.generation) return reject(connectionChanged());
      const early =
        this.#unclaimed.find((message) => isExpected(message, expected)) ??
        this.#unclaimed.find((message) => concerns(message, expected));
      if (early) {
        this.#unclaimed.splice(this.#unclaimed.indexOf(early), 1);
        return isExpected(early, expected) ? resolve(early) : reject(new AssetTransferRefusal(early));
      }
      const settle =
        <Value>(call: (value: Value) => void) =>
        (value: Value) => {
          cancel();
          this.#waits.delete(wait);
          call(value);
        };
      const wait: Wait = { expected, resolve: settle(resolve), reject: settle(reject) };
      const cancel = this.clock.after(SECURE_ASSET_WAIT_MS, () =>
        wait.reject(new Error("The secure attachment transfer timed out.")),
      );
      this.#waits.add(wait);
    });
    // Whoever asks may fail at sending the question and never look at the answer.
    answer.catch(() => {});
    return answer as Promise<MessageOf<Type>>;
  }

  /** Sends a message and gives what answers it. */
  ask<Type extends AssetRelayMessage["type"]>(
    connection: SecureAttachmentConnection,
    message: OutgoingAssetMessage,
    expected: Expected<Type>,
  ): Promise<MessageOf<Type>> {
    const answer = this.awaitAssetTransferMessage(expected, connection.generation);
    this.sendSecureAssetMessage(connection, message);
    return answer;
  }

  /** Ends a transfer at the relay, by its own id or that of its request. Without a connection it does nothing. */
  cancelSecureAssetTransfer(transferId: string): void {
    try {
      const connection = this.requireSecureAttachmentConnection();
      this.sendSecureAssetMessage(connection, { type: "asset:transfer:cancel", transferId });
    } catch {
      // The relay ends it by itself.
    }
  }
}

const notConnected = () => new Error("Reconnect Vantorel to transfer this attachment.");
const connectionChanged = () => new Error("The secure attachment connection changed.");
