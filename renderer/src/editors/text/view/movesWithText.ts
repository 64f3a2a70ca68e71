import styles from "./withText.module.css";

/** Class of a sheet that lies on the text of the same paper and scrolls with it. */
export const MOVES_WITH_TEXT = styles.sheet!;
