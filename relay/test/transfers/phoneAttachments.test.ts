/*
 * Has one phone store an attachment and a second one, paired by an invitation of its own, load it
 * with the same name and hash.
 */
import { expect, test } from "vitest";
import { startPhoneTest } from "../gateway/support/phones.js";
import { createContent, sha256 } from "../support/assetClient.js";

test("what one phone attaches travels sealed, and the next phone gets it whole", async () => {
  const { window, switchOn, close } = await startPhoneTest();
  const [first, second] = [await switchOn(), await switchOn()];
  await first.pairByLink(await window.invite("111111"));
  await second.pairByLink(await window.invite("222222"));
  const content = createContent(500_000);
  await first.storeAttachment("film", { name: "film.mp4", mimeType: "video/mp4", content });
  // The window is told the size of the content itself, 500,000 bytes, whatever form it travels in.
  expect(await window.client.next("asset:available")).toMatchObject({
    assetId: "film",
    size: content.length,
  });
  const file = await second.loadAttachment("film");
  expect([file.name, sha256(file.content)]).toEqual(["film.mp4", sha256(content)]);
  await close();
});
