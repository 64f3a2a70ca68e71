import type { ButtonHTMLAttributes, MouseEvent, SyntheticEvent } from "react";
import styles from "./RichTextToolbar.module.css";

export interface RichTextToolbarButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** Name for assistive technology, and tooltip. */
  label: string;
  pressed?: boolean;
  onPress: (event: MouseEvent<HTMLButtonElement>) => void;
}

const keepEditorFocus = (event: SyntheticEvent): void => event.preventDefault();

/** A button of the formatting toolbar. Pressing it leaves the focus and the selection in the text. */
export const RichTextToolbarButton = ({
  label,
  pressed = false,
  onPress,
  className = "",
  ...attributes
}: RichTextToolbarButtonProps) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    aria-pressed={pressed}
    className={`${styles.button} ${className}`}
    onPointerDown={keepEditorFocus}
    onMouseDown={keepEditorFocus}
    onClick={onPress}
    {...attributes}
  />
);
