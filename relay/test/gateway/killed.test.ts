import { createCloudRelay } from "@vantorel/cloud-relay";
import { Phone } from "@vantorel/phone";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { DesktopWindow } from "./support/desktop.js";
import { buildDesktop } from "./support/desktopProcess.js";
import { startPhoneTest } from "./support/phones.js";

test("a phone that is killed before its first word comes back as a paired one, and is forgotten if it never does", async () => {
  const place = await startPhoneTest({ invitationTtlMs: 5000 });
  try {
    const back = await place.switchOn({
      memory: await place.pairAndKill(await place.window.invite("111111")),
    });
    await expect.poll(() => back.status, { timeout: 4500 }).toBe("online");
    await place.pairAndKill(await place.window.invite("111111"));
    expect(place.pairedDeviceIds()).toHaveLength(2);
    await expect.poll(place.pairedDeviceIds, { timeout: 10_000 }).toEqual([back.memory.deviceId]);
    expect(back.status).toBe("online");
  } finally {
    await place.close();
  }
});

test("a phone that never came back after its pairing broke off takes no place either when the desktop ended meanwhile", async () => {
  const place = await startPhoneTest({ invitationTtlMs: 3000 });
  try {
    const phone = await place.switchOn();
    await phone.pairByLink(await place.window.invite("111111"));
    await place.pairAndKill(await place.window.invite("222222"));
    phone.close();
    await place.restart();
    expect(place.pairedDeviceIds()).toHaveLength(2);
    await expect.poll(place.pairedDeviceIds, { timeout: 10_000 }).toEqual([phone.memory.deviceId]);
  } finally {
    await place.close();
  }
});

test("a phone that has just paired comes back to a desktop that was killed at that moment", async () => {
  const folder = await temporaryFolder();
  const cloud = await createCloudRelay({ port: 0 });
  const start = await buildDesktop(folder.path);
  const place = { folder: folder.path, cloudRelayUrl: cloud.url };
  let desktop = await start(place);
  const phone = await Phone.start({ name: "Phone", cloudRelayUrl: cloud.url });
  try {
    const window = await DesktopWindow.open({ port: desktop.port, folder: folder.path });
    await phone.pairByLink(await window.invite("111111"));
    await desktop.kill();
    desktop = await start({ ...place, port: desktop.port });
    await expect.poll(() => phone.status, { timeout: 10_000 }).not.toBe("online");
    await expect.poll(() => phone.status, { timeout: 10_000 }).toBe("online");
  } finally {
    phone.close();
    await desktop.kill();
    await cloud.close();
    await folder.remove();
  }
});

test("a phone whose second pairing breaks off still comes back by its first, through a cloud relay that was away", async () => {
  const saves: (() => Promise<void>)[] = [];
  const place = await startPhoneTest({ savePeers: async () => saves.shift()?.() });
  const { cloud, window, switchOn, failures } = place;
  let nextCloud: typeof cloud | undefined;
  try {
    const phone = await switchOn();
    await phone.pairByLink(await window.invite("111111"));
    phone.close();
    const { profile, ...memory } = phone.memory;
    const again = await switchOn({ memory });
    const link = await window.invite("222222");
    const untilNoticed = () => new Promise((resolve) => setTimeout(resolve, 300));
    saves.push(
      async () => {
        again.close();
        await untilNoticed();
      },
      async () => {
        await cloud.close();
        await untilNoticed();
      },
    );
    await expect(again.pairByLink(link)).rejects.toThrow();
    await expect.poll(() => failures, { timeout: 3000 }).toContain("pairing_profile_delivery_failed");
    nextCloud = await createCloudRelay({ port: Number(new URL(cloud.url).port) });
    const back = await switchOn({ memory: { ...memory, profile: { ...profile!, lanUrls: [] } } });
    await expect.poll(() => back.status, { timeout: 6000 }).toBe("online");
  } finally {
    await place.close();
    await nextCloud?.close();
  }
});
