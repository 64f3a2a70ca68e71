/*
 * Draws one device with its icon, name and status, plus a menu of options when the caller passes
 * one. Whether that menu is open is kept by the caller: the button and a press outside only ask
 * for a change through onToggle, and the row is drawn again with the new isOpen. The menu's
 * listeners live as long as the open menu is mounted.
 */
import type { DeviceKind } from "@vantorel/protocol";
import { Ellipsis, Monitor, Pencil, Smartphone } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { IconButton } from "../../controls/IconButton.js";
import menus from "../../controls/menu.module.css";
import { useMenuKeys } from "../../controls/useMenuKeys.js";
import { TrashIcon } from "../../editors/icons/icons.js";
import styles from "./ConnectedDevicesDialog.module.css";

export interface DeviceDescription {
  kind: DeviceKind;
  name: string;
  isLive: boolean;
  status: string;
}

interface DeviceMenu {
  isOpen: boolean;
  /** There is no room below the last row. */
  opensUpwards: boolean;
  onToggle: (isOpen: boolean) => void;
  onRename: () => void;
  /**
   * Left out, the menu has no entry for removing. While isRemoving is true that entry is disabled,
   * so a second click can't start another removal.
   */
  onRemove?: () => void;
  isRemoving?: boolean;
}

export function DeviceRow({ kind, name, isLive, status, menu }: DeviceDescription & { menu?: DeviceMenu }) {
  const Icon = kind === "desktop" ? Monitor : Smartphone;
  return (
    <div className={styles.device}>
      <Icon size={24} />
      <div className={styles.description}>
        <div className={styles.name}>{name}</div>
        <div className={styles.status}>
          <i className={isLive ? styles.live : ""} />
          {status}
        </div>
      </div>
      {menu && (
        <IconButton
          label={`Options for ${name}`}
          aria-expanded={menu.isOpen}
          className={styles.options}
          onClick={() => menu.onToggle(!menu.isOpen)}
        >
          <Ellipsis size={20} />
        </IconButton>
      )}
      {menu?.isOpen && <OpenMenu {...menu} />}
    </div>
  );
}

function OpenMenu({ opensUpwards, isRemoving, onToggle, onRename, onRemove }: DeviceMenu) {
  const element = useRef<HTMLDivElement>(null);
  useMenuKeys(element);
  // If a press on the expanded button closed the menu here, the click that follows would find
  // isOpen false and open it again.
  const closeFromOutside = useEffectEvent(({ target }: Event) => {
    // Its own button closes it as well.
    if (!(target as Element).closest("[role=menu], [aria-expanded=true]")) onToggle(false);
  });
  // Listens once per opening, while the effect event still calls the latest onToggle. Capturing
  // lets the document see the press before an element below can stop it, and removal needs the
  // same capture flag to find the listener.
  useEffect(() => {
    const listen = (event: Event) => closeFromOutside(event);
    document.addEventListener("pointerdown", listen, { capture: true });
    return () => document.removeEventListener("pointerdown", listen, { capture: true });
  }, []);
  return (
    <div
      ref={element}
      role="menu"
      className={`${menus.menu} ${styles.menu} ${opensUpwards ? styles.upwards : ""}`}
    >
      <button type="button" role="menuitem" onClick={onRename}>
        <Pencil size={18} />
        Rename
      </button>
      {onRemove && (
        <button
          type="button"
          role="menuitem"
          className={menus.danger}
          disabled={isRemoving}
          aria-busy={isRemoving}
          onClick={onRemove}
        >
          <TrashIcon width={18} height={18} />
          {isRemoving ? "Removing…" : "Remove"}
        </button>
      )}
    </div>
  );
}
