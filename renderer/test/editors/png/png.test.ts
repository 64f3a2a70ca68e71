/*
 * Checks copying pictures and elements as PNG in a real browser. Each test opens a page of its
 * own, so neither a copied picture nor an error carries over from the test before. The page keeps
 * the last copy as one flat list: width, height, then the red, green, blue and alpha of a pixel.
 */
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { serveRenderer } from "../../pages/browser.js";
import type {} from "../../pages/pngCopies.js";

let server: PageServer;
let page: Page;
beforeAll(async () => {
  server = await serveRenderer("test/pages/pngCopies.html");
});
afterAll(() => server.close());
beforeEach(async () => {
  page = await server.open();
  // The page's script sets the functions up, and a test that ran before that would not find them.
  await page.waitForFunction(() => "copies" in window);
});

it("an image of another format is copied at its own size", async () => {
  const [isCopied, [width, height, , , blue]] = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(7, 5);
    const context = canvas.getContext("2d")!;
    context.fillStyle = "#0000FF";
    context.fillRect(0, 0, 7, 5);
    const image = await canvas.convertToBlob({ type: "image/webp", quality: 1 });
    return [await window.copies.copyImageBlobAsPng(image), window.copies.copied] as const;
  });
  expect([isCopied, width, height]).toEqual([true, 7, 5]);
  // WebP at this quality may shift a colour slightly, so the blue needn't be exactly 255.
  expect(blue).toBeGreaterThan(240);
});

it("an element is drawn again with its styles, but without what floats over it", async () => {
  const result = await page.evaluate(async () => {
    document.head.innerHTML =
      "<style>.card { position: absolute; inset: 40px; width: 30px; height: 20px; background: #00FF00 }</style>";
    document.body.innerHTML =
      '<div class="card"><b data-png-excluded="true" style="position: absolute; inset: 0; background: red"></b></div>';
    const isCopied = await window.copies.copyElementAsPng(document.querySelector<HTMLElement>(".card")!);
    return [isCopied, ...window.copies.copied, window.__nuvrelPngLastError];
  });
  // The card of 30 by 20 is drawn at two pixels for each CSS pixel. Green shows that the red
  // child, which covers the whole card, was left out.
  expect(result).toEqual([true, 60, 40, 0, 255, 0, 255, undefined]);
});

it("what is longer than a picture can be is drawn smaller", async () => {
  const result = await page.evaluate(async () => {
    document.body.innerHTML = '<div style="width: 100px; height: 20000px"></div>';
    const isCopied = await window.copies.copyElementAsPng(document.querySelector("div")!);
    return [isCopied, ...window.copies.copied.slice(0, 2)];
  });
  // The height is held at 16,383, and the width shrinks in proportion: 100 * 16,383 / 20,000 =
  // 81.9, rounded to 82.
  expect(result).toEqual([true, 82, 16_383]);
});

it("what can't be shown isn't copied, and the reason stays for diagnosis", async () => {
  const result = await page.evaluate(async () => [
    await window.copies.copyImageBlobAsPng(new Blob(["no picture"])),
    window.__nuvrelPngLastError,
  ]);
  // A failed copy resolves to false instead of rejecting, so the caller's answer and the stored
  // reason are separate.
  expect(result).toEqual([false, "Could not render PNG."]);
});
