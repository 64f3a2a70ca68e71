import { Button } from "../../../controls/Button.js";
import { Dialog } from "../../../controls/Dialog.js";
import { TrashIcon } from "../../../editors/icons/icons.js";
import { useBoardScreen } from "../BoardContext.js";
import { clearPinBoard } from "../state/pinActions.js";
import styles from "./panels.module.css";

export function ClearDialog() {
  const { board } = useBoardScreen();
  const close = () => board.change({ panel: null });
  return (
    <Dialog title="Clear Pin Board?" closeLabel="Close confirmation" className={styles.clear} onClose={close}>
      <p>All saved Pins will be deleted permanently.</p>
      <div className={styles.clearActions}>
        <Button onClick={close}>Cancel</Button>
        <Button look="last" onClick={() => clearPinBoard(board)}>
          <TrashIcon width={19} height={19} />
          Delete all
        </Button>
      </div>
    </Dialog>
  );
}
