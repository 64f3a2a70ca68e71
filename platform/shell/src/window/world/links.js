// Pages open no windows. What would open one is reported instead.

const SAME_WINDOW = new Set(["", "_self", "_top", "_parent"]);

/** @param {MouseEvent} event */
function opensWindow(event) {
  const link = event
    .composedPath()
    .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
  if (!link?.href || event.defaultPrevented || event.button === 2) return null;
  const apart = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
  return apart || !SAME_WINDOW.has(link.target) ? link.href : null;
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

// The main process decides about every address that is fetched. The others never get there: pages that are made
// here, which nobody may open, and mail and the like, which the browser would hand to other programs unasked.
const FETCHED = /^https?:/;
const MADE_HERE = /^(about|blob|data|filesystem):/;
navigation.addEventListener("navigate", (event) => {
  const { url } = event.destination;
  if (event.hashChange || FETCHED.test(url)) return;
  event.preventDefault();
  if (!MADE_HERE.test(url)) report({ type: "open", address: url });
});

// The same for files that are dropped where the page doesn't expect any: the browser would open them.
for (const type of /** @type {const} */ (["dragover", "drop"]))
  addEventListener(type, (event) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  });
