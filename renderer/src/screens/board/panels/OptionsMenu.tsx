/*
 * Draws the options menu and its second page, the colour filter. Both are values of `panel`, so
 * going from one to the other, closing the menu and asking for deletion are all a `board.change`
 * of that field. Arranging and filtering go through the view actions.
 */
import { NOTE_SWATCH_COLORS } from "@vantorel/protocol";
import { Check } from "lucide-react";
import { useRef } from "react";
import { Button } from "../../../controls/Button.js";
import menu from "../../../controls/menu.module.css";
import { useMenuKeys } from "../../../controls/useMenuKeys.js";
import { FilterIcon, PinBoardIcon, TrashIcon } from "../../../editors/icons/icons.js";
import { useBoardScreen } from "../BoardContext.js";
import { PIN_COLOUR_NAMES } from "../pinColours.js";
import type { BoardState } from "../state/boardState.js";
import { arrangeNewestFirst, changeSearch, toggleColourFilter } from "../state/viewActions.js";
import styles from "./panels.module.css";

/**
 * Every panel value but "filter" shows the first page. "Delete all pins" deletes nothing here: it
 * sets `panel` to "clear", for which `DeletionDialog` has its question.
 */
export function OptionsMenu({ panel, filter }: BoardState) {
  const { board } = useBoardScreen();
  const element = useRef<HTMLDivElement>(null);
  // One element holds both pages and the ref stays the same while the buttons in it are exchanged;
  // `panel` is the value that tells the pages apart.
  useMenuKeys(element, panel);
  // The dismiss button closes the menu but leaves the filter as it is. With two colours chosen the
  // first page reads "Filter by colour (2)"; with none, the number is left out.
  return (
    <>
      <button
        type="button"
        aria-label="Close pin board options"
        className={styles.dismiss}
        onClick={() => board.change({ panel: null })}
      />
      <div ref={element} className={`${menu.menu} ${styles.options}`}>
        {panel === "filter" ? (
          <>
            <div className={styles.filterHeading}>
              Filter colours
              <Button look="quiet" onClick={() => changeSearch(board, { filter: [] })}>
                Clear
              </Button>
            </div>
            {PIN_COLOUR_NAMES.map(([color, name]) => (
              <button
                key={color}
                type="button"
                aria-label={`Show ${name} pins`}
                aria-pressed={filter.includes(color)}
                className={styles.colour}
                onClick={() => toggleColourFilter(board, color)}
              >
                <i className={styles.swatch} style={{ background: NOTE_SWATCH_COLORS[color] }} />
                {name}
                {filter.includes(color) && <Check size={18} />}
              </button>
            ))}
          </>
        ) : (
          <>
            <button type="button" onClick={() => arrangeNewestFirst(board)}>
              <PinBoardIcon width={20} height={20} />
              Arrange newest first
            </button>
            <hr />
            <button type="button" onClick={() => board.change({ panel: "filter" })}>
              <FilterIcon width={20} height={20} />
              Filter by colour{filter.length > 0 && ` (${filter.length})`}
            </button>
            <hr />
            <button type="button" className={menu.danger} onClick={() => board.change({ panel: "clear" })}>
              <TrashIcon width={20} height={20} />
              Delete all pins
            </button>
          </>
        )}
      </div>
    </>
  );
}
