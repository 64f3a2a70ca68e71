/*
 * Checks that fetching an attachment again takes at most a twentieth of the first time. One window
 * shares 20 files through a test relay, and another fetches them all twice.
 */
import { median, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { createContent, fileAttachment, startTestRelay, TestWindow } from "../../test/media/testWindow.js";

test("a window has an attachment at once when it is looked at again", async () => {
  const relay = await startTestRelay();
  const [sender, reader] = [new TestWindow(relay.url, "sender"), new TestWindow(relay.url, "reader")];
  await Promise.all([sender.connect(), reader.connect()]);
  const files = Array.from({ length: 20 }, (_, index) => fileAttachment(`file-${index}`));
  await Promise.all(files.map((file) => sender.share(file, createContent(1_000_000))));
  const look = async () => {
    const times: number[] = [];
    // One after the other, so that no fetch waits for another within its time.
    for (const file of files) {
      const start = performance.now();
      await reader.media.getAttachmentBlob("123456", reader.access, file);
      times.push(performance.now() - start);
    }
    return median(times);
  };
  const first = await look();
  // This look must come second. If the first median is 40 ms, this one may be 2 ms.
  const value = ratio("A second look at an attachment of 1 MB, ms", await look(), first, 0.05);
  expect(value).toBeLessThanOrEqual(0.05);
  for (const window of [sender, reader]) window.disconnect();
  await relay.close();
});
