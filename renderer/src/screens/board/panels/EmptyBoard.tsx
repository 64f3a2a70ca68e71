import { PinIcon } from "../../../editors/icons/icons.js";
import styles from "./panels.module.css";

/** Stands where no card is: there may be pins that the filter hides. */
export const EmptyBoard = ({ hasPins }: { hasPins: boolean }) => (
  <div className={styles.empty}>
    <div className={styles.fan}>
      <i />
      <i />
      <i />
      <PinIcon width={28} height={28} />
    </div>
    <h2>{hasPins ? "The filter hides all pins." : "Nothing pinned yet."}</h2>
    <p>{hasPins ? "End it at the top left to see them." : "Save a pin and it will stay here."}</p>
  </div>
);
