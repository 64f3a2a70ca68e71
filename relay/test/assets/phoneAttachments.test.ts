/*
 * Sends an attachment of 500,000 bytes from one phone to another through a cloud relay and a
 * desktop, and compares name and hash at the end.
 */
import { createCloudRelay } from "@vantorel/cloud-relay";
import { Phone } from "@vantorel/phone";
import { expect, test } from "vitest";
import { invite, startDesktop } from "../gateway/support/desktop.js";
import { createContent, sha256 } from "../support/assetClient.js";

test("what one phone attaches travels sealed, and the next phone gets it whole", async () => {
  const cloud = await createCloudRelay({ port: 0 });
  const desktop = await startDesktop(cloud.url);
  const phones = [];
  // Each phone is paired with an invitation of its own, and the first is done before the second
  // starts.
  for (const digits of ["111111", "222222"]) {
    const phone = await Phone.start({ name: `Phone ${digits}`, cloudRelayUrl: cloud.url });
    await phone.pairByLink(await invite(desktop, digits));
    phones.push(phone);
  }
  const content = createContent(500_000);
  await phones[0]!.storeAttachment("film", { name: "film.mp4", mimeType: "video/mp4", content });
  // The second phone asks only after the desktop has heard of the asset; otherwise it could ask
  // before the upload is complete.
  expect(await desktop.window.next("asset:available")).toMatchObject({
    assetId: "film",
    size: content.length,
  });
  const file = await phones[1]!.loadAttachment("film");
  expect([file.name, sha256(file.content)]).toEqual(["film.mp4", sha256(content)]);
  for (const phone of phones) phone.close();
  await desktop.close();
  await cloud.close();
});
