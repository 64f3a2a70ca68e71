/*
 * Connects the stored preferences and the sync session with the editor inside the window's frame.
 * The device name goes from the preferences into the session, and the name the session settles on
 * comes back and is stored. The session supplies the document and takes its changes, so the window
 * itself keeps only the preferences.
 */
import { useMemo, useState } from "react";
import { openWindowStorage } from "../../storage/keptStorage.js";
import { listConnectedDevices } from "../../sync/devices/listConnectedDevices.js";
import { useSyncSession } from "../../sync/session/useSyncSession.js";
import { DesktopWindowFrame } from "../frame/DesktopWindowFrame.js";
import {
  applyDesktopPreferencesPatch,
  type DesktopPreferences,
  loadDesktopPreferences,
  saveDesktopPreferences,
} from "../settings/preferences.js";
import { LivePinEditor } from "./LivePinEditor.js";

/** The main window: the live note, shared through the window's session. */
export function LivePinWindow() {
  // The function form reads the storage for the first state only, not on each render.
  const [preferences, setPreferences] = useState(() =>
    loadDesktopPreferences(openWindowStorage(), globalThis.nuvrelDesktopSettings?.deviceName),
  );
  // The changed preferences go both to the state, for this window, and to the storage, for the
  // next start.
  const changePreferences = (patch: Partial<DesktopPreferences>) => {
    const changed = applyDesktopPreferencesPatch(preferences, patch);
    setPreferences(changed);
    saveDesktopPreferences(openWindowStorage(), changed);
  };
  const session = useSyncSession({
    deviceName: preferences.deviceName,
    onCanonicalDeviceName(deviceName) {
      // Without the comparison, a name that is already in use would be stored and rendered again
      // each time it is reported.
      if (deviceName !== preferences.deviceName) changePreferences({ deviceName });
    },
  });
  const { group, peers, deviceId, status } = session;
  // The list stays the same object until one of the four inputs changes, so other renders don't
  // compute it anew.
  const devices = useMemo(
    () =>
      listConnectedDevices({
        group,
        peers,
        ownDeviceId: deviceId,
        isConnected: status === "connected",
        names: new Map(),
        known: [],
      }),
    [group, peers, deviceId, status],
  );
  return (
    <DesktopWindowFrame>
      <LivePinEditor
        code={session.code}
        clientId={session.clientId}
        deviceId={deviceId}
        assetToken={session.assetToken}
        document={session.document}
        autoClearPresentationDeadline={session.autoClearPresentationDeadline}
        devices={devices}
        peerConnecting={false}
        group={group}
        preferences={preferences}
        sandboxPairingRequired={session.sandboxPairingRequired}
        onDocumentChange={session.setDocument}
        onEditingChange={session.setEditing}
        onAutoDelete={session.requestAutoDelete}
        onArchiveDeletedNote={session.archiveDeletedNote}
        onPreferencesChange={changePreferences}
        onOpenPairingScreen={() => {}}
      />
    </DesktopWindowFrame>
  );
}
