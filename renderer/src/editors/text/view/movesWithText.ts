import styles from "./withText.module.css";

/** Class of what lies over the text of the same paper and scrolls with it. */
export const MOVES_WITH_TEXT = styles.scrolled!;
