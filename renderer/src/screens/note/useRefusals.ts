import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { RichTextEditorHandle } from "../../editors/index.js";

/**
 * For a change that the session can't keep: what the user sees of it must go as well. The number is the key of the text
 * editor, which so begins anew with what the note holds.
 */
export function useRefusals(editor: RefObject<RichTextEditorHandle | null>): [number, () => void] {
  const [refusals, setRefusals] = useState(0);
  const wasWriting = useRef(false);
  // Before the message about it takes the focus, which it gives back.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each refusal counts.
  useLayoutEffect(() => {
    if (wasWriting.current) editor.current?.focusAtEnd();
  }, [refusals, editor]);
  const dropRefused = () => {
    wasWriting.current = editor.current?.isFocused() ?? false;
    setRefusals((count) => count + 1);
  };
  return [refusals, dropRefused];
}
