// Runs in a page of the application and connects to its relay as the page's own session does, in a room of its own.
import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { EMPTY_DOCUMENT, type RelayMessage } from "@vantorel/protocol";
import { loadDesktopIdentity } from "@vantorel/renderer/bridge/desktopIdentity";
import { loadLocalSecureProfile } from "@vantorel/renderer/bridge/localSecureProfile";
import { openRelaySocket } from "@vantorel/renderer/sync/connection/relaySocket";

let room = "654321";
const CLIENT_ID = "desktop-under-test";

export interface WindowClient {
  /** Resolves to the text of the live note once the relay has sent its document. Without a code it has a room of its own. */
  open(code?: string): Promise<string>;
  text(): string;
  write(text: string): void;
  /** Resolves to the link for a phone that shall pair with these digits. */
  invite(inviteCode: string): Promise<string>;
  /** Lets in whoever asks by the six digits. */
  approveNext(): void;
}

let client = new ScriptedClient(CLIENT_ID, EMPTY_DOCUMENT(), true);
let send = (_message: object) => {};
const listeners = new Set<(message: RelayMessage) => void>();

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;

function next<Type extends RelayMessage["type"]>(
  type: Type,
  isWanted: (message: MessageOf<Type>) => boolean = () => true,
): Promise<MessageOf<Type>> {
  return new Promise((resolve) => {
    const listener = (message: RelayMessage) => {
      if (message.type !== type || !isWanted(message as MessageOf<Type>)) return;
      listeners.delete(listener);
      resolve(message as never);
    };
    listeners.add(listener);
  });
}

const windowClient: WindowClient = {
  async open(code = room) {
    room = code;
    const [profile, { deviceCredential, auxiliaryToken }] = await Promise.all([
      loadLocalSecureProfile(room),
      loadDesktopIdentity(),
    ]);
    const socket = openRelaySocket(profile)!;
    send = (message) => socket.send(JSON.stringify({ code: room, clientId: CLIENT_ID, ...message }));
    client = new ScriptedClient(CLIENT_ID, EMPTY_DOCUMENT(), true);
    socket.addEventListener("message", ({ data }) => {
      const message = JSON.parse(data) as RelayMessage;
      if (message.type === "snapshot") client.connect(send, message);
      else client.receive(message);
      for (const listener of [...listeners]) listener(message);
    });
    const welcomed = next("snapshot");
    socket.addEventListener("open", () =>
      send({
        type: "hello",
        deviceId: CLIENT_ID,
        deviceKind: "desktop",
        deviceName: "Test",
        clientRole: "primary",
        deviceCredential,
        auxiliaryToken,
      }),
    );
    const failed = new Promise<never>((_, reject) => {
      socket.addEventListener("close", ({ code, reason }) => reject(new Error(`${code} ${reason}`)));
    });
    await Promise.race([welcomed, failed]);
    return client.document.live.text;
  },
  text: () => client.document.live.text,
  write: (text) =>
    client.edit((document) => {
      const live = { ...document.live, text: document.live.text + text, updatedAt: Date.now() };
      return { ...document, live, active: live, version: document.version + 1 };
    }),
  async invite(inviteCode) {
    send({ type: "pairing:invite", inviteCode });
    const { accepted, pairingUrl } = await next(
      "pairing:invite:ready",
      (answer) => answer.inviteCode === inviteCode,
    );
    if (!accepted || !pairingUrl) throw new Error("The invitation was refused.");
    return pairingUrl;
  },
  approveNext() {
    void next("group:manual:request").then(({ pending }) =>
      send({ type: "group:manual:decision", attemptId: pending?.attemptId, approve: true }),
    );
  },
};
Object.assign(globalThis, { windowClient });
