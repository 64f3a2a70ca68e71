/*
 * Shows how many of the group's device slots are taken, as a sentence, a meter and a count, with
 * one button to manage devices and one to leave. It holds no state: the numbers and both ways out
 * come from the caller.
 */
import { MonitorSmartphone } from "lucide-react";
import { Button } from "../../controls/Button.js";
import { Dialog } from "../../controls/Dialog.js";
import styles from "./notices.module.css";

export interface DeviceLimitDialogProps {
  deviceCount: number;
  deviceLimit: number;
  onClose: () => void;
  /**
   * When absent, the primary button still shows but calls `onClose`.
   */
  onManageDevices?: (() => void) | undefined;
}

/** The group is full: another device can come only when one of them goes. */
export function DeviceLimitDialog({ deviceCount, deviceLimit, ...props }: DeviceLimitDialogProps) {
  // With 5 and 5 the meter is labelled "5 of 5 devices used" and the line below reads "5 of 5
  // devices". A limit of 0 still gives the meter a maximum of 1, so its range is never empty.
  const count = `${deviceCount} of ${deviceLimit} devices`;
  return (
    <Dialog
      title="Device limit reached"
      closeLabel="Close device limit message"
      className={styles.limit}
      heading={
        <>
          <span className={styles.disc}>
            <MonitorSmartphone size={30} />
          </span>
          <span className={styles.small}>Device limit</span>
        </>
      }
      onClose={props.onClose}
    >
      <p>All {deviceLimit} device slots are used. Remove one to add another.</p>
      <meter
        aria-label={`${count} used`}
        max={Math.max(1, deviceLimit)}
        value={deviceCount}
        className={styles.meter}
      />
      <span className={styles.small}>{count}</span>
      <Button look="primary" className={styles.manage} onClick={props.onManageDevices ?? props.onClose}>
        Manage devices
      </Button>
      <Button look="quiet" onClick={props.onClose}>
        Not now
      </Button>
    </Dialog>
  );
}
