import { type RefObject, useEffect, useRef } from "react";
import type { RichTextEditorHandle } from "../../../editors/index.js";
import { useBoardScreen } from "../BoardContext.js";

/** Pixels below the caret: the pin's tools may lie over its card. */
const ROOM_FOR_TOOLS = 72;

/** A card may be much longer than the window. Returns what brings the place where one writes into view. */
export function useCaretInView(editor: RefObject<RichTextEditorHandle | null>): () => void {
  const { viewport } = useBoardScreen().board;
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);
  return () => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      if (!editor.current?.isFocused()) return;
      const { left, top, width, height } = editor.current.getCaretRect();
      const { zoom } = viewport.view;
      const corner = viewport.toBoard({ x: left, y: top - (window.innerHeight - viewport.size.height) });
      viewport.reveal({
        left: corner.x,
        top: corner.y,
        width: width / zoom,
        height: (height + ROOM_FOR_TOOLS) / zoom,
      });
    });
  };
}
