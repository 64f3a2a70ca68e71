/*
 * Puts the settings panel, the overlays that are dialogs and the error message over the live note.
 * Which overlay is open is the editor's state: everything here changes it through onOverlayChange,
 * so opening one replaces another. Settings and errors have their own state and can show beside an
 * overlay. The other two overlay values, "pinOptions" and "palette", are drawn elsewhere.
 */
import { MAX_GROUP_DEVICES } from "@vantorel/protocol";
import { DeviceLimitDialog } from "../notices/DeviceLimitDialog.js";
import { ErrorMessage } from "../notices/ErrorMessage.js";
import { SettingsPanel } from "../settings/SettingsPanel.js";
import type { LivePinEditorProps } from "./LivePinEditorProps.js";
import { PinInfoDialog } from "./savedPin/PinInfoDialog.js";
import type { Settings } from "./useSettings.js";

/** What covers the note or lies on it, one at a time. Messages and settings come on top. */
export type Overlay = "devices" | "deviceLimit" | "pinInfo" | "pinOptions" | "palette";

export interface LivePinDialogsProps {
  editor: LivePinEditorProps;
  overlay: Overlay | null;
  settings: Settings;
  error: string | null;
  autoClearSeconds: number;
  onAutoClearChange: (seconds: number) => void;
  onOverlayChange: (overlay: Overlay | null) => void;
  onErrorRead: () => void;
}

/** The settings, the list of devices and the messages of the live note's window. */
export function LivePinDialogs({ editor, overlay, settings, error, ...props }: LivePinDialogsProps) {
  const { group, document, sandboxPairingRequired } = editor;
  const close = () => props.onOverlayChange(null);
  // Stays undefined when the editor has no list to render, so callers can tell that there is
  // nothing to open.
  const openDevices = editor.renderDevices && (() => props.onOverlayChange("devices"));
  const addDevice = () => {
    // With a limit of 5, a group of 4 goes on to pairing and a group of 5 gets the limit dialog.
    // When this device has to be paired anew, the count is ignored.
    const isFull = group.members.length >= MAX_GROUP_DEVICES && !sandboxPairingRequired;
    // Either way the list of devices closes: the limit dialog takes its place, or the overlay is
    // cleared before pairing opens.
    props.onOverlayChange(isFull ? "deviceLimit" : null);
    if (!isFull) editor.onOpenPairingScreen();
  };
  return (
    <>
      {settings.isOpen && (
        <SettingsPanel
          visible={settings.isVisible}
          preferences={editor.preferences}
          devices={editor.devices}
          group={group}
          autoClearSeconds={props.autoClearSeconds}
          onBack={settings.close}
          onOpenDevices={openDevices ?? (() => {})}
          onAutoClearChange={props.onAutoClearChange}
          onPreferencesChange={editor.onPreferencesChange}
        />
      )}
      {overlay === "pinInfo" && <PinInfoDialog note={document.active} onClose={close} />}
      {overlay === "devices" && editor.renderDevices?.({ onClose: close, onAddDevice: addDevice })}
      {overlay === "deviceLimit" && (
        <DeviceLimitDialog
          deviceCount={group.members.length}
          deviceLimit={MAX_GROUP_DEVICES}
          onClose={close}
          onManageDevices={openDevices}
        />
      )}
      {error !== null && <ErrorMessage message={error} onClose={props.onErrorRead} />}
    </>
  );
}
