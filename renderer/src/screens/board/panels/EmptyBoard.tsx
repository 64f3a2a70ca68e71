import { PinIcon } from "../../../editors/icons/icons.js";
import styles from "./panels.module.css";

export const EmptyBoard = () => (
  <div className={styles.empty}>
    <div className={styles.fan}>
      <i />
      <i />
      <i />
      <PinIcon width={28} height={28} />
    </div>
    <h2>Nothing pinned yet.</h2>
    <p>Save a pin and it will stay here.</p>
  </div>
);
