/*
 * Offers what can be done with the open pin as a whole. Copying is handled here, by going up from
 * the toolbar's element to the card around it; the other choices go to the caller's callbacks. The
 * menu stays open after a copy so that its label can report success.
 */
import { BringToFront, Copy, CopyPlus, SendToBack } from "lucide-react";
import { type RefObject, useRef } from "react";
import { KEEPS_FOCUS } from "../../../controls/IconButton.js";
import menu from "../../../controls/menu.module.css";
import { useBriefly } from "../../../controls/useBriefly.js";
import { useMenuKeys } from "../../../controls/useMenuKeys.js";
import { ClearIcon, TrashIcon } from "../../../editors/icons/icons.js";
import { copyElementAsPng } from "../../../editors/index.js";
import styles from "./PinNoteEditor.module.css";
import { useViewportClamp } from "./useViewportClamp.js";

export interface PinOptionsMenuProps {
  toolbar: RefObject<HTMLElement | null>;
  onPopupChange: (popup: null) => void;
  onDuplicate: () => void;
  onBringToFront: () => void;
  onSendToBack: () => void;
  /**
   * Has to close the menu itself, as `clearPinNote` in `PinNoteEditor` does.
   */
  onClear: () => void;
  onDelete: () => void;
}

/** Milliseconds that the menu says so after a copy. */
const COPIED_FOR = 2000;

/** Copies the card as one sees it, without anything that floats over it. */
async function copyPinAsPng(inside: HTMLElement | null): Promise<boolean> {
  const card = inside?.closest<HTMLElement>("[data-pin-id]");
  // A missing card and a failed copy both give false, so the caller has one result to check and no
  // rejection to handle.
  return card ? copyElementAsPng(card).catch(() => false) : false;
}

export function PinOptionsMenu({ toolbar, onPopupChange, ...actions }: PinOptionsMenuProps) {
  const element = useRef<HTMLDivElement>(null);
  useViewportClamp(element, true, 1, toolbar);
  useMenuKeys(element);
  const [isCopied, showCopied] = useBriefly<true>(COPIED_FOR);
  // Used for duplicating and reordering, which leave the pin in place and whose callbacks don't
  // touch the popup.
  const closeThen = (action: () => void) => () => {
    onPopupChange(null);
    action();
  };
  return (
    <div ref={element} role="menu" aria-label="Pin options" className={`${styles.popup} ${menu.menu}`}>
      <button
        type="button"
        role="menuitem"
        {...KEEPS_FOCUS}
        onClick={async () => {
          // The label changes only on success, for 2000 milliseconds; after a failure it stays
          // "Copy as PNG".
          if (await copyPinAsPng(toolbar.current)) showCopied(true);
        }}
      >
        <Copy /> {isCopied ? "Copied as PNG" : "Copy as PNG"}
      </button>
      <button type="button" role="menuitem" {...KEEPS_FOCUS} onClick={closeThen(actions.onDuplicate)}>
        <CopyPlus /> Duplicate
      </button>
      <button type="button" role="menuitem" {...KEEPS_FOCUS} onClick={closeThen(actions.onBringToFront)}>
        <BringToFront /> Bring to front
      </button>
      <button type="button" role="menuitem" {...KEEPS_FOCUS} onClick={closeThen(actions.onSendToBack)}>
        <SendToBack /> Send to back
      </button>
      <button type="button" role="menuitem" {...KEEPS_FOCUS} onClick={actions.onClear}>
        <ClearIcon color="#FFFFFF" /> Clear pin
      </button>
      <button type="button" role="menuitem" className={menu.danger} onClick={actions.onDelete}>
        <TrashIcon /> Delete pin
      </button>
    </div>
  );
}
