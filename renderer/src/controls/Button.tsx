import type { ComponentProps } from "react";
import styles from "./Button.module.css";

export interface ButtonProps extends ComponentProps<"button"> {
  /** "primary" is the one white button of a screen, "last" the last step before something is gone for good. */
  look?: "plain" | "primary" | "quiet" | "last";
}

/** A button with words. Every other attribute goes to the button. */
export const Button = ({ look = "plain", className = "", ...attributes }: ButtonProps) => (
  <button type="button" className={`${styles.button} ${styles[look]} ${className}`} {...attributes} />
);
