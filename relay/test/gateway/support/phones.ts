import { createCloudRelay } from "@vantorel/cloud-relay";
import { Phone, type PhoneMemory, type PhoneOptions } from "@vantorel/phone";
import { temporaryFolder } from "@vantorel/testing";
import { WebSocket } from "ws";
import type { SecureTransportOptions } from "../../../src/model/secureGateway.js";
import { DesktopWindow, startDesktopRelay, storedPeers } from "./desktop.js";

/** A desktop with its main window, a cloud relay, and as many phones as a test switches on. */
export async function startPhoneTest(transport: Partial<SecureTransportOptions> = {}) {
  const folder = await temporaryFolder();
  const cloud = await createCloudRelay({ port: 0 });
  /** The code of every handshake that failed. */
  const failures: string[] = [];
  const start = () =>
    startDesktopRelay(
      { folder: folder.path, cloudRelayUrl: cloud.url },
      { onDiagnostic: ({ code }) => failures.push(code), ...transport },
    );
  let desktop = await start();
  const phones: Phone[] = [];
  return {
    cloud,
    get desktop() {
      return desktop;
    },
    failures,
    window: await DesktopWindow.open({ port: desktop.port, folder: folder.path }),
    pairedDeviceIds: () => storedPeers(folder.path).map(({ deviceId }) => deviceId),
    async switchOn(options: Partial<PhoneOptions> = {}): Promise<Phone> {
      const phone = await Phone.start({ name: "Phone", cloudRelayUrl: cloud.url, ...options });
      phones.push(phone);
      return phone;
    },
    /** Pairs a phone that is killed between its profile and its first word; resolves to what it remembers. */
    async pairAndKill(link: string): Promise<PhoneMemory> {
      const phone = await this.switchOn({
        createRawSocket(url, protocols = []) {
          const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
          const send = socket.send.bind(socket) as (data: Uint8Array) => void;
          return Object.assign(socket, {
            send: (data: Uint8Array) => (phone.memory.profile ? socket.terminate() : send(data)),
          });
        },
      });
      await phone.pairByLink(link).then(
        () => Promise.reject(new Error("The phone was too quick.")),
        () => {},
      );
      phone.close();
      return phone.memory;
    },
    /** Ends the desktop, and starts it without its window. */
    async restart(): Promise<void> {
      await desktop.close();
      desktop = await start();
    },
    /** A phone that can't reach the cloud relay. */
    switchOnNearby(): Promise<Phone> {
      return this.switchOn({ cloudRelayUrl: "wss://127.0.0.1:1/v2/connect" });
    },
    async close() {
      for (const phone of phones) phone.close();
      await desktop.close();
      await cloud.close();
      await folder.remove();
    },
  };
}
