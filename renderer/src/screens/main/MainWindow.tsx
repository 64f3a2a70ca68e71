/*
 * Chooses between the sign of an approved connection, the pairing screen and the note editor, and
 * supplies them with what they show. `usePairing` yields both the session and the screen; the
 * session's document and setter go down to `LivePinEditor`, whose changes come back through that
 * setter. State that has to outlast the editor is held here, because the other two screens unmount
 * it. Without other devices, the editor gets a group and device list cut down to this one.
 */
import type { PairingGroupState } from "@vantorel/protocol";
import { lazy, Suspense, useEffect, useRef, useState } from "react";
import { knownDeviceKey } from "../../sync/devices/knownDevices.js";
import { DesktopWindowFrame } from "../frame/DesktopWindowFrame.js";
import { LivePinEditor } from "../live/LivePinEditor.js";
import type { LeftNote } from "../live/useLeftNote.js";
import { PairingScreen } from "../pairing/PairingScreen.js";
import { SuccessSign } from "./SuccessSign.js";
import { usePairing } from "./usePairing.js";
import { usePreferences } from "./usePreferences.js";
import { useReturnHome } from "./useReturnHome.js";

// Nobody needs it to write.
const loadDevicesDialog = () => import("../devices/ConnectedDevicesDialog.js");
/**
 * Uses the same import as the idle loading below, so the module is fetched once, whichever comes
 * first.
 */
const ConnectedDevicesDialog = lazy(() =>
  loadDevicesDialog().then((module) => ({ default: module.ConnectedDevicesDialog })),
);

const LEFT_NOTE_SAVED = "Your last note is on the pin board.";

/** The first window: the live note, or the way to other devices. */
export function MainWindow() {
  const [preferences, changePreferences] = usePreferences();
  const pairing = usePairing(preferences.deviceName, (deviceName) => changePreferences({ deviceName }));
  const { session, screen } = pairing;
  const { deviceId, document, setDocument } = session;
  // Held here and not in the editor, so that what it refers to is still there when the editor
  // comes back from the pairing screen.
  const left = useRef<LeftNote>(null);
  const [isLeftNoteSaved, setLeftNoteSaved] = useState(false);
  // Set while rendering, so the notice is gone before a render with it reaches the screen. The
  // check of `isLeftNoteSaved` ends the repetition.
  if (isLeftNoteSaved && session.isWriting) setLeftNoteSaved(false);

  useReturnHome(document, session.isWriting, () => {
    setDocument((current) => ({ ...current, active: current.live }));
  });

  // Has to stay above the returns below, as do all hooks here: their number must not depend on the
  // screen.
  useEffect(() => {
    const idle = requestIdleCallback(() => void loadDevicesDialog());
    return () => cancelIdleCallback(idle);
  }, []);

  if (screen === "approved")
    return (
      <DesktopWindowFrame>
        <SuccessSign label="Connection approved" />
      </DesktopWindowFrame>
    );
  // What is left here is "initial" or "add-device", and either one is the variant of the pairing
  // screen.
  if (screen !== "editor")
    return (
      <DesktopWindowFrame>
        <PairingScreen {...pairing.screenProps} variant={screen} />
      </DesktopWindowFrame>
    );

  const group = pairing.isLocalOnly
    ? keepThisDevice(session.group, deviceId, preferences.deviceName)
    : session.group;
  // Emptied along with the group, so that the editor and the devices dialog agree that nobody else
  // is there.
  const devices = pairing.isLocalOnly ? [] : session.connectedDevices;
  return (
    <DesktopWindowFrame
      notice={pairing.notice ?? (isLeftNoteSaved ? LEFT_NOTE_SAVED : null)}
      finish={session.finishSending}
    >
      <LivePinEditor
        code={session.code}
        clientId={session.clientId}
        deviceId={deviceId}
        assetToken={session.assetToken}
        document={document}
        left={left}
        onLeftNoteSaved={() => setLeftNoteSaved(true)}
        renamedNotes={session.renamedNotes}
        keptTexts={session.keptTexts}
        deletedNotes={session}
        autoClearPresentationDeadline={session.autoClearPresentationDeadline}
        devices={devices}
        peerConnecting={pairing.isConnecting}
        isBehind={session.isBehind}
        group={group}
        preferences={preferences}
        sandboxPairingRequired={session.sandboxPairingRequired}
        onDocumentChange={setDocument}
        onEditingChange={session.setEditing}
        onAutoDelete={session.requestAutoDelete}
        onPreferencesChange={changePreferences}
        onOpenPairingScreen={pairing.openAddDevice}
        renderDevices={(actions) => (
          <Suspense>
            <ConnectedDevicesDialog
              {...actions}
              devices={devices}
              group={group}
              deviceId={deviceId}
              deviceName={preferences.deviceName}
              operationError={session.deviceRemovalError}
              pendingRemovalIds={session.pendingDeviceRemovalIds}
              onRename={session.renameDevice}
              onRenameThisDevice={(deviceName) => changePreferences({ deviceName })}
              onDelete={(device) => session.removeDevice(knownDeviceKey(device))}
            />
          </Suspense>
        )}
      />
      {pairing.isComplete && <SuccessSign label="Pairing complete" />}
    </DesktopWindowFrame>
  );
}

/** Who goes on without other devices sees none. */
function keepThisDevice(group: PairingGroupState, deviceId: string, deviceName: string): PairingGroupState {
  const known = group.members.find((member) => member.deviceId === deviceId);
  // A group that doesn't list this device still yields one member, with 0 as its pairing time.
  const member = known ?? { deviceId, deviceKind: "desktop", pairedAt: 0 };
  // The name from the preferences replaces the one in the group. Of three members, this one among
  // them, one is left with its own `pairedAt` and that name; `group` itself isn't changed.
  return { ...group, members: [{ ...member, deviceName }] };
}
