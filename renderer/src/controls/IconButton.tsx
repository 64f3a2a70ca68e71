import type { ComponentProps, SyntheticEvent } from "react";
import styles from "./IconButton.module.css";

export interface IconButtonProps extends ComponentProps<"button"> {
  /** What the button does: its name for assistive technology and its tooltip. */
  label: string;
}

/** A button that shows nothing but a glyph. Every other attribute goes to the button. */
export const IconButton = ({ label, className = "", ...attributes }: IconButtonProps) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    className={`${styles.tool} ${className}`}
    {...attributes}
  />
);

const preventDefault = (event: SyntheticEvent): void => event.preventDefault();

/** Attributes of a button that leaves the focus and the selection in the text when it is pressed. */
export const KEEPS_FOCUS = { onPointerDown: preventDefault, onMouseDown: preventDefault };
