import { removeExcludedElements } from "./pngExclusion.js";
import { blobToDataUrl, rasterizeSvgToClipboard } from "./rasterize.js";

type Styled = Element & ElementCSSInlineStyle;

const afterFrames = (count: number): Promise<unknown> =>
  new Promise((done) => requestAnimationFrame(() => done(count > 1 ? afterFrames(count - 1) : null)));

/** Whether an element is shown as a whole: neither the window's edge nor what it is moved in cuts anything off. */
const isWholeInSight = (element: Element): Promise<boolean> =>
  new Promise((done) => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect();
      const { intersectionRect: seen, boundingClientRect: whole } = entry!;
      // Either may be rounded to whole pixels.
      done(seen.width > whole.width - 1 && seen.height > whole.height - 1);
    });
    observer.observe(element);
  });

/** Copies a whole element: by its pixels where the shell can and all of them are shown, else by drawing it again. */
export async function copyElementAsPng(element: HTMLElement): Promise<boolean> {
  const bridge = globalThis.nuvrelClipboard;
  if (bridge?.captureRect && (await isWholeInSight(element))) {
    const { dataset } = document.documentElement;
    dataset.copying = ""; // the style sheets take away what floats over it, and the caret
    try {
      await afterFrames(2); // it is on the screen without them
      const { left, top, width, height } = element.getBoundingClientRect();
      return await bridge.captureRect({ x: left, y: top, width, height });
    } finally {
      delete dataset.copying;
    }
  }
  const width = Math.max(1, element.offsetWidth);
  const height = Math.max(1, element.offsetHeight);
  const copy = element.cloneNode(true) as HTMLElement;
  inlineComputedStyles(element, copy);
  await inlineCloneImages(element, copy);
  removeExcludedElements(copy);
  makeStill(copy);
  Object.assign(copy.style, {
    inset: "0",
    // Written after `inset`, the computed ones would win.
    insetBlock: "0",
    insetInline: "0",
    margin: "0",
    position: "relative",
    transform: "none",
    boxShadow: "none",
    width: `${width}px`,
    height: `${height}px`,
  });
  return rasterizeSvgToClipboard(wrapInSvg(copy, await inlineFonts(), width, height), width, height);
}

/** The copy lives outside the page, where no style sheet reaches it. */
function inlineComputedStyles(element: Element, copy: Element): void {
  const copies = [copy, ...copy.querySelectorAll("*")] as Styled[];
  for (const [index, source] of [element, ...element.querySelectorAll("*")].entries()) {
    const target = copies[index]!;
    inlineStyles(getComputedStyle(source), target);
    const marker = source.getAttribute("data-marker");
    if (marker === null) continue;
    // The style sheet writes it before the line.
    const written = document.createElement("span");
    written.textContent = marker;
    inlineStyles(getComputedStyle(source, "::before"), written);
    target.prepend(written);
  }
}

function inlineStyles(styles: CSSStyleDeclaration, { style }: ElementCSSInlineStyle): void {
  for (const name of styles)
    style.setProperty(name, styles.getPropertyValue(name), styles.getPropertyPriority(name));
}

/** A picture drawn from text can't load others, so they travel inside it. One that fails stays as it was. */
async function inlineCloneImages(element: Element, copy: Element): Promise<void> {
  const copies = copy.querySelectorAll("img");
  await Promise.all(
    Array.from(element.querySelectorAll("img"), async (image, index) => {
      const source = image.currentSrc || image.src;
      if (!source || source.startsWith("data:")) return;
      try {
        copies[index]!.src = await blobToDataUrl(await (await fetch(source)).blob());
        copies[index]!.removeAttribute("srcset");
      } catch {
        // left with the source it had
      }
    }),
  );
}

/** The style sheet of the page's own fonts, with their files in it: another font would break the lines elsewhere. */
async function inlineFonts(): Promise<string> {
  const rules = Array.from(document.styleSheets, ({ cssRules }) => [...cssRules]).flat();
  const fonts = rules.filter((rule) => rule instanceof CSSFontFaceRule);
  const inlined = fonts.map(async ({ cssText, parentStyleSheet }) => {
    const address = /url\("(.+?)"\)/.exec(cssText)?.[1];
    if (!address) return cssText;
    try {
      const file = await fetch(new URL(address, parentStyleSheet?.href ?? document.baseURI));
      return cssText.replace(address, await blobToDataUrl(await file.blob()));
    } catch {
      return ""; // the next font of the list takes its place
    }
  });
  return (await Promise.all(inlined)).join("");
}

/** Takes away what only makes sense on a live page. */
function makeStill(copy: HTMLElement): void {
  copy.removeAttribute("tabindex");
  for (const editable of copy.querySelectorAll("[contenteditable]"))
    editable.removeAttribute("contenteditable");
  // A style sheet shows file names, and none reaches the copy.
  for (const label of copy.querySelectorAll<HTMLElement>("[data-file-name]"))
    label.textContent ||= label.dataset.fileName ?? "";
}

function wrapInSvg(copy: HTMLElement, fonts: string, width: number, height: number): string {
  const size = `width="${width}" height="${height}"`;
  const content = new XMLSerializer().serializeToString(copy);
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="0 0 ${width} ${height}">` +
    `<style>${fonts}</style><foreignObject width="100%" height="100%">` +
    `<div xmlns="http://www.w3.org/1999/xhtml" style="width:${width}px;height:${height}px;overflow:hidden">` +
    `${content}</div></foreignObject></svg>`
  );
}
