/*
 * Gives the media tests a relay on a free local port and a window that talks to it over a real
 * WebSocket. Connecting registers the socket with the media code, says hello and waits for the
 * snapshot, whose token then becomes the access for sharing, loading, replicating and viewing.
 * Messages pass a test's hook first and then go to the media code, but just while their socket is
 * the current one. This lets a test cut a connection at an exact message. The rest makes
 * attachments and content to send.
 */
import "fake-indexeddb/auto";
import { createHash, randomBytes } from "node:crypto";
import type { AssetClientMessage, RelayMessage } from "@vantorel/protocol";
import { createRelayServer } from "@vantorel/relay";
import { temporaryFolder } from "@vantorel/testing";
import { IDBFactory } from "fake-indexeddb";
import { WebSocket } from "ws";
import { createWindowMedia, type MediaEnvironment } from "../../src/media/createWindowMedia.js";
import type { MediaAttachment } from "../../src/media/mediaState.js";

export const CODE = "123456";
export const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489", "hex");

type RelayOptions = NonNullable<Parameters<typeof createRelayServer>[1]>;

export async function startTestRelay(options: RelayOptions = {}) {
  const folder = await temporaryFolder();
  // Port 0 lets the system choose a free one. The caller's options come last and replace these
  // defaults.
  const relay = await createRelayServer(0, {
    listenHost: "127.0.0.1",
    disableLanDiscovery: true,
    assetDirectory: folder.path,
    ...options,
  });
  return {
    attachments: relay.attachments,
    url: `ws://127.0.0.1:${relay.port}/sync`,
    folder: folder.path,
    async close() {
      // The relay ends first, since it keeps its assets in the folder that goes next.
      await relay.close();
      await folder.remove();
    },
  };
}

/** A window's media without its page, connected to a real relay as the session does it. */
export class TestWindow {
  readonly events = new EventTarget();
  readonly media;
  /** Types of what it has sent, with the asset they name. */
  sent: string[] = [];
  /**
   * The token is null until the snapshot comes and again after a disconnect. Both put a new object
   * here, so read it at the time of use.
   */
  access: { clientId: string; assetToken: string | null };
  #socket: WebSocket | undefined;
  #release = () => {};
  /** Gets every message of the relay before the window does. */
  onMessage: (message: RelayMessage) => void = () => {};

  constructor(
    readonly url: string,
    readonly clientId = "window",
    indexedDB = new IDBFactory(),
    more: Partial<MediaEnvironment> = {},
  ) {
    this.access = { clientId, assetToken: null };
    this.media = createWindowMedia({
      events: this.events,
      indexedDB,
      findRelayUrl: async () => url,
      ...more,
    });
  }

  /**
   * Resolves once the snapshot has brought the token. It may be called again to reconnect; a
   * former socket isn't closed by it, but is no longer listened to.
   */
  async connect(): Promise<this> {
    const { clientId } = this;
    const socket = new WebSocket(this.url, { perMessageDeflate: false });
    this.#socket = socket;
    const welcomed = new Promise<void>((resolve, reject) => {
      socket.on("error", reject);
      socket.on("message", (data) => {
        const message = JSON.parse(data.toString()) as RelayMessage;
        this.onMessage(message);
        // The hook above may have disconnected the window or connected it anew. Then the message
        // is dropped here, as if it had been lost on the way.
        if (socket !== this.#socket || this.media.routeSecureAssetMessage(message)) return;
        if (message.type !== "snapshot") return;
        this.access = { clientId, assetToken: message.assetToken };
        resolve();
      });
    });
    await new Promise((resolve) => socket.once("open", resolve));
    const send = (text: string) => {
      const message = JSON.parse(text) as AssetClientMessage;
      // An upload start reads "asset:upload:start picture"; a message that names no asset leaves
      // its type alone.
      this.sent.push(`${message.type}${"assetId" in message ? ` ${message.assetId}` : ""}`);
      socket.send(text);
    };
    const attachmentSocket = {
      // A getter, because a copied value would still say open after the socket has closed.
      get readyState() {
        return socket.readyState;
      },
      send,
    };
    // Registered before the hello, so the media code is ready for whatever the relay answers. The
    // hello goes straight to the socket and isn't listed in what was sent.
    this.#release = this.media.registerSecureAttachmentConnection(attachmentSocket, CODE, clientId);
    socket.send(
      JSON.stringify({
        type: "hello",
        code: CODE,
        clientId,
        deviceId: `device-${clientId}`,
        deviceKind: "desktop",
        deviceName: "Computer",
        deviceCredential: `${clientId}-`.padEnd(43, "c"),
      }),
    );
    await welcomed;
    return this;
  }

  disconnect(): void {
    const socket = this.#socket;
    // Cleared before the socket ends, so that messages still arriving are ignored. Terminating
    // skips the closing handshake, like a line that breaks.
    this.#socket = undefined;
    this.access = { clientId: this.clientId, assetToken: null };
    socket?.terminate();
    this.#release();
  }

  share = (attachment: MediaAttachment, content: Uint8Array<ArrayBuffer>) =>
    this.media.shareNewAttachment(CODE, this.access, attachment, new Blob([content]));
  load = async (attachment: MediaAttachment) =>
    Buffer.from(await (await this.media.getAttachmentBlob(CODE, this.access, attachment)).arrayBuffer());
  replicate = (...attachments: MediaAttachment[]) =>
    this.media.ensureAttachmentsReplicated(CODE, this.access, attachments);
  view = (attachments: MediaAttachment[], eager = true) =>
    this.media.createView({ code: CODE, access: this.access, attachments, eager });
}

export const fileAttachment = (assetId: string, more: Partial<MediaAttachment> = {}): MediaAttachment => ({
  id: `id-${assetId}`,
  assetId,
  kind: "file",
  name: `${assetId}.bin`,
  mimeType: "application/octet-stream",
  ...more,
});
export const pictureAttachment = (assetId: string): MediaAttachment =>
  fileAttachment(assetId, { kind: "image", mimeType: "image/png", name: `${assetId}.png` });

export const createContent = (length: number) => {
  const content = new Uint8Array(length);
  // Filled in pieces of at most 64 KiB: 100,000 bytes take one of 65,536 and one of 34,464.
  for (let at = 0; at < length; at += 65_536) content.set(randomBytes(Math.min(65_536, length - at)), at);
  // A fixed first byte keeps random content from starting like a PNG or GIF by chance.
  if (length > 0) content[0] = 0x7e;
  return content;
};
export const sha256 = (content: Uint8Array): string => createHash("sha256").update(content).digest("hex");
