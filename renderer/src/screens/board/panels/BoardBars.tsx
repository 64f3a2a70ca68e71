/*
 * Draws the bars that lie over the board: history, search, options and new pins at the top, and
 * the zoom controls. `panel` in the shared `BoardState` decides what is open; a press writes to it
 * through `board.change` or hands the board to an action, and the new state comes back as props.
 * The search field writes the query at each letter but moves the board only after a pause. The
 * zoom percentage is no part of that state and is read from the viewport by subscription.
 */
import { NOTE_SWATCH_COLORS } from "@vantorel/protocol";
import { Minus, Plus, X } from "lucide-react";
import { useEffect, useRef, useSyncExternalStore } from "react";
import { IconButton } from "../../../controls/IconButton.js";
import { HistoryIcon, MoreIcon, PencilIcon, SearchIcon } from "../../../editors/icons/icons.js";
import { PNG_EXCLUDED } from "../../../editors/index.js";
import { useBoardScreen } from "../BoardContext.js";
import { percentToZoom } from "../geometry/zoom.js";
import type { BoardPanel, BoardState } from "../state/boardState.js";
import { createNewPin } from "../state/pinActions.js";
import { changeSearch, fitAllPins, followSearch, revealResult } from "../state/viewActions.js";
import styles from "./panels.module.css";

/** What one does with the whole board, at its top left and right. */
export function BoardBars({ state }: { state: BoardState }) {
  const { board } = useBoardScreen();
  const { panel } = state;
  // The colour filter is a second page of the options menu, so the button counts as expanded on
  // both, and a press on it closes either.
  const isMenuOpen = panel === "options" || panel === "filter";
  // One `panel` value holds for the whole board, so opening one panel replaces another. On page
  // "filter", More options has `isOpen` true and writes null. `shownEntry` is cleared both ways,
  // so the history starts with its list. The query is left alone, which is why it is still there
  // when search opens again.
  const toggle = (wanted: BoardPanel, isOpen: boolean) => () =>
    board.change({ panel: isOpen ? null : wanted, shownEntry: null });
  return (
    <>
      <div className={`${styles.bar} ${styles.left}`} {...PNG_EXCLUDED}>
        <IconButton
          label="History"
          aria-expanded={panel === "history"}
          onClick={toggle("history", panel === "history")}
        >
          <HistoryIcon width={22} height={22} />
        </IconButton>
        <span className={styles.divider} />
        {panel === "search" ? (
          <SearchField query={state.query} />
        ) : (
          <button
            type="button"
            aria-label="Search saved pins"
            className={styles.word}
            onClick={toggle("search", false)}
          >
            <SearchIcon width={20} height={20} />
            Search
          </button>
        )}
        <span className={styles.divider} />
        <IconButton label="More options" aria-expanded={isMenuOpen} onClick={toggle("options", isMenuOpen)}>
          <MoreIcon width={22} height={22} />
        </IconButton>
        {state.filter.length > 0 && <ColourFilter filter={state.filter} />}
      </div>
      <div className={`${styles.bar} ${styles.right}`} {...PNG_EXCLUDED}>
        <button
          type="button"
          className={`${styles.word} ${styles.strong}`}
          onClick={() => createNewPin(board)}
        >
          <Plus size={20} />
          New Pin
        </button>
        <button type="button" className={styles.word} onClick={showLiveNote}>
          <PencilIcon width={19} height={19} />
          Show Live Pin
        </button>
      </div>
    </>
  );
}

/** As long as a filter hides pins, one sees it, and ends it with a press. */
function ColourFilter({ filter }: Pick<BoardState, "filter">) {
  // An empty filter lets every colour through, and the caller draws this button only for a filter
  // that is not empty, so a press also removes the button itself.
  const { board } = useBoardScreen();
  return (
    <>
      <span className={styles.divider} />
      <button
        type="button"
        aria-label="Show all pins"
        title="Show all pins"
        className={`${styles.word} ${styles.filter}`}
        onClick={() => changeSearch(board, { filter: [] })}
      >
        {filter.map((color) => (
          <i key={color} className={styles.swatch} style={{ background: NOTE_SWATCH_COLORS[color] }} />
        ))}
        <X size={16} />
      </button>
    </>
  );
}

function showLiveNote(): void {
  // Where the global is absent, the optional chain skips `catch` too, so nothing happens. A
  // rejected promise ends here and does not surface as an unhandled one.
  globalThis.nuvrelPinBoard?.showLiveNote().catch(() => {}); // the user sees whether it came
}

/** Milliseconds after the last letter. Who still types would see the board jump. */
const LOOKS_AFTER = 300;

function SearchField({ query }: { query: string }) {
  const { board } = useBoardScreen();
  const field = useRef<HTMLInputElement>(null);
  // The id of the waiting timer. It is in a ref because each letter renders the field anew, and
  // the next letter must still find the timer to cancel it.
  const looking = useRef<number>(undefined);
  // Runs once for each opening, since the field is mounted only while `panel` is "search". The
  // cleanup stops a waiting look, so a search that is closed within the 300 ms does not move the
  // board afterwards.
  useEffect(() => {
    field.current!.focus();
    field.current!.select(); // what was searched for last is there again, and goes with the first letter
    return () => window.clearTimeout(looking.current);
  }, []);
  return (
    <search className={styles.field} aria-label="Search saved pins">
      <SearchIcon width={20} height={20} />
      <input
        ref={field}
        type="text"
        aria-label="Search saved pins"
        placeholder="Search"
        value={query}
        onChange={({ currentTarget }) => {
          // The query changes at once, as the input shows it from the state; only the look waits.
          // Letters at 0, 100 and 200 ms cancel each other's timers and lead to one look at 500
          // ms. The timer takes the board and not the text, so it works with the query as it is by
          // then.
          changeSearch(board, { query: currentTarget.value });
          window.clearTimeout(looking.current);
          looking.current = window.setTimeout(() => revealResult(board), LOOKS_AFTER);
        }}
        onKeyDown={(event) => {
          // While an input method is composing, Enter accepts the composed text and must not step
          // through the results.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          // The look that still waits would otherwise come after this step and act on the board a
          // second time.
          window.clearTimeout(looking.current);
          followSearch(board, event.shiftKey ? -1 : 1);
        }}
      />
    </search>
  );
}

/** Percentage points of one press. */
const ZOOM_STEP = 10;
const MAX_PERCENT = 300;

export function ZoomControls() {
  const { board } = useBoardScreen();
  const { viewport } = board;
  // The snapshot is a plain number, so a viewport change that leaves the percentage equal draws
  // nothing anew. `subscribe` is handed over without its object and has to work that way.
  const percent = useSyncExternalStore(viewport.subscribe, () => viewport.percent);
  // Reads the percentage at the press, not the one last drawn, and keeps it within 0 and 300: 295
  // + 10 gives 300, 5 - 10 gives 0. `percentToZoom` needs `fitZoom` to turn that into the zoom the
  // viewport takes.
  const stepZoomPercent = (step: number) => () => {
    const wanted = Math.max(0, Math.min(MAX_PERCENT, viewport.percent + step));
    viewport.zoomAroundPoint(percentToZoom(wanted, viewport.fitZoom));
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: no fields are grouped here
    <div
      role="group"
      aria-label="Pin board zoom controls"
      className={`${styles.bar} ${styles.zoom}`}
      {...PNG_EXCLUDED}
    >
      <IconButton label="Zoom out" disabled={percent <= 0} onClick={stepZoomPercent(-ZOOM_STEP)}>
        <Minus size={20} />
      </IconButton>
      <button
        type="button"
        aria-label="Fit all pins"
        title="Fit all pins"
        className={styles.number}
        onClick={() => fitAllPins(board)}
      >
        {percent}%
      </button>
      <IconButton label="Zoom in" disabled={percent >= MAX_PERCENT} onClick={stepZoomPercent(ZOOM_STEP)}>
        <Plus size={20} />
      </IconButton>
    </div>
  );
}
