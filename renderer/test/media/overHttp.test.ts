/*
 * Runs the window's media code in a real browser page against a relay started in Node. The script
 * is bundled and injected into a served page, one media instance uploads a picture, and others ask
 * for it, so what they get has to come through the relay. A TestWindow joins the room beforehand
 * because its welcome carries the access that the page's requests need, and it stays connected
 * until the results are checked.
 */
import { join } from "node:path";
import { createReconnectProfile } from "@vantorel/protocol/v2";
import type { PageServer } from "@vantorel/testing";
import { bundleForPage } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { createWindowMedia } from "../../src/media/createWindowMedia.js";
import { serveRenderer } from "../pages/browser.js";
import { CODE, pictureAttachment, startTestRelay, TestWindow } from "./testWindow.js";

declare global {
  interface Window {
    media: { createWindowMedia: typeof createWindowMedia };
  }
}

let pages: PageServer;
beforeAll(async () => {
  pages = await serveRenderer("test/pages/editors.html");
});
afterAll(() => pages.close());

/** How the desktop tells its windows where their relay is. */
const profileOf = (relayUrl: string) => {
  const device = { deviceId: "d".repeat(43), fingerprintBase64: Buffer.alloc(16, 1).toString("base64") };
  // Read as base64url, 43 characters carry 258 bits, two more than 32 bytes; the final A leaves
  // those two at zero.
  const [session, access] = ["s".repeat(42), "a".repeat(42)].map((token) => `${token}A`) as [string, string];
  return createReconnectProfile(device, device, { roomCode: CODE, relayUrl, session, access });
};

test("without a secure connection, a page moves attachments by plain requests where the relay takes them", async () => {
  const page = await pages.open();
  // The page and the relay have different origins, so the relay is told which one the page comes
  // from, without its path.
  const relay = await startTestRelay({ windowOrigin: new URL(page.url()).origin });
  const session = await new TestWindow(relay.url).connect();
  const source = join(import.meta.dirname, "../../src/media/createWindowMedia.ts");
  await page.addScriptTag({ content: await bundleForPage(source, "media") });
  const result = await page.evaluate(
    async ({ code, access, profile, picture }) => {
      window.vantorelSecurePeers = { localProfile: async () => profile, summary: async () => [] };
      // Each call makes an instance with no database, so a receiver can't find the sender's
      // content locally.
      const open = () => window.media.createWindowMedia({ indexedDB: undefined });
      // Asking for the context matters: a canvas that has none refuses to become a blob.
      const content = await new OffscreenCanvas(64, 64).getContext("2d")!.canvas.convertToBlob();
      const sender = open();
      const view = sender.createView({ code, access, attachments: [picture], eager: true });
      const progress: (number | undefined)[] = [];
      view.subscribe(() => progress.push(view.read()[picture.id]?.progress));
      await sender.uploadMediaAsset(code, access, picture, content);
      const received = await open().getAttachmentBlob(code, access, picture);
      const refused = { ...picture, assetId: "refused" };
      // The four 255s give a GIF of 65535 by 65535 pixels. The rejection becomes text inside the
      // page, because evaluate would otherwise fail as a whole.
      const refusal = await sender
        .uploadMediaAsset(code, access, refused, new Blob(["GIF89a", new Uint8Array(4).fill(255)]))
        .catch((error: Error) => `${error.name}: ${error.message}`);
      const missing = await open()
        .getAttachmentBlob(code, access, refused)
        .catch((error: Error) => error.message);
      // What comes quickly is told together, a moment later.
      await new Promise((resolve) => setTimeout(resolve, 200));
      return { sizes: [content.size, received.size], type: received.type, progress, refusal, missing };
    },
    {
      code: CODE,
      access: session.access,
      profile: profileOf(`${relay.url}/v2`),
      picture: pictureAttachment("picture"),
    },
  );
  expect(result.sizes[1]).toBe(result.sizes[0]);
  expect(result).toMatchObject({
    type: "image/png",
    progress: expect.arrayContaining([0, 100]),
    refusal: "Error: Image dimensions exceed the safe rendering limit.",
    missing: "Media is not available from a paired device yet.",
  });
  session.disconnect();
  await relay.close();
});
