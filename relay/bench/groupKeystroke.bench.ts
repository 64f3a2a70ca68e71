import { setTimeout } from "node:timers/promises";
import { createCloudRelay } from "@vantorel/cloud-relay";
import { createGroupMesh } from "@vantorel/protocol/mesh";
import { parseSecurePairingInvitationUrl } from "@vantorel/protocol/v2";
import { median, ratio, temporaryFolder } from "@vantorel/testing";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, expect, test } from "vitest";
import { createGroupService } from "../src/groupBridge/groupService.js";
import { noJournal } from "../test/groupBridge/support/noJournal.js";
import { hello, startRelay, type TestRelay } from "../test/support/relay.js";

const LETTERS = 200;
/** Nobody types faster. Without a pause, a letter would wait for the disk that has the ones before it. */
const PAUSE_MS = 10;
/** Two relays merge each letter and note it, and between them it is sealed and goes through the cloud. */
const MOST = 6;

const cleanUps: (() => unknown)[] = [];
afterAll(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/** The relay of a desktop that joins groups over real, sealed links. */
async function startDesktop(clientId: string, cloudRelayUrl: string): Promise<TestRelay> {
  const [folder, device] = await Promise.all([temporaryFolder(), startTestDevice()]);
  const relay = await startRelay({
    groupSync: {
      localDeviceCredential: hello(clientId).deviceCredential,
      localFingerprintBase64: device.fingerprintBase64,
      stateFile: `${folder.path}/group-sync-v1.json`,
      native: device.native,
      relayUrl: cloudRelayUrl,
      ...noJournal,
    },
    services: { group: createGroupService({ createMesh: createGroupMesh }) },
  });
  cleanUps.push(device.close, folder.remove, relay.close);
  return relay;
}

type Window = Awaited<ReturnType<TestRelay["join"]>> & { readonly clientId: string };
const open = async (relay: TestRelay, clientId: string): Promise<Window> =>
  Object.assign(await relay.join(clientId), { clientId });

/** Milliseconds from a letter that one window sends until the other one has it. */
async function measureLetters(writer: Window, reader: Window): Promise<number> {
  const times: number[] = [];
  let { document } = writer;
  for (let letter = 1; letter <= LETTERS; letter++) {
    await setTimeout(PAUSE_MS);
    const live = { ...document.live, text: `${document.live.text}x`, updatedAt: Date.now() };
    const start = performance.now();
    writer.send({
      type: "document:update",
      code: "123456",
      clientId: writer.clientId,
      document: { ...document, live, active: live },
      baseDocument: document,
    });
    while ((await reader.next("document:updated")).document.live.text !== live.text);
    times.push(performance.now() - start);
    do ({ document } = await writer.next("document:updated"));
    while (document.live.text !== live.text);
  }
  return median(times.slice(LETTERS / 4).sort((a, b) => a - b));
}

test("a letter reaches another desktop without a wait that anybody notices", async () => {
  const alone = await startRelay();
  cleanUps.push(alone.close);
  const inside = await measureLetters(await open(alone, "one"), await open(alone, "two"));

  const cloud = await createCloudRelay({ port: 0 });
  cleanUps.push(cloud.close);
  const one = await open(await startDesktop("desktop-number-one", cloud.url), "desktop-number-one");
  const two = await open(await startDesktop("desktop-number-two", cloud.url), "desktop-number-two");
  one.send({ type: "pairing:invite", code: "123456", clientId: one.clientId, inviteCode: "222222" });
  const { pairingUrl } = await one.next("pairing:invite:ready");
  const invitation = parseSecurePairingInvitationUrl(pairingUrl!);
  two.send({ type: "group:join", code: "123456", clientId: two.clientId, requestId: "join", invitation });
  expect(await two.next("group:join:result")).toMatchObject({ accepted: true });
  await setTimeout(1000); // both have settled on one live note
  one.document =
    one.received.findLast((message) => message.type === "document:updated")?.document ?? one.document;
  const between = await measureLetters(one, two);
  expect(ratio("A letter between desktops against inside one relay, ms", between, inside, MOST)).toBeLessThan(
    MOST,
  );
});
