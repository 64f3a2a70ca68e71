// @vitest-environment jsdom
import type { Attachment } from "@vantorel/protocol";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { RichTextPreview } from "../../../src/editors/text/RichTextPreview.js";

const image = { kind: "image" as const, name: "lake.png", mimeType: "image/png", size: 1 };
const placed: Attachment = {
  ...image,
  id: "placed",
  assetId: "placed",
  textOffset: 1,
  displayWidth: 0.25,
  pixelWidth: 20,
  pixelHeight: 10,
};
/**
 * Without a text offset this picture has no place in the text, and without a display width it gets
 * the default of one half.
 */
const beside: Attachment = { ...image, id: "beside", dataUrl: "data:image/png;base64,AA==" };

it("shows pictures in the text at their size, and those without a place after it", () => {
  const preview = document.createElement("div");
  const show = (surfaceWidth?: number) => {
    preview.innerHTML = renderToStaticMarkup(
      <RichTextPreview text={"a\uFFFCb\n"} attachments={[beside, placed]} surfaceWidth={surfaceWidth} />,
    );
    return Array.from(preview.querySelectorAll<HTMLElement>("[data-status]"), ({ style }) => [
      style.getPropertyValue("--image-width"),
      style.aspectRatio,
    ]);
  };
  // The placed picture comes first although it is second in the list that was passed in.
  expect(show()).toEqual([
    ["25%", "20 / 10"],
    ["50%", "4 / 3"],
  ]);
  // With a known surface the shares become pixels: 0.25 * 400 = 100 and 0.5 * 400 = 200.
  expect(show(400).map(([width]) => width)).toEqual(["100px", "200px"]);
  // Neither the placeholder character nor the line break at the end may show up as text.
  expect(preview.textContent).toBe("ab");
  expect(preview.firstElementChild!.lastElementChild!.matches("[data-status]")).toBe(true);
});
