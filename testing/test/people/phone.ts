/*
 * Drives a scripted client over a link to the relay. Opening the link sends a hello, and the first
 * snapshot that comes back creates the client; after a disconnect the same client is kept and
 * connected again by the next snapshot.
 */
import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import type { RelayMessage } from "@vantorel/protocol";
import type { Link } from "./link.js";
import type { RelayHost } from "./relayHost.js";

/** Another device of the room, scripted. */
export class Phone {
  client: ScriptedClient | undefined;
  #link: Link | undefined;

  constructor(
    readonly relay: RelayHost,
    readonly clientId: string,
  ) {}

  get isConnected(): boolean {
    return this.client?.send !== undefined;
  }

  connect(): void {
    const link = this.relay.connect();
    this.#link = link;
    const send = (message: object) => link.client.send(JSON.stringify(message));
    link.client.addEventListener("open", () =>
      send({
        type: "hello",
        code: "123456",
        clientId: this.clientId,
        deviceId: `device-${this.clientId}`,
        deviceKind: "desktop",
        deviceName: this.clientId,
        deviceCredential: this.clientId.padEnd(43, "c"),
      }),
    );
    link.client.addEventListener("message", ({ data }) => {
      const message = JSON.parse(data) as RelayMessage;
      // Before the first snapshot there is no client, and other messages are dropped.
      if (message.type !== "snapshot") return this.client?.receive(message);
      this.client ??= new ScriptedClient(this.clientId, message.document, true);
      this.client.connect(send, message);
    });
    link.client.addEventListener("close", () => {
      // A late close of an earlier link must not disconnect the current one.
      if (this.#link === link) this.disconnect();
    });
  }

  disconnect(): void {
    this.client?.disconnect();
    const link = this.#link;
    // Cleared before the cut, which calls the close listener at once and would otherwise lead back
    // here.
    this.#link = undefined;
    link?.cut();
  }

  get hasLink(): boolean {
    return this.#link !== undefined;
  }
}
