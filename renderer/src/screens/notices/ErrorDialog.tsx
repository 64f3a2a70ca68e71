import { Dialog } from "../../controls/Dialog.js";
import styles from "./notices.module.css";

/** Says in one sentence what went wrong. */
export const ErrorDialog = ({ message, onClose }: { message: string; onClose: () => void }) => (
  <Dialog
    title="Couldn’t complete that"
    closeLabel="Close message"
    className={styles.message}
    onClose={onClose}
  >
    <p>{message}</p>
  </Dialog>
);
