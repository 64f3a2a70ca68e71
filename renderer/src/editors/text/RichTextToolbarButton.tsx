import type { MouseEvent } from "react";
import { IconButton, type IconButtonProps, KEEPS_FOCUS } from "../../controls/IconButton.js";

export interface RichTextToolbarButtonProps extends IconButtonProps {
  pressed?: boolean | undefined;
  onPress: (event: MouseEvent<HTMLButtonElement>) => void;
}

/** A button of the formatting toolbar. Pressing it leaves the focus and the selection in the text. */
export const RichTextToolbarButton = ({ pressed, onPress, ...attributes }: RichTextToolbarButtonProps) => (
  <IconButton aria-pressed={pressed} onClick={onPress} {...KEEPS_FOCUS} {...attributes} />
);
