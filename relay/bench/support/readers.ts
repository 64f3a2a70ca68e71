import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { Worker } from "node:worker_threads";
import { EMPTY_DOCUMENT, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import { type WebSocket, WebSocketServer } from "ws";
import { hello, TestClient } from "../../test/support/relay.js";

/** Reads every message, as each client must, does nothing else with it, and tells when that was done. */
const READER = `
  const { parentPort, workerData } = require("node:worker_threads");
  const { WebSocket } = require("ws");
  const socket = new WebSocket(workerData.url, { perMessageDeflate: false });
  socket.on("open", () => socket.send(workerData.hello));
  socket.on("message", (data) => {
    if (JSON.parse(data.toString()).document) parentPort.postMessage(process.hrtime.bigint());
  });`;

/** One who writes and others who read, each in a thread of its own: nobody waits for the others' reading. */
export class Readers {
  #newest: Buffer = Buffer.alloc(0);
  #onDocument = () => {};

  private constructor(
    readonly writer: WebSocket,
    readonly others: readonly Worker[],
  ) {
    writer.removeAllListeners("message");
    writer.on("message", (data: Buffer) => {
      if (!data.includes('"document":')) return;
      this.#newest = data;
      this.#onDocument();
    });
  }

  /** As the writer got it last. It shares the thread of the server, so it reads only when nothing is measured. */
  get document(): LiveDocument {
    return JSON.parse(this.#newest.toString()).document;
  }

  static async connect(port: number, count: number): Promise<Readers> {
    const { socket } = await TestClient.connect(port);
    const readers = new Readers(socket, []);
    const others = readers.others as Worker[];
    await readers.#writeAndConfirm([JSON.stringify(hello("bench-0"))]);
    while (others.length < count) {
      const workerData = {
        url: `ws://127.0.0.1:${port}/sync`,
        hello: JSON.stringify(hello(`bench-${others.length + 1}`)),
      };
      const other = new Worker(READER, { eval: true, workerData });
      await once(other, "message");
      others.push(other);
    }
    return readers;
  }

  #writeAndConfirm(messages: readonly string[]): Promise<void> {
    let left = messages.length;
    const confirmed = new Promise<void>((resolve) => {
      this.#onDocument = () => {
        if (--left === 0) resolve();
      };
    });
    for (const message of messages) this.writer.send(message);
    return confirmed;
  }

  /** Sends the messages and resolves with the milliseconds until all others had read as many. */
  async exchange(...messages: string[]): Promise<number> {
    const arrivals = this.others.map(
      (other) =>
        new Promise<bigint>((resolve) => {
          let left = messages.length;
          const listener = (time: bigint) => {
            if (--left > 0) return;
            other.off("message", listener);
            resolve(time);
          };
          other.on("message", listener);
        }),
    );
    const start = process.hrtime.bigint();
    await this.#writeAndConfirm(messages);
    return Math.max(...(await Promise.all(arrivals)).map((time) => Number(time - start) / 1e6));
  }

  async close(): Promise<void> {
    this.writer.terminate();
    await Promise.all(this.others.map((other) => other.terminate()));
  }
}

/** The message with which a window sends a change: without the document before it, if that confirmed its last one. */
export function writeUpdate(
  before: LiveDocument,
  change: Partial<NuvrelNote>,
  baseDocument?: LiveDocument,
): string {
  const live = { ...before.live, ...change, updatedAt: Date.now() };
  const document = { ...before, active: live, live };
  const sender = { code: "123456", clientId: "bench-0" };
  return JSON.stringify({ ...sender, type: "document:update", document, deletedPinIds: [], baseDocument });
}

/** Reads what it gets, as every relay must, and sends the document in it to everybody: nobody can do with less. */
export async function startBareServer(): Promise<{ port: number; close(): void }> {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
  server.on("connection", (socket) =>
    socket.on("message", (data: Buffer) => {
      if (JSON.parse(data.toString()).type === "hello") {
        socket.send(JSON.stringify({ document: EMPTY_DOCUMENT(1) }));
        return;
      }
      const document = data.subarray(data.indexOf('"document":'), data.indexOf(',"deletedPinIds":'));
      const text = Buffer.concat([Buffer.from("{"), document, Buffer.from("}")]);
      for (const client of server.clients) client.send(text, { binary: false });
    }),
  );
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const client of server.clients) client.terminate();
      server.close();
    },
  };
}
