/*
 * Asks before many pins are deleted and then hands the work to `clearPinBoard` or `deletePins`.
 * `panel` tells which of the two is meant, and with it the title, the text and the button change.
 */
import { MAX_AUTO_DELETED_NOTES } from "@vantorel/protocol";
import { Button } from "../../../controls/Button.js";
import { Dialog } from "../../../controls/Dialog.js";
import { TrashIcon } from "../../../editors/icons/icons.js";
import { useBoardScreen } from "../BoardContext.js";
import type { Board } from "../state/Board.js";
import type { BoardState } from "../state/boardState.js";
import { clearPinBoard, deletePins } from "../state/pinActions.js";
import styles from "./panels.module.css";

/** How many pins go, as one may see only some of them. */
function describeAll({ document, visiblePins }: Board): string {
  // Both counts come from the board's present document: 12 pins of which 9 are visible give "Those
  // are 12 pins, 3 of which the filter hides."
  const count = document.pins.length;
  const hidden = count - visiblePins.length;
  const all = count === 1 ? "That is 1 pin" : `Those are ${count} pins`;
  return hidden > 0 ? `${all}, ${hidden} of which the filter hides.` : `${all}.`;
}

/** Asks before more pins go at once than the history keeps: all, or those that are selected. */
export function DeletionDialog({ panel, selection }: BoardState) {
  const { board } = useBoardScreen();
  // Any other panel value for which this is drawn means the selected pins.
  const isClearing = panel === "clear";
  const close = () => board.change({ panel: null });
  const confirm = () => {
    // Closing changes only `panel`. `selection` is the array this dialog was drawn with, so the
    // deletion still gets the pins that the title counted.
    close();
    if (isClearing) clearPinBoard(board);
    else deletePins(board, selection);
  };
  return (
    <Dialog
      title={isClearing ? "Clear Pin Board?" : `Delete ${selection.length} pins?`}
      closeLabel="Close confirmation"
      className={styles.deletion}
      onClose={close}
    >
      {isClearing && <p>All saved Pins will be deleted permanently.</p>}
      <p>
        {isClearing && describeAll(board)} The history keeps up to {MAX_AUTO_DELETED_NOTES} of them.
      </p>
      <div className={styles.deletionActions}>
        <Button onClick={close}>Cancel</Button>
        <Button look="last" onClick={confirm}>
          <TrashIcon width={19} height={19} />
          {isClearing ? "Delete all" : "Delete"}
        </Button>
      </div>
    </Dialog>
  );
}
