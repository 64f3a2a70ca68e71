import type { ButtonHTMLAttributes } from "react";
import styles from "./Swatch.module.css";

export interface SwatchProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  label: string;
  color: string;
}

/** A colour to choose; the chosen one, marked as selected or pressed, has a ring. */
export const Swatch = ({ label, color, ...attributes }: SwatchProps) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    className={styles.swatch}
    style={{ background: color }}
    {...attributes}
  />
);
