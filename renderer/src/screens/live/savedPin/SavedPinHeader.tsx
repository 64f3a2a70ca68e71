/*
 * Draws the bar over an open saved pin: the way home, a label about saving and a menu of actions.
 * Whether the menu is open is the parent's state; the buttons here ask for a change through
 * onMenuChange, and the menu is mounted just while isMenuOpen is true. The label saves nothing
 * itself: it follows changes of the note's updatedAt.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { useEffect, useRef } from "react";
import { IconButton } from "../../../controls/IconButton.js";
import menus from "../../../controls/menu.module.css";
import { useBriefly } from "../../../controls/useBriefly.js";
import { useMenuKeys } from "../../../controls/useMenuKeys.js";
import { ClearIcon, HomeIcon, InfoIcon, MoreIcon, TrashIcon } from "../../../editors/icons/icons.js";
import header from "../LiveHeader.module.css";
import styles from "./SavedPinHeader.module.css";

export interface SavedPinHeaderProps {
  note: NuvrelNote;
  isMenuOpen: boolean;
  onMenuChange: (isOpen: boolean) => void;
  onReturnHome: () => void;
  onShowInfo: () => void;
  onClear: () => void;
  onDelete: () => void;
}

/** Stands over a saved pin that is open in this window: others have saved the note in the middle of a sentence. */
export function SavedPinHeader({ note, isMenuOpen, onMenuChange, ...actions }: SavedPinHeaderProps) {
  const isSaving = useRecentChange(note);
  return (
    <header className={header.header}>
      <IconButton label="Return home" className={header.tool} onClick={actions.onReturnHome}>
        <HomeIcon />
      </IconButton>
      <h1 className={styles.title}>
        Edit Pin
        <small>{isSaving ? "Autosaving..." : "Autosaved"}</small>
      </h1>
      <IconButton
        label="Pin options"
        className={header.tool}
        aria-expanded={isMenuOpen}
        onClick={() => onMenuChange(!isMenuOpen)}
      >
        <MoreIcon />
      </IconButton>
      {isMenuOpen && (
        <>
          <button
            type="button"
            aria-label="Close pin options"
            className={styles.dismiss}
            onClick={() => onMenuChange(false)}
          />
          <OptionsMenu {...actions} onClose={() => onMenuChange(false)} />
        </>
      )}
    </header>
  );
}

type OptionsMenuProps = Pick<SavedPinHeaderProps, "onShowInfo" | "onClear" | "onDelete"> & {
  onClose: () => void;
};

function OptionsMenu({ onShowInfo, onClear, onDelete, onClose }: OptionsMenuProps) {
  const element = useRef<HTMLDivElement>(null);
  useMenuKeys(element);
  // Wraps an action for a menu item. The request to close goes out first, so it is made even when
  // the action throws.
  const choose = (action: () => void) => () => {
    onClose();
    action();
  };
  return (
    <div ref={element} role="menu" aria-label="Pin options" className={`${menus.menu} ${styles.menu}`}>
      <button type="button" role="menuitem" onClick={choose(onShowInfo)}>
        <InfoIcon /> Pin info
      </button>
      <button type="button" role="menuitem" onClick={choose(onClear)}>
        <ClearIcon color="#FFFFFF" /> Clear pin
      </button>
      <button type="button" role="menuitem" className={menus.danger} onClick={choose(onDelete)}>
        <TrashIcon /> Delete
      </button>
    </div>
  );
}

/** Milliseconds after a change in which the pin counts as being saved. */
const SAVING_SHOWN_FOR = 1000;

/**
 * Compares the note with the one seen by the previous effect. The same id with updatedAt going
 * from 100 to 200 counts as a change; a switch to another pin doesn't, whatever its time, and
 * neither does the first render, where both are equal.
 */
function useRecentChange({ id, updatedAt }: NuvrelNote): boolean {
  const [isRecent, showRecent] = useBriefly<true>(SAVING_SHOWN_FOR);
  const seen = useRef({ id, updatedAt });
  useEffect(() => {
    const isChanged = seen.current.id === id && seen.current.updatedAt !== updatedAt;
    seen.current = { id, updatedAt };
    // Null means that nothing was saved just now. A plain false would pass the test against null
    // below and show "Autosaving..." for an unchanged pin.
    showRecent(isChanged || null);
  }, [id, updatedAt, showRecent]);
  return isRecent !== null;
}
