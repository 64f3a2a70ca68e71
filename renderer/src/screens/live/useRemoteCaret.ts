import { type TextEditSpan, type TextSelection, textEditSpan } from "@vantorel/protocol";
import { useState } from "react";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";

/**
 * Where someone on another device writes in the note. What is typed here meanwhile moves that place along, until the
 * other device tells it anew.
 */
export function useRemoteCaret(devices: readonly ConnectedDevice[], noteId: string) {
  const told = devices.find(
    (device) => device.isLive && device.isEditing && device.activeNoteId === noteId,
  )?.selection;
  const [moved, setMoved] = useState<{ told: TextSelection; selection: TextSelection } | null>(null);
  const selection = told && moved?.told === told ? moved.selection : told;
  return {
    selection,
    followEdit(before: string, after: string) {
      if (!told || !selection || before === after) return;
      const span = textEditSpan(before, after);
      const [start, end] = [moveOffset(selection.start, span), moveOffset(selection.end, span)];
      setMoved({ told, selection: { start, end } });
    },
  };
}

function moveOffset(offset: number, { prefix, previousEnd, nextEnd }: TextEditSpan): number {
  if (offset <= prefix) return offset;
  return offset >= previousEnd ? offset + nextEnd - previousEnd : nextEnd;
}
