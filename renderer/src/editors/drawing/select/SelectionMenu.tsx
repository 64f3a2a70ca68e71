/*
 * Shows the copy, duplicate and delete buttons for a selection and works out where they float. The
 * selection's box and the rotate handle's side come from the same helpers that the frame uses, and
 * placeSelectionMenu turns them into a position. The actions themselves are left to the callbacks.
 */
import { Copy } from "lucide-react";
import { useRef } from "react";
import bars from "../../../controls/bars.module.css";
import { useElementSize } from "../../../controls/useElementSize.js";
import { TrashIcon } from "../../icons/icons.js";
import { PNG_EXCLUDED } from "../../png/pngExclusion.js";
import { ROTATE_HANDLE_ROOM } from "./handles.js";
import { placeSelectionMenu } from "./placeSelectionMenu.js";
import styles from "./Selection.module.css";
import { getRotateHandlePlacement, getSelectionRectangle, type SelectionPlace } from "./SelectionBox.js";

export interface SelectionMenuProps extends SelectionPlace {
  /** Pixels that the content is scrolled. */
  contentOffset: number;
  /**
   * Changes only the label of the copy button, which can alter the menu's measured width and so
   * its place.
   */
  isCopied: boolean;
  onCopy: () => void;
  onDuplicate: () => void;
  onDelete: () => void;
}

/** Pixels; the width holds until the menu is measured. */
const MENU_WIDTH = 282;
/**
 * Used even after the menu is measured, so it has to agree with the styles.
 */
const MENU_HEIGHT = 42;

/** What can be done with the selected drawings, beside them and within view. */
export function SelectionMenu(props: SelectionMenuProps) {
  const { size, elementHeight, contentOffset, isCopied } = props;
  const ref = useRef<HTMLDivElement>(null);
  const measured = useElementSize(ref);
  const rotate = getRotateHandlePlacement(props);
  // The selection is in surface pixels, so the scroll offset serves as the top of the view. For a
  // selection at 100 that is 50 high, unscrolled with its rotate handle above, the menu goes to
  // 166. In a view 200 high it would end at 208, past 192, so it goes above: 100 - 31 - 16 - 42 =
  // 11.
  const { left, top } = placeSelectionMenu({
    selection: getSelectionRectangle(props),
    viewportWidth: size.width,
    viewportTop: contentOffset,
    viewportHeight: elementHeight,
    menuWidth: measured?.width ?? MENU_WIDTH,
    menuHeight: MENU_HEIGHT,
    aboveClearance: rotate === "above" ? ROTATE_HANDLE_ROOM : 0,
    belowClearance: rotate === "below" ? ROTATE_HANDLE_ROOM : 0,
  });
  // Presses stop here so that no ancestor takes them for its own, but listeners that capture on
  // the window still get them first.
  return (
    <div
      ref={ref}
      className={`${bars.actions} ${styles.menu}`}
      style={{ left, top }}
      onPointerDown={(event) => event.stopPropagation()}
      {...PNG_EXCLUDED}
    >
      <button type="button" aria-label="Copy drawing selection as PNG" onClick={props.onCopy}>
        <Copy size={18} />
        {isCopied ? "Copied as PNG" : "Copy as PNG"}
      </button>
      <span className={bars.divider} />
      <button type="button" aria-label="Duplicate drawing selection" onClick={props.onDuplicate}>
        <Copy size={18} />
        Duplicate
      </button>
      <span className={bars.divider} />
      <button
        type="button"
        aria-label="Delete drawing selection"
        className={bars.danger}
        onClick={props.onDelete}
      >
        <TrashIcon width={18} height={18} />
      </button>
    </div>
  );
}
