import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import type { RelayMessage, RoomSnapshot } from "@vantorel/protocol";
import type { ApplicationConnection } from "../../src/connection/connectionState.js";
import { dispatchClientMessage } from "../../src/messages/dispatch.js";
import type { RelayState } from "../../src/relayState.js";
import { describeRoom } from "../../src/rooms/describeRoom.js";
import type { RelayRoom } from "../../src/rooms/room.js";
import { encodeTexts, followNotedTexts } from "../../src/state/notedSubmissions.js";
import { encodeRoom, readStoredRoom, writeMembers } from "../../src/state/storedRoom.js";
import { addClient } from "./context.js";

/** As the network carries it. */
export const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

export interface RoomClient {
  /** Set while it is connected. */
  send: ((message: object) => void) | undefined;
  connect(send: (message: object) => void, snapshot: RoomSnapshot): void;
  disconnect(): void;
  receive(message: RelayMessage): void;
}

/** A client and its connection, which carries one message at a time when the test says so. */
export class Line<Client extends RoomClient = ScriptedClient> {
  #toRelay: { connection: ApplicationConnection; message: object }[] = [];
  #toWindow: RelayMessage[] = [];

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
    const { clientId, room } = this;
    const { socket } = addClient(room, clientId, `device-${clientId}`);
    this.#toWindow = socket.received;
    const connection = {
      socket,
      room,
      clientId,
      acceptedCode: room.code,
    } as unknown as ApplicationConnection;
    this.window.connect(
      (message) => this.#toRelay.push({ connection, message: copy(message) }),
      copy(describeRoom(this.relay, room, "")),
    );
  }

  /** What is on its way to the relay may still arrive, before or after the next connection. */
  disconnect(isLost: boolean): void {
    this.window.disconnect();
    this.#toWindow = [];
    if (isLost) this.#toRelay = [];
  }

  async send(): Promise<void> {
    const next = this.#toRelay.shift();
    if (next) await dispatchClientMessage(this.relay, next.connection, next.message as never);
  }

  receive(): void {
    const message = this.#toWindow.shift();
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
  const stored = JSON.parse(Buffer.concat(writeMembers(Object.entries(encodeRoom(room)))).toString());
  const notedTexts = followNotedTexts(undefined, JSON.parse(encodeTexts(room)), stored);
  Object.assign(room, readStoredRoom({ ...stored, notedTexts }, now).room);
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
