import { isRelayMessage, type LiveDocument, type RelayMessage, SharedDocuments } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { WebSocket } from "ws";
import type { RelayServerOptions } from "../../src/model/options.js";
import type { RelayServices } from "../../src/relayServices.js";
import { createRelayServer, type RelayServerHandle } from "../../src/server.js";

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;

/** What the relay sends, whichever test makes it do so, must be what windows accept. */
export function readRelayMessage(text: string, shared = new SharedDocuments()): RelayMessage {
  const message = shared.read(JSON.parse(text));
  if (!isRelayMessage(message)) throw new Error(`No window would accept this: ${text}`);
  return message;
}

/** A client of the relay that keeps what it receives until the test asks for it. */
export class TestClient {
  readonly received: RelayMessage[] = [];
  readonly closed: Promise<{ code: number; reason: string }>;
  readonly shared = new SharedDocuments();
  #waiting: { type: string; resolve(message: RelayMessage): void }[] = [];

  constructor(readonly socket: WebSocket) {
    socket.on("message", (data) => {
      const message = readRelayMessage(data.toString(), this.shared);
      this.shared.add(message);
      const index = this.#waiting.findIndex(({ type }) => type === message.type);
      if (index < 0) this.received.push(message);
      else this.#waiting.splice(index, 1)[0]!.resolve(message);
    });
    this.closed = new Promise((resolve) =>
      socket.on("close", (code, reason) => resolve({ code, reason: reason.toString() })),
    );
    socket.on("error", () => {});
  }

  static async connect(port: number, path = "/sync", protocols: string[] = []): Promise<TestClient> {
    const url = `ws://127.0.0.1:${port}${path}`;
    const client = new TestClient(new WebSocket(url, protocols, { perMessageDeflate: false }));
    await new Promise((resolve, reject) => client.socket.once("open", resolve).once("error", reject));
    return client;
  }

  send(message: object | string): void {
    this.socket.send(typeof message === "string" ? message : JSON.stringify(message));
  }

  /** The oldest message of that type that no one has taken yet. */
  next<Type extends RelayMessage["type"]>(type: Type): Promise<MessageOf<Type>> {
    const index = this.received.findIndex((message) => message.type === type);
    if (index >= 0) return Promise.resolve(this.received.splice(index, 1)[0] as MessageOf<Type>);
    return new Promise((resolve) => {
      this.#waiting.push({ type, resolve: resolve as (message: RelayMessage) => void });
    });
  }

  /** Resolves when the relay has answered everything that was sent before. */
  async settle(): Promise<void> {
    this.send({ type: "ping" });
    await this.next("pong");
  }
}

export const hello = (clientId: string, more: object = {}) => ({
  type: "hello",
  code: "123456",
  clientId,
  deviceId: `device-${clientId}`,
  deviceKind: "desktop",
  deviceName: `Computer ${clientId}`,
  deviceCredential: `${clientId}-`.padEnd(43, "c"),
  ...more,
});

export interface TestRelay extends RelayServerHandle {
  /** Connects a client and lets it say hello. */
  join(clientId: string, more?: object): Promise<TestClient & { document: LiveDocument }>;
  connect(path?: string, protocols?: string[]): Promise<TestClient>;
  /** A phone whose handshake proved the device of that client id. */
  connectPhone(clientId: string): Promise<TestClient>;
}

/** A relay on a free port with a folder of its own; closing it removes the folder. */
export async function startRelay({
  services,
  ...options
}: RelayServerOptions & { services?: Partial<RelayServices> } = {}): Promise<TestRelay> {
  const folder = await temporaryFolder();
  const relay = await createRelayServer(
    0,
    { listenHost: "127.0.0.1", assetDirectory: folder.path, ...options },
    services,
  ).catch(async (error) => {
    await folder.remove();
    throw error;
  });
  const connect = (path?: string, protocols?: string[]) => TestClient.connect(relay.port, path, protocols);
  return {
    ...relay,
    connect,
    connectPhone: (clientId) => connect("/sync/v2", [`device.device-${clientId}`]),
    async join(clientId, more) {
      const client = await connect();
      client.send(hello(clientId, more));
      const { document } = await client.next("snapshot");
      return Object.assign(client, { document });
    },
    async close() {
      await relay.close();
      await folder.remove();
    },
  };
}
