import { join } from "node:path";
import { createGroupMesh } from "@vantorel/protocol/mesh";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { createGroupService } from "../../src/groupBridge/groupService.js";
import { createRelayServer } from "../../src/server.js";
import { noJournal } from "../../test/groupBridge/support/noJournal.js";

/** What a computer keeps on its disk, and where it finds others; without the latter it joins no group. */
export interface Computer {
  readonly folder: string;
  readonly deviceCredential: string;
  readonly cloudRelayUrl?: string;
}

// The relay of a desktop application, in a process of its own as there. Prints its port when it answers.
const { folder, deviceCredential, cloudRelayUrl } = JSON.parse(process.argv[2]!) as Computer;
const device = await startTestDevice();
const { port } = await createRelayServer(
  0,
  {
    listenHost: "127.0.0.1",
    disableLanDiscovery: true,
    stateFile: join(folder, "relay-state.json"),
    assetDirectory: join(folder, "assets"),
    ...(cloudRelayUrl && {
      groupSync: {
        localDeviceCredential: deviceCredential,
        localFingerprintBase64: device.fingerprintBase64,
        stateFile: join(folder, "group-sync-v1.json"),
        native: device.native,
        relayUrl: cloudRelayUrl,
        ...noJournal,
      },
    }),
  },
  { group: createGroupService({ createMesh: createGroupMesh }) },
);
console.log(port);
