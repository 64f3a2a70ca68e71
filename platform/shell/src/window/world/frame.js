// A window without a frame is moved by the title bar that its page draws (`app-region: drag` in its styles) and
// resized by its edges. The page only reports where the pointer is; the main process moves the window.

const EDGE_PX = 5;
const CORNER_PX = 12;
/** A click on the title bar may tremble this much before it is a drag. */
const CLICK_PX = 3;

/** @type {Record<Exclude<import("../../pageReports.js").Edges, "">, string>} */
const STRIPS = {
  n: `top:0;left:0;right:0;height:${EDGE_PX}px`,
  s: `bottom:0;left:0;right:0;height:${EDGE_PX}px`,
  w: `left:0;top:0;bottom:0;width:${EDGE_PX}px`,
  e: `right:0;top:0;bottom:0;width:${EDGE_PX}px`,
  nw: `left:0;top:0;width:${CORNER_PX}px;height:${EDGE_PX}px`,
  ne: `right:0;top:0;width:${CORNER_PX}px;height:${EDGE_PX}px`,
  sw: `left:0;bottom:0;width:${CORNER_PX}px;height:${EDGE_PX}px`,
  se: `right:0;bottom:0;width:${CORNER_PX}px;height:${CORNER_PX}px`,
};

/** What panels leave free of the display that the window is on. */
function readWorkArea() {
  const {
    availLeft: x = 0,
    availTop: y = 0,
    availWidth: width,
    availHeight: height,
  } = /** @type {Screen & { availLeft?: number, availTop?: number }} */ (screen);
  return { x, y, width, height };
}

/**
 * Follows the pointer from here until its button is released.
 * @param {Element} element
 * @param {PointerEvent} start
 * @param {import("../../pageReports.js").Edges} edges
 */
function follow(element, start, edges) {
  const listening = new AbortController();
  let moving = false;
  /** @param {Event} event */
  const move = (event) => {
    const { screenX: x, screenY: y } = /** @type {PointerEvent} */ (event);
    if (!moving) {
      if (Math.hypot(x - start.screenX, y - start.screenY) < CLICK_PX) return;
      moving = true;
      element.setPointerCapture(start.pointerId);
      report({ type: "grab", edges, x: start.screenX, y: start.screenY, area: readWorkArea() });
    }
    report({ type: "drag", x, y });
  };
  addEventListener("pointermove", move, { capture: true, signal: listening.signal });
  for (const end of ["pointerup", "pointercancel", "lostpointercapture"])
    addEventListener(end, () => listening.abort(), { capture: true, signal: listening.signal });
}

/** @param {Event} event */
function isTitleBar(event) {
  for (const node of event.composedPath()) {
    const region = node instanceof Element ? getComputedStyle(node).getPropertyValue("app-region") : "";
    if (region === "drag") return true;
    if (region === "no-drag") return false;
  }
  return false;
}

const host = document.createElement("vantorel-edges");

/** A maximised window has no edges to take hold of; the strips would cover its buttons in the corner. */
globalThis.showEdges = (isShown) => {
  host.hidden = !isShown;
};

function drawEdges() {
  const root = host.attachShadow({ mode: "closed" });
  for (const [edges, place] of Object.entries(STRIPS)) {
    const strip = document.createElement("div");
    strip.style.cssText = `position:fixed;z-index:2147483647;touch-action:none;cursor:${edges}-resize;${place}`;
    strip.addEventListener("pointerdown", (event) => {
      if (event.button !== 0 || !event.isTrusted) return;
      event.preventDefault();
      follow(strip, event, /** @type {import("../../pageReports.js").Edges} */ (edges));
    });
    root.append(strip);
  }
  document.documentElement.append(host);
}

if (settings.frameless && top === window) {
  addEventListener("pointerdown", (event) => {
    if (event.button === 0 && event.isTrusted && isTitleBar(event))
      follow(document.documentElement, event, "");
  });
  addEventListener("mousedown", (event) => {
    if (isTitleBar(event)) event.preventDefault(); // no selection, and the text keeps the focus
  });
  addEventListener("DOMContentLoaded", drawEdges);
}
