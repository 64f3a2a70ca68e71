// The browser has keys of its own (new tab, history, developer tools, zoom …), which a desktop window must not
// have. Whatever the page itself does with these keys stays as it is.

/** Keys that edit text together with Control or Command. */
const EDITING = new Set([
  "a",
  "c",
  "v",
  "x",
  "y",
  "z",
  "backspace",
  "delete",
  "insert",
  "enter",
  "home",
  "end",
]);
/** The same with Shift; the others open the browser's tools, Delete the one that erases its data. */
const EDITING_WITH_SHIFT = new Set(["v", "z", "backspace", "home", "end"]);
/** Only where text has formats: elsewhere U shows the page's source. */
const FORMATTING = new Set(["b", "i", "u"]);
const HISTORY = new Set(["arrowleft", "arrowright", "home"]);
const MODIFIERS = new Set(["control", "shift", "alt", "meta"]);
const BROWSER_MENUS = new Set(["d", "e", "f"]);

/**
 * The key's name, or the letter in its place where it writes Greek, Russian or another script: it edits all the same.
 * @param {KeyboardEvent} event
 */
const nameOf = ({ key, code }) =>
  (key > "\u007F" && code.startsWith("Key") ? code.slice(3) : key).toLowerCase();

/** @param {KeyboardEvent} event */
function belongsToBrowser(event) {
  const key = nameOf(event);
  if (/^f\d+$/.test(key) || key.startsWith("browser")) return true;
  if (settings.mac ? event.metaKey : event.ctrlKey) {
    if (key.startsWith("arrow") || MODIFIERS.has(key) || event.getModifierState("AltGraph")) return false;
    if (isFormatting(event)) return false;
    return !(event.shiftKey ? EDITING_WITH_SHIFT : EDITING).has(key);
  }
  return event.altKey && !settings.mac && (HISTORY.has(key) || BROWSER_MENUS.has(key));
}

/** @param {KeyboardEvent} event */
const isFormatting = (event) =>
  (settings.mac ? event.metaKey : event.ctrlKey) && !event.shiftKey && FORMATTING.has(nameOf(event));

/** @param {EventTarget | undefined} target */
const isRichText = (target) =>
  target instanceof HTMLElement &&
  target.isContentEditable &&
  target.closest("[contenteditable=plaintext-only]") === null;

/**
 * Whether this is the key of a menu item, such as "CommandOrControl+R", "Alt+Left" or "Escape".
 * @param {string} shortcut
 * @param {KeyboardEvent} event
 */
function isShortcut(shortcut, event) {
  const parts = shortcut.toLowerCase().split("+");
  const name = parts.pop() ?? "";
  const key = ["left", "right", "up", "down"].includes(name) ? `arrow${name}` : name;
  const command = parts.includes("commandorcontrol");
  return (
    event.key.toLowerCase() === key &&
    event.altKey === parts.includes("alt") &&
    event.shiftKey === parts.includes("shift") &&
    event.ctrlKey === (command && !settings.mac) &&
    event.metaKey === (command && settings.mac)
  );
}

addEventListener(
  "keydown",
  (event) => {
    const index = event.isTrusted ? settings.menu.findIndex(({ key }) => isShortcut(key, event)) : -1;
    if (index >= 0) {
      event.preventDefault();
      event.stopImmediatePropagation();
      report({ type: "menu", index });
    } else if (belongsToBrowser(event)) event.preventDefault();
  },
  true,
);

// The page may know these keys, so it comes first. Shift and Escape open the browser's task manager.
addEventListener("keydown", (event) => {
  const isTaskManager = event.key === "Escape" && event.shiftKey;
  if (isTaskManager || (isFormatting(event) && !isRichText(event.composedPath()[0]))) event.preventDefault();
});

// Control and the wheel zoom the page, and no menu would ever undo it. A wheel listener that may prevent slows
// all scrolling down, so it is there only while the key is pressed.
/** @param {WheelEvent} event */
const keepSize = (event) => event.preventDefault();
addEventListener("keydown", ({ key }) => {
  if (key === "Control") addEventListener("wheel", keepSize, { passive: false });
});
addEventListener("keyup", ({ key }) => {
  if (key === "Control") removeEventListener("wheel", keepSize);
});
addEventListener("blur", () => removeEventListener("wheel", keepSize));
