/*
 * Shows the device in question, without its menu, above the two answers. Nothing is removed here:
 * both answers go to the caller, which reports back through isRemoving.
 */
import { Button } from "../../controls/Button.js";
import styles from "./ConnectedDevicesDialog.module.css";
import { type DeviceDescription, DeviceRow } from "./DeviceRow.js";

export interface RemoveDeviceProps {
  device: DeviceDescription;
  /**
   * Disables only the confirming button. "Keep device" can still be pressed during a removal.
   */
  isRemoving: boolean;
  onCancel: () => void;
  onRemove: () => void;
}

/** Asks once more, as the device has to be paired anew afterwards. */
export const RemoveDevice = ({ device, isRemoving, onCancel, onRemove }: RemoveDeviceProps) => (
  <div className={styles.step}>
    <div className={styles.group}>
      <DeviceRow {...device} />
    </div>
    <p>Pair this device again to reconnect.</p>
    <div className={styles.answers}>
      <Button onClick={onCancel}>Keep device</Button>
      <Button look="primary" disabled={isRemoving} onClick={onRemove}>
        Remove device
      </Button>
    </div>
  </div>
);
