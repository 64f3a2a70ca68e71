// Pages open no windows. What would open one is reported instead, and so are mail links, which the browser
// hands to other programs without asking anybody.

const SAME_WINDOW = new Set(["", "_self", "_top", "_parent"]);

/** @param {MouseEvent} event */
function opensWindow(event) {
  const link = event
    .composedPath()
    .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
  if (!link?.href || event.defaultPrevented || event.button === 2) return null;
  const apart = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
  return apart || !SAME_WINDOW.has(link.target) || link.protocol === "mailto:" ? link.href : null;
}

for (const type of /** @type {const} */ (["click", "auxclick"]))
  addEventListener(type, (event) => {
    const address = opensWindow(event);
    if (address === null) return;
    event.preventDefault();
    report({ type: "open", address });
  });

// The page's `window.open` has been replaced by one that sends this event.
addEventListener("vantorel-open", (event) => {
  const address = event instanceof CustomEvent ? event.detail : null;
  if (typeof address === "string") report({ type: "open", address });
});

// The main process decides about every address that is fetched. These never are, so nobody could ask it.
const UNASKED = /^(about|blob|data|filesystem):/;
navigation.addEventListener("navigate", (event) => {
  if (!event.hashChange && UNASKED.test(event.destination.url)) event.preventDefault();
});

// The same for files that are dropped where the page doesn't expect any: the browser would open them.
for (const type of /** @type {const} */ (["dragover", "drop"]))
  addEventListener(type, (event) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  });
