import { caretAt, isLineMarker, type NuvrelNote, type TextRun } from "@vantorel/protocol";
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import { type RichTextEditorHandle, remapSelectionAcrossEdit } from "../../editors/index.js";

/**
 * Who waits at the end of a note goes on behind what others write there, not in the middle of their word. Returns what
 * to call when the user writes: from then on, what others write behind the caret stays behind it, until the note is
 * empty again or another one is shown.
 */
export function useWaitingCaret(
  editor: RefObject<RichTextEditorHandle | null>,
  { id, text }: Pick<NuvrelNote, "id" | "text">,
  keptText: readonly TextRun[] | undefined,
): () => void {
  const seen = useRef({ id, text, isWaiting: true });
  const follow = useEffectEvent(() => {
    const before = seen.current;
    const isNew = before.id !== id || text === "";
    seen.current = { id, text, isWaiting: isNew || before.isWaiting };
    if (isNew || !before.isWaiting || !editor.current) return;
    const { start, end } = editor.current.getSelection();
    // The editor has left the caret before what was written there, but for the marker of a list.
    const left = remapSelectionAcrossEdit(before.text, text, caretAt(before.text.length), keptText);
    const isLeft = end === left.end || isLineMarker(text.slice(left.end, end));
    // Nobody is told of it: who waits doesn't write.
    if (start === end && isLeft) editor.current.setSelection(caretAt(text.length), false, false);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the text counts.
  useLayoutEffect(() => follow(), [id, text]);
  return () => {
    seen.current.isWaiting = false;
  };
}
