// The browser's own menu offers a web search and its developer tools, so it never opens. Editable text gets the
// edit menu, a page with a menu of its own gets that, everything else none.

const EDIT_LABELS = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  delete: "Delete",
  selectAll: "Select all",
};
const NEEDS_SELECTION = new Set(["cut", "copy", "delete"]);

const STYLE = `
  :host { all: initial; }
  div { position: fixed; inset: auto; margin: 0; padding: 4px; min-width: 160px; border: 1px solid; border-radius: 6px;
    font: 13px system-ui, sans-serif; box-shadow: 0 6px 20px #0006; user-select: none; cursor: default;
    background: #fff; color: #1c1b20; border-color: #0003; }
  div.dark { background: #2e2c34; color: #f2f1f5; border-color: #fff3; }
  button { all: unset; display: block; box-sizing: border-box; width: 100%; padding: 5px 12px; border-radius: 4px; }
  button.chosen { background: #3d7eea; color: #fff; }
  button:disabled { opacity: 0.45; }
  hr { margin: 4px 0; border: 0; border-top: 1px solid currentColor; opacity: 0.2; }`;

const BAR_STYLE = `
  :host { all: initial; display: block; flex: none; height: 28px; }
  div { position: fixed; inset: 0 0 auto; z-index: 2147483646; height: 28px; box-sizing: border-box; padding: 3px 4px;
    font: 13px system-ui, sans-serif; user-select: none; cursor: default; background: #fff; color: #1c1b20; }
  div.dark { background: #2e2c34; color: #f2f1f5; }
  button { all: unset; padding: 0 9px; border-radius: 4px; line-height: 22px; }
  button:hover, button:focus-visible { background: #8884; }`;

/** @typedef {{ label: string; enabled: boolean; run(): void } | null} Item */

/** Closes the open menu. */
let closeMenu = () => {};
/**
 * What the open menu does with a key.
 * @type {((event: KeyboardEvent) => void) | null}
 */
let steerMenu = null;
addEventListener("keydown", (event) => steerMenu?.(event), true);

/**
 * An element whose inside the page can't reach.
 * @param {string} name
 * @param {string} style
 */
function createSheltered(name, style) {
  const host = document.createElement(name);
  const root = host.attachShadow({ mode: "closed" });
  const sheet = new CSSStyleSheet(); // allowed under every content policy, unlike a style element
  sheet.replaceSync(style);
  root.adoptedStyleSheets = [sheet];
  const content = document.createElement("div");
  content.classList.toggle("dark", settings.dark);
  root.append(content);
  return { host, content };
}

/**
 * Shows the items (null: a line) at this place, without taking the focus from the text.
 * @param {Item[]} items
 * @param {number} x
 * @param {number} y
 */
function showMenu(items, x, y) {
  closeMenu();
  const { host, content: menu } = createSheltered("vantorel-menu", STYLE);
  menu.popover = "manual"; // above everything else on the page
  menu.role = "menu";
  /** @type {HTMLButtonElement[]} */
  const buttons = [];
  for (const item of items) {
    if (item === null) {
      menu.append(document.createElement("hr"));
      continue;
    }
    const button = document.createElement("button");
    button.textContent = item.label;
    button.role = "menuitem";
    button.disabled = !item.enabled;
    button.addEventListener("pointerenter", () => choose(button));
    button.addEventListener("click", (event) => {
      if (!event.isTrusted) return;
      closeMenu();
      item.run();
    });
    if (item.enabled) buttons.push(button);
    menu.append(button);
  }
  /** @param {HTMLButtonElement | undefined} chosen */
  const choose = (chosen) => {
    for (const button of buttons) button.classList.toggle("chosen", button === chosen);
  };
  steerMenu = (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const at = buttons.findIndex((button) => button.classList.contains("chosen"));
    if (event.key === "ArrowDown") choose(buttons[(at + 1) % buttons.length]);
    else if (event.key === "ArrowUp") choose(buttons.at(at <= 0 ? -1 : at - 1));
    else if (event.key === "Escape" || event.key === "Tab") closeMenu();
    else if (event.key === "Enter" && event.isTrusted) {
      const item = items.filter((each) => each?.enabled)[at];
      closeMenu();
      item?.run();
    }
  };
  /** @param {Event} event */
  const leave = (event) => {
    if (event.composedPath()[0] !== host && event.target !== host) closeMenu();
  };
  menu.addEventListener("mousedown", (event) => event.preventDefault()); // the text keeps focus and selection
  document.documentElement.append(host);
  menu.showPopover();
  menu.style.left = `${Math.max(0, Math.min(x, innerWidth - menu.offsetWidth - 4))}px`;
  menu.style.top = `${Math.max(0, Math.min(y, innerHeight - menu.offsetHeight - 4))}px`;

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  closeMenu = () => {
    listening.abort();
    host.remove();
    steerMenu = null;
    closeMenu = () => {};
  };
  addEventListener("pointerdown", leave, options);
  addEventListener("wheel", leave, { ...options, passive: true });
  addEventListener("blur", () => closeMenu(), listening);
  addEventListener("resize", () => closeMenu(), listening);
}

/** @param {HTMLElement} element */
function hasSelection(element) {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)
    return element.selectionStart !== element.selectionEnd;
  return getSelection()?.isCollapsed === false;
}

/**
 * @param {EventTarget | undefined} target
 * @returns {Item[]}
 */
function itemsFor(target) {
  if (settings.editMenu.length > 0 && target instanceof HTMLElement && isTextField(target)) {
    const selected = hasSelection(target);
    return settings.editMenu.map((action) =>
      action === "separator"
        ? null
        : {
            label: EDIT_LABELS[action],
            enabled: selected || !NEEDS_SELECTION.has(action),
            run: () => report({ type: "edit", action }),
          },
    );
  }
  return windowItems();
}

/** @returns {Item[]} */
const windowItems = () =>
  settings.menu.flatMap(({ label, startsGroup }, index) => {
    if (label === undefined) return [];
    const item = { label, enabled: true, run: () => report({ type: "menu", index }) };
    return startsGroup ? [null, item] : [item];
  });

/** @param {string} title */
function drawMenuBar(title) {
  const { host, content: bar } = createSheltered("vantorel-menu-bar", BAR_STYLE);
  const button = document.createElement("button");
  button.textContent = title;
  button.ariaHasPopup = "menu";
  button.addEventListener("click", (event) => {
    const { left, bottom } = button.getBoundingClientRect();
    if (event.isTrusted) showMenu(windowItems(), left, bottom + 3);
  });
  bar.append(button);
  document.body.before(host); // which keeps its place free at the top of the page
}

const { menuTitle } = settings;
if (menuTitle !== undefined && top === window)
  addEventListener("DOMContentLoaded", () => drawMenuBar(menuTitle));

/** @param {HTMLElement} element */
function isTextField(element) {
  if (element instanceof HTMLTextAreaElement) return !element.readOnly && !element.disabled;
  if (element instanceof HTMLInputElement)
    return !element.readOnly && !element.disabled && element.selectionStart !== null;
  return element.isContentEditable;
}

addEventListener("contextmenu", (event) => {
  if (event.defaultPrevented) return; // the page shows its own menu here
  event.preventDefault();
  const items = itemsFor(event.composedPath()[0]);
  if (event.isTrusted && items.length > 0) showMenu(items, event.clientX, event.clientY);
});
