import { useState } from "react";
import { openWindowStorage } from "../../storage/keptStorage.js";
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
  const [preferences, setPreferences] = useState(() =>
    loadDesktopPreferences(openWindowStorage(), globalThis.nuvrelDesktopSettings?.deviceName),
  );
  const changePreferences = (patch: Partial<DesktopPreferences>) => {
    const changed = applyDesktopPreferencesPatch(preferences, patch);
    setPreferences(changed);
    saveDesktopPreferences(openWindowStorage(), changed);
  };
  const session = useSyncSession({
    deviceName: preferences.deviceName,
    onCanonicalDeviceName(deviceName) {
      if (deviceName !== preferences.deviceName) changePreferences({ deviceName });
    },
  });
  return (
    <DesktopWindowFrame>
      <LivePinEditor
        code={session.code}
        clientId={session.clientId}
        deviceId={session.deviceId}
        assetToken={session.assetToken}
        document={session.document}
        autoClearPresentationDeadline={session.autoClearPresentationDeadline}
        devices={session.connectedDevices}
        peerConnecting={false}
        group={session.group}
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
