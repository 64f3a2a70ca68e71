import type { ButtonHTMLAttributes } from "react";
import styles from "./IconButton.module.css";

export interface IconButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** What the button does: its name for assistive technology and its tooltip. */
  label: string;
}

/** A button that shows nothing but a glyph. Every other attribute goes to the button. */
export const IconButton = ({ label, className = "", ...attributes }: IconButtonProps) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    className={`${styles.button} ${className}`}
    {...attributes}
  />
);
