import type { DeviceKind } from "@vantorel/protocol";
import { Ellipsis, Monitor, Pencil, Smartphone } from "lucide-react";
import { IconButton } from "../../controls/IconButton.js";
import menus from "../../controls/menu.module.css";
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
      {menu?.isOpen && (
        <div
          role="menu"
          className={`${menus.menu} ${styles.menu} ${menu.opensUpwards ? styles.upwards : ""}`}
        >
          <button type="button" role="menuitem" onClick={menu.onRename}>
            <Pencil size={18} />
            Rename
          </button>
          {menu.onRemove && (
            <button
              type="button"
              role="menuitem"
              className={menus.danger}
              disabled={menu.isRemoving}
              aria-busy={menu.isRemoving}
              onClick={menu.onRemove}
            >
              <TrashIcon width={18} height={18} />
              {menu.isRemoving ? "Removing…" : "Remove"}
            </button>
          )}
        </div>
      )}
    </div>
  );
}
