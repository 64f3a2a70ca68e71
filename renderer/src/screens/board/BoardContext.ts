import { createContext, useContext, useSyncExternalStore } from "react";
import type { MediaAccess } from "../../media/index.js";
import type { Board } from "./state/Board.js";
import type { BoardView } from "./state/boardRecords.js";
import type { CardContents } from "./viewport/CardContents.js";

/** What every part of the board's screen needs. */
export interface BoardScreen {
  readonly board: Board;
  readonly contents: CardContents;
  readonly code: string;
  readonly mediaAuth: MediaAccess;
  readonly spellCheck: boolean;
}

export const BoardContext = createContext<BoardScreen | null>(null);

export const useBoardScreen = (): BoardScreen => useContext(BoardContext)!;

/** What is seen of the board. For the few things that keep to the window: it changes with every frame. */
export function useBoardView(): BoardView {
  const { viewport } = useBoardScreen().board;
  return useSyncExternalStore(viewport.subscribe, viewport.getView);
}

/** For what keeps its size at every zoom. All cards may be selected, and none is drawn anew while the board moves. */
export function useBoardZoom(): number {
  const { viewport } = useBoardScreen().board;
  return useSyncExternalStore(viewport.subscribe, () => viewport.view.zoom);
}
