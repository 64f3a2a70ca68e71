/*
 * Lets two desktops on one simulated network share an attachment: the first stores its bytes and
 * pins a note that names them, the second pairs by code and then serves the same bytes from its
 * own relay.
 */
import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import { afterEach, expect, test, vi } from "vitest";
import { Desktop } from "../groupBridge/support/desktop.js";
import { Network } from "../groupBridge/support/network.js";
import { AssetClient, createContent } from "../support/assetClient.js";

const desktops: Desktop[] = [];
afterEach(async () => {
  // splice(0) empties the list as it hands the desktops over, so none is stopped twice.
  for (const desktop of desktops.splice(0)) await desktop.stop();
});

test("an attachment of one desktop opens on the one that pairs with it", async () => {
  const network = new Network();
  const [one, two] = [new Desktop(0, network), new Desktop(1, network)];
  desktops.push(one, two);
  for (const desktop of desktops) await desktop.start();
  const content = createContent(500_000);
  await new AssetClient(one.relay, one.room, "uploader").upload("t", content);
  const file = {
    id: "a",
    assetId: "asset",
    kind: "file",
    name: "notes.txt",
    mimeType: "text/plain",
    textOffset: 0,
  } as const;
  await one.pin("Film");
  // The pin refers to the bytes by the assetId "asset", the id under which the second desktop's
  // relay is asked for them below.
  await one.edit((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({
      ...pin,
      text: MEDIA_PLACEHOLDER,
      attachments: [{ ...file, size: content.length }],
    })),
  }));
  const { pairingCode } = await one.bridge.mesh.host("654321");
  await two.bridge.mesh.join({ pairingCode });
  await vi.waitFor(() => expect(two.pins).toEqual([MEDIA_PLACEHOLDER]));
  const loaded = await new AssetClient(two.relay, two.room, "reader").download("asset", 8);
  expect(content.equals(loaded)).toBe(true);
});
