/*
 * Shows the paired devices in a dialog that moves between a list, a rename form and a removal
 * prompt. One step value decides which of them is drawn and which row's menu is open, so two can't
 * be open together. Names, group and pending removals come from the props; the dialog reports the
 * user's choice through callbacks, returns to the list and shows the outcome when new props
 * arrive.
 */
import { MAX_GROUP_DEVICES, type PairingGroupState, uniqueDeviceDisplayNames } from "@vantorel/protocol";
import { Plus } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../controls/Button.js";
import { Dialog } from "../../controls/Dialog.js";
import { knownDeviceKey } from "../../sync/devices/knownDevices.js";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import styles from "./ConnectedDevicesDialog.module.css";
import { DeviceRow } from "./DeviceRow.js";
import { RemoveDevice } from "./RemoveDevice.js";
import { RenameDevice } from "./RenameDevice.js";

export interface ConnectedDevicesDialogProps {
  devices: readonly ConnectedDevice[];
  /**
   * Its member count, not the length of `devices`, decides whether another device fits.
   */
  group: Pick<PairingGroupState, "members">;
  /** This desktop. */
  deviceId: string;
  deviceName: string;
  /**
   * Shown as an alert below the list; null or an empty string shows nothing.
   */
  operationError: string | null;
  /** Keys of the devices that wait for their removal. */
  pendingRemovalIds: readonly string[];
  onClose: () => void;
  onRename: (device: ConnectedDevice, name: string) => void;
  onRenameThisDevice: (name: string) => void;
  onDelete: (device: ConnectedDevice) => void;
  onAddDevice: () => void;
}

/** Null stands for this desktop. */
type Step =
  | { kind: "list"; menuOf?: string | undefined }
  | { kind: "rename"; device: ConnectedDevice | null }
  | { kind: "remove"; device: ConnectedDevice };

/**
 * Has no menuOf, so going back to it also closes an open menu.
 */
const LIST: Step = { kind: "list" };
const TITLES = { list: "Connected devices", rename: "Rename device", remove: "Remove device" };

/** The group's devices, which can be named, removed and joined by others. */
export function ConnectedDevicesDialog(props: ConnectedDevicesDialogProps) {
  const { devices, deviceId, deviceName, onClose } = props;
  const { members } = props.group;
  const [step, setStep] = useState<Step>(LIST);
  const backToList = () => setStep(LIST);

  // Escape undoes one level at a time: a form or an open menu gives way to the bare list, and the
  // next press closes the dialog. Presses that end an input method's composition, or that were
  // already handled, are left alone.
  const closeFirst = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
    // Marks the key as handled for later listeners that check defaultPrevented, as this one does.
    event.preventDefault();
    if (step.kind !== "list" || step.menuOf !== undefined) backToList();
    else onClose();
  });
  // Subscribes once; the effect event still sees the step and onClose of the latest render.
  useEffect(() => {
    const listen = (event: KeyboardEvent) => closeFirst(event);
    // Before the window behind, which would close the whole dialog.
    window.addEventListener("keydown", listen, { capture: true });
    return () => window.removeEventListener("keydown", listen, { capture: true });
  }, []);

  const names = listDisplayNames(props);
  // This desktop has a row of its own at the top, without a remove action, so it is left out here.
  const others = devices.filter((device) => knownDeviceKey(device) !== deviceId);
  const isRemoving = (device: ConnectedDevice) => props.pendingRemovalIds.includes(knownDeviceKey(device));
  // What a row and the removal prompt show of a device. A pending removal outranks the connection:
  // a live device that is being removed reads "Removing…", not "Online".
  const describe = (device: ConnectedDevice) => ({
    kind: device.deviceKind,
    name: names.get(knownDeviceKey(device)) ?? device.deviceName,
    isLive: device.isLive,
    status: isRemoving(device) ? "Removing…" : device.isLive ? "Online" : "Offline",
  });
  // The key of the open menu is part of the list step, so opening one row's menu closes another's.
  // The last row opens its menu upwards.
  const menuFor = (key: string, isLast: boolean) => ({
    isOpen: step.kind === "list" && step.menuOf === key,
    opensUpwards: isLast,
    onToggle: (isOpen: boolean) => setStep(isOpen ? { kind: "list", menuOf: key } : LIST),
  });
  // Uses >= so that a group above the limit counts as full too.
  const isFull = members.length >= MAX_GROUP_DEVICES;

  return (
    <Dialog
      title={TITLES[step.kind]}
      closeLabel="Close connected devices"
      back={step.kind === "list" ? undefined : { label: "Back to connected devices", onBack: backToList }}
      onClose={onClose}
    >
      {step.kind === "list" && (
        <>
          <p>
            {members.length} of {MAX_GROUP_DEVICES} devices
          </p>
          <div className={styles.group}>
            <DeviceRow
              kind="desktop"
              name={names.get(deviceId) ?? deviceName}
              isLive
              status="This device"
              menu={{
                ...menuFor(deviceId, false),
                // Null sends the new name to onRenameThisDevice instead of onRename.
                onRename: () => setStep({ kind: "rename", device: null }),
              }}
            />
            {others.map((device, index) => (
              <DeviceRow
                key={knownDeviceKey(device)}
                {...describe(device)}
                menu={{
                  ...menuFor(knownDeviceKey(device), index === others.length - 1),
                  onRename: () => setStep({ kind: "rename", device }),
                  onRemove: () => setStep({ kind: "remove", device }),
                  isRemoving: isRemoving(device),
                }}
              />
            ))}
          </div>
          {props.operationError && (
            <div role="alert" className={styles.error}>
              <strong>Device removal</strong>
              {props.operationError}
            </div>
          )}
          {members.length <= 1 && <p className={styles.note}>Pair another device to share your Pins.</p>}
          {isFull && (
            <p className={styles.note}>
              All {MAX_GROUP_DEVICES} spaces are in use. Remove a device to pair another.
            </p>
          )}
          <Button
            className={styles.add}
            disabled={isFull}
            onClick={() => {
              // Closes this dialog before the pairing is asked for.
              onClose();
              props.onAddDevice();
            }}
          >
            <Plus size={18} />
            {isFull ? "Device limit reached" : "Add device"}
          </Button>
        </>
      )}
      {step.kind === "rename" && (
        <RenameDevice
          name={step.device?.deviceName ?? deviceName}
          onCancel={backToList}
          onSave={(name) => {
            // The form starts from the device's own name, not from the display name made unique
            // for the list.
            if (step.device) props.onRename(step.device, name);
            else props.onRenameThisDevice(name);
            backToList();
          }}
        />
      )}
      {step.kind === "remove" && (
        <RemoveDevice
          device={describe(step.device)}
          isRemoving={isRemoving(step.device)}
          onCancel={backToList}
          onRemove={() => {
            props.onDelete(step.device);
            // Returns without waiting for the removal; the row shows it for as long as the
            // device's key is in pendingRemovalIds.
            backToList();
          }}
        />
      )}
    </Dialog>
  );
}

/** Of devices with the same name, the one that was paired first has it alone. */
function listDisplayNames({
  devices,
  group,
  deviceId,
  deviceName,
}: ConnectedDevicesDialogProps): Map<string, string> {
  // The freshest name wins: this desktop's own from the props, another's from `devices`, and the
  // name stored in the group where neither is there.
  const members = group.members.map((member) => {
    const device = devices.find((other) => other.deviceId === member.deviceId);
    const name = member.deviceId === deviceId ? deviceName : device?.deviceName;
    return { ...member, deviceName: name ?? member.deviceName };
  });
  // Devices that are not in the group have no pairing time, so they get one later than any real
  // one and yield a shared name to members. The index keeps their order: of two devices, the first
  // gets the maximum minus 2, the second the maximum minus 1, both still exact integers.
  const strangers = devices
    .map((device, index) => ({
      deviceId: knownDeviceKey(device),
      deviceName: device.deviceName,
      pairedAt: Number.MAX_SAFE_INTEGER - devices.length + index,
    }))
    .filter((device) => !members.some((member) => member.deviceId === device.deviceId));
  // The map is read by device key, which is why strangers carry knownDeviceKey as their id.
  return uniqueDeviceDisplayNames([...members, ...strangers]);
}
