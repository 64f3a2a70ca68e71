import type { Attachment } from "@vantorel/protocol";
import { type RefObject, useEffect, useEffectEvent } from "react";
import { letterOf } from "../../controls/letterOf.js";
import { MANNERS } from "./manners.js";
import type { PinContentHost } from "./PinContent.js";

/** They leave an attachment selected: the next key may mean it. Escape is the screen's. */
const NEUTRAL_KEYS = new Set(["Tab", "Escape", "Shift", "Control", "Alt", "Meta", "AltGraph"]);

interface KeyActions {
  remove: () => void;
  deselect: () => void;
}

/**
 * Keys while an attachment is selected: deleting and copying mean the attachment, and every other key the text, which
 * ends the selection. The next Backspace then deletes a letter.
 */
export function useMediaKeys(
  host: RefObject<PinContentHost>,
  layer: RefObject<HTMLElement | null>,
  attachment: Attachment | null,
  actions: KeyActions,
): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    const { kind, paper, editor } = host.current;
    const target = event.target as HTMLElement;
    const isInPaper = paper.current?.contains(target) ?? false;
    const isWrittenElsewhere = !isInPaper && target.matches("input, textarea, [contenteditable]");
    if (!attachment || NEUTRAL_KEYS.has(key) || isWrittenElsewhere) return;
    const isModified = ctrlKey || metaKey || altKey;
    if (key === "Delete" || key === "Backspace") {
      if (!MANNERS[kind].deletesFromAnywhere && (isModified || !isInPaper)) return;
      event.preventDefault();
      event.stopPropagation();
      actions.remove();
    } else if (isInPaper && !layer.current?.contains(target)) {
      const { textOffset } = attachment;
      const isCopying = (ctrlKey || metaKey) && ["c", "x"].includes(letterOf(event));
      if (isCopying && textOffset !== undefined)
        editor.current?.setSelection({ start: textOffset, end: textOffset + 1 }, true);
      else actions.deselect();
    }
  });
  const isSelected = attachment !== null;
  useEffect(() => {
    if (!isSelected) return;
    const listen = (event: KeyboardEvent) => take(event);
    window.addEventListener("keydown", listen, { capture: true });
    return () => window.removeEventListener("keydown", listen, { capture: true });
  }, [isSelected]);
}
