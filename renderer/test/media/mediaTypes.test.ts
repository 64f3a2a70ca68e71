/*
 * Checks which type a file gets from its name, from the types reported for it and from its bytes,
 * and how uploads fail. What identifyMedia finds also goes through inspectAttachmentBytes, so that
 * both judge a file alike. For the upload in chunks the test itself holds the acknowledgements and
 * gives them one by one.
 */
import { inspectAttachmentBytes } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { readUploadFailure } from "../../src/media/content/uploadMediaAsset.js";
import { chooseMediaMimeType, identifyMedia } from "../../src/media/mediaTypes.js";
import { pumpSecureUploadChunks } from "../../src/media/transfers/uploadSecureAsset.js";

test.each<[string, (string | undefined)[], string]>([
  ["photo.PNG", ["application/octet-stream", "image/png; q=1"], "image/png"],
  ["photo.PNG", ["application/octet-stream", ""], "image/png"],
  ["notes.", ["binary/octet-stream", undefined], "binary/octet-stream"],
  ["notes", ["no type", "Text/Plain"], "text/plain"],
  ["constructor.constructor", [], "application/octet-stream"],
])("%s with %j is %s", (name, candidates, expected) => {
  // A general type gives way to a better candidate or to the extension, and what isn't a type is
  // passed over. "constructor" is a property that every plain object inherits, and must not be
  // found as an extension.
  expect(chooseMediaMimeType(name, ...candidates)).toBe(expected);
});

const PNG = Buffer.from("89504e470d0a1a0a0000000d494844520000000400000004", "hex");
test.each<[string, Uint8Array, string, string]>([
  ["photo.png", PNG, "image", "image/png"],
  ["a PNG that was saved as.jpg", PNG, "image", "image/png"],
  ["moving.apng", PNG, "image", "image/png"],
  ["a picture without an extension", PNG, "image", "image/png"],
  ["damaged.jpg", Buffer.from("no picture"), "file", "image/jpeg"],
  ["phone.heic", Buffer.from("\0\0\0\x18ftypheic\0\0\0\0"), "file", "image/heic"],
  ["drawing.svg", Buffer.from("<svg/>"), "file", "image/svg+xml"],
  ["letter.docx", Buffer.from("PK\x03\x04"), "file", chooseMediaMimeType("letter.docx")],
  ["archive.pdf", Buffer.from("PK\x03\x04"), "file", "application/zip"],
  ["a page in a.txt", Buffer.from("<html>"), "file", "text/plain"],
])("%s is attached as what the relay and every device take it for", async (name, bytes, kind, mimeType) => {
  // The bytes decide whether a file is an image. A name still counts where they allow it: the same
  // bytes stay a .docx but make a .pdf a zip archive.
  expect(await identifyMedia(new Blob([new Uint8Array(bytes)]), name)).toEqual({ kind, mimeType });
  expect(() => inspectAttachmentBytes(bytes, mimeType, kind as "image", bytes.length)).not.toThrow();
});

test.each<[number, string, string, object | null]>([
  [201, "{}", "application/json", null],
  [415, '{"error":"No."}', "application/json; charset=utf-8", { name: "Error", message: "No." }],
  [
    404,
    '{"message":"Gone."}',
    "application/json",
    { name: "RecoverableMediaAssetUploadError", message: "Gone." },
  ],
  [426, "", "text/plain", { name: "RecoverableMediaAssetUploadError", message: "Upload failed (426)." }],
  [503, "{", "application/json", { name: "RecoverableMediaAssetUploadError", message: "{" }],
])("an upload that is answered %i with %j", (status, body, contentType, expected) => {
  // The message comes from the JSON, else from the body as it is, else from the status.
  const failure = readUploadFailure({ status, body, contentType });
  if (expected) expect(failure).toMatchObject(expected);
  else expect(failure).toBeNull();
});

test("chunks leave in turn, few at a time, and none after the first that fails", async () => {
  const sent: number[] = [];
  const acknowledge: (() => void)[] = [];
  const done: number[] = [];
  const pumping = pumpSecureUploadChunks(
    3,
    30,
    async (index) => {
      sent.push(index);
      const acknowledged = new Promise<void>((resolve, reject) => {
        acknowledge.push(index === 12 ? () => reject(new Error("cut")) : resolve);
      });
      // The object is needed: an async function that returned the promise itself would wait for
      // the acknowledgement.
      return { acknowledged };
    },
    (chunks) => done.push(chunks),
  );
  // The failure comes before anything awaits it below, and would count as an unhandled rejection.
  pumping.catch(() => {});
  await expect.poll(() => sent.length).toBe(8);
  for (let index = 0; index < 10; index++) {
    acknowledge[index]!();
    await new Promise((resolve) => setTimeout(resolve));
  }
  await expect(pumping).rejects.toThrow("cut");
  // Chunks 3 to 10 leave at once, and the nine acknowledgements before the failure release 11 to
  // 19. With 0 to 11 done, the last count is 12.
  expect([sent.at(-1), done.at(-1)]).toEqual([19, 12]);
});
