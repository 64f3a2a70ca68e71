import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { type RelayMessage, type RoomSnapshot, SharedDocuments } from "@vantorel/protocol";
import { dispatchClientMessage } from "../../src/messages/dispatch.js";
import type { ApplicationConnection } from "../../src/model/connection.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { sendSnapshot } from "../../src/rooms/broadcast.js";
import { describeRoom } from "../../src/rooms/describeRoom.js";
import { readShared } from "../../src/rooms/outbox.js";
import { describeWholeRoom, followLog } from "../../src/state/roomChanges.js";
import { readStoredRoom } from "../../src/state/storedRoom.js";
import { addClient } from "./context.js";
import { readRelayMessage } from "./relay.js";

/** As the network carries it. */
export const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

export interface RoomClient {
  /** Set while it is connected. */
  send: ((message: object) => void) | undefined;
  /** As windows do, and phones don't. */
  readonly sharesDocuments?: true;
  connect(send: (message: object) => void, snapshot: RoomSnapshot): void;
  disconnect(): void;
  receive(message: RelayMessage): void;
}

/** A client and its connection, which carries one message at a time when the test says so. */
export class Line<Client extends RoomClient = ScriptedClient> {
  #toRelay: { connection: ApplicationConnection; text: string }[] = [];
  #toWindow: string[] = [];
  #connection: ApplicationConnection | undefined;
  #shared = new SharedDocuments();

  constructor(
    readonly relay: RelayState,
    readonly room: RelayRoom,
    readonly clientId: string,
    readonly window: Client,
  ) {
    this.connect();
  }

  /** How many messages are on their way to the relay, and to the window. */
  get waiting(): readonly [toRelay: number, toWindow: number] {
    return [this.#toRelay.length, this.#toWindow.length];
  }

  get isQuiet(): boolean {
    return this.#toRelay.length + this.#toWindow.length === 0;
  }

  connect(): void {
    const { clientId, room, relay } = this;
    const { socket } = addClient(room, clientId, `device-${clientId}`);
    const texts: string[] = [];
    socket.send = (text) => void texts.push(text.toString());
    this.#toWindow = texts;
    const connection = {
      socket,
      room,
      clientId,
      acceptedCode: room.code,
    } as unknown as ApplicationConnection;
    this.#connection = connection;
    this.#shared = new SharedDocuments();
    if (this.window.sharesDocuments) connection.socket.sharedDocuments = new SharedDocuments();
    sendSnapshot(connection.socket, room, describeRoom(relay, room, ""));
    this.window.connect((message) => this.#write(message), this.#read() as RoomSnapshot);
  }

  #write(message: object): void {
    const text = JSON.stringify(this.window.sharesDocuments ? this.#shared.write(message) : message);
    this.#toRelay.push({ connection: this.#connection!, text });
  }

  #read(): RelayMessage | undefined {
    const text = this.#toWindow.shift();
    if (text === undefined) return undefined;
    const message = readRelayMessage(text, this.#shared);
    this.#shared.add(message);
    if (this.window.sharesDocuments && this.#shared.needsAnswer) this.#write({ type: "ping" });
    return message;
  }

  /** What is on its way to the relay may still arrive, before or after the next connection. */
  disconnect(isLost: boolean): void {
    this.window.disconnect();
    this.#toWindow = [];
    if (isLost) this.#toRelay = [];
  }

  async send(): Promise<void> {
    const next = this.#toRelay.shift();
    if (!next) return;
    const { connection, text } = next;
    const message = readShared(connection.socket, JSON.parse(text));
    if ((message as { type: string }).type !== "ping")
      await dispatchClientMessage(this.relay, connection, message as never);
  }

  receive(): void {
    const message = this.#read();
    if (message) this.window.receive(message);
  }
}

/** One of the clients that do anything: that of "c" keeps no base. */
export const scriptedLine = (relay: RelayState, room: RelayRoom, clientId: string): Line<ScriptedClient> =>
  new Line(relay, room, clientId, new ScriptedClient(clientId, room.document, clientId !== "c"));

/** The relay is killed and started again: it knows what it has written, and what was on its way is lost. */
export function restart(room: RelayRoom, lines: readonly Line<RoomClient>[], now: number): void {
  const connected = lines.filter((line) => line.window.send);
  for (const line of lines) line.disconnect(true);
  const stored = JSON.parse(JSON.stringify(describeWholeRoom(room)));
  const { rooms } = followLog({ rooms: [stored] }, "");
  Object.assign(room, readStoredRoom(rooms[0]!, now));
  for (const line of connected) line.connect();
}

/** Until nothing is on its way any more. */
export async function settle(lines: readonly Line<RoomClient>[]): Promise<void> {
  while (lines.some((line) => !line.isQuiet))
    for (const line of lines) {
      await line.send();
      line.receive();
    }
}
