/*
 * Tells how many pins the search found and which one is current, and steps through them. Count and
 * position are worked out by the board from its state, so nothing is kept here.
 */
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { IconButton } from "../../../controls/IconButton.js";
import { useBoardScreen } from "../BoardContext.js";
import { focusResult } from "../cards/Cards.js";
import type { BoardState } from "../state/boardState.js";
import { stepSearchResult } from "../state/viewActions.js";
import styles from "./panels.module.css";

export function SearchResults({ query }: BoardState) {
  const { board } = useBoardScreen();
  const isSearching = query.trim() !== "";
  const count = board.results.length;
  // `resultIndex` is 0 even without results, so this check keeps "1 of 0" from being shown. It
  // also disables both arrows.
  const hasResults = isSearching && count > 0;
  return (
    <div role="status" className={`${styles.bar} ${styles.results}`}>
      {isSearching ? `${count} result${count === 1 ? "" : "s"}` : "Start typing to search"}
      {hasResults && (
        <span>
          {board.resultIndex + 1} of {count}
        </span>
      )}
      <span className={styles.divider} />
      <IconButton
        label="Previous search result"
        disabled={!hasResults}
        onClick={() => stepSearchResult(board, -1)}
      >
        <ChevronUp size={20} />
      </IconButton>
      <IconButton
        label="Next search result"
        disabled={!hasResults}
        onClick={() => stepSearchResult(board, 1)}
      >
        <ChevronDown size={20} />
      </IconButton>
      <IconButton
        label="Close search"
        onClick={() => {
          // Comes before the change: once `panel` or the query is reset, the board has no current
          // result.
          focusResult(board);
          board.change({ panel: null, query: "" });
        }}
      >
        <X size={20} />
      </IconButton>
    </div>
  );
}
