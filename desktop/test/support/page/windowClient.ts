// Runs in the page of the live note, and connects to the relay beside it as the desktop's second window does.
import { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { EMPTY_DOCUMENT, type RelayMessage } from "@vantorel/protocol";
import { loadDesktopIdentity } from "@vantorel/renderer/bridge/desktopIdentity";
import { loadLocalSecureProfile } from "@vantorel/renderer/bridge/localSecureProfile";
import { DEVICE_ID_KEY, PAIRING_CODE_KEY } from "@vantorel/renderer/storage/storageKeys";
import { openRelaySocket } from "@vantorel/renderer/sync/connection/relaySocket";

const CLIENT_ID = "window-under-test";
const client = new ScriptedClient(CLIENT_ID, EMPTY_DOCUMENT(), true);

/** Resolves once the relay has sent its document. */
export async function open(): Promise<void> {
  const code = localStorage.getItem(PAIRING_CODE_KEY)!;
  // Neither load needs the other, so they run side by side; the socket is opened once both the
  // profile and the token for the hello are there.
  const [profile, { auxiliaryToken }] = await Promise.all([
    loadLocalSecureProfile(code),
    loadDesktopIdentity(),
  ]);
  const socket = openRelaySocket(profile)!;
  const send = (message: object) => socket.send(JSON.stringify({ code, clientId: CLIENT_ID, ...message }));
  socket.addEventListener("open", () =>
    send({
      type: "hello",
      deviceId: localStorage.getItem(DEVICE_ID_KEY),
      deviceKind: "desktop",
      deviceName: "Windows Pin Board",
      clientRole: "auxiliary",
      auxiliaryToken,
    }),
  );
  await new Promise<void>((resolve, reject) => {
    socket.addEventListener("message", ({ data }) => {
      const message = JSON.parse(data) as RelayMessage;
      // Only a snapshot connects the client and ends the wait in open(). Everything else goes
      // straight to the client, even before it is connected.
      if (message.type !== "snapshot") return client.receive(message);
      client.connect(send, message);
      resolve();
    });
    // A close before the first snapshot makes open() fail with the close code and its reason.
    // Later the promise is already settled, so the rejection has no effect. This `code` hides the
    // pairing code of the same name.
    socket.addEventListener("close", ({ code, reason }) => reject(new Error(`${code} ${reason}`)));
  });
}

/** Writes at the end of the live note. */
export const write = (words: string): void =>
  client.edit((document) => {
    // One new object serves as both `live` and `active`, so the two can't drift apart within a
    // write.
    const live = { ...document.live, text: document.live.text + words, updatedAt: Date.now() };
    return { ...document, live, active: live, version: document.version + 1 };
  });
