/*
 * Hands the key presses of the whole window to `passStrayKey` for as long as this is enabled.
 */
import { useEffect, useEffectEvent } from "react";
import type { DrawingTool } from "../../editors/index.js";
import { passStrayKey } from "../note/passStrayKey.js";

/** Who writes wherever the focus is means the note: see `passStrayKey`. */
export function useStrayKeys(isEnabled: boolean, tool: DrawingTool | null, focusText: () => void): void {
  // It sees the tool and callback of the latest render, so the listener is added only once.
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (isEnabled) passStrayKey(event, tool, focusText);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
