import { copyElementAsPng } from "../../src/editors/png/copyElementAsPng.js";
import { copyImageBlobAsPng } from "../../src/editors/png/rasterize.js";

const copies = {
  copyElementAsPng,
  copyImageBlobAsPng,
  /** Width, height and one colour of what arrived at the clipboard. */
  copied: [] as number[],
  /** Takes the place of the shell's clipboard. */
  async writePng(url: string): Promise<boolean> {
    const picture = await createImageBitmap(await (await fetch(url)).blob());
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    copies.copied = [picture.width, picture.height, ...context.getImageData(1, 1, 1, 1).data];
    return true;
  },
};

declare global {
  interface Window {
    copies: typeof copies;
  }
}

window.copies = copies;
Object.assign(window, { nuvrelClipboard: { writePng: copies.writePng } });
