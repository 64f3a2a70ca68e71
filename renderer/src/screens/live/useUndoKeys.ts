import { useEffect, useEffectEvent } from "react";
import { letterOf } from "../../controls/letterOf.js";

const hasTextOfItsOwn = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement && target.type !== "range";

/** The keys for undo and redo belong to the note wherever the focus is, but in a field with a text of its own. */
export function useUndoKeys(isEnabled: boolean, onUndo: () => void, onRedo: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, shiftKey } = event;
    const key = letterOf(event);
    if (!(event.ctrlKey || event.metaKey) || altKey || hasTextOfItsOwn(event.target)) return;
    const isUndo = key === "z" && !shiftKey;
    const isRedo = (key === "z" && shiftKey) || (key === "y" && !shiftKey);
    if (!isUndo && !isRedo) return;
    event.preventDefault();
    event.stopPropagation();
    if (isUndo) onUndo();
    else onRedo();
  });
  useEffect(() => {
    if (!isEnabled) return;
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen, { capture: true });
    return () => window.removeEventListener("keydown", listen, { capture: true });
  }, [isEnabled]);
}
