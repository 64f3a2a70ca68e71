import { useSyncSession } from "../../sync/session/useSyncSession.js";
import { DesktopWindowFrame } from "../frame/DesktopWindowFrame.js";
import { LivePinEditor } from "./LivePinEditor.js";

/** The main window: the live note, shared through the window's session. */
export function LivePinWindow() {
  const session = useSyncSession({
    deviceName: globalThis.nuvrelDesktopSettings?.deviceName ?? "Windows PC",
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
        onDocumentChange={session.setDocument}
        onEditingChange={session.setEditing}
        onAutoDelete={session.requestAutoDelete}
      />
    </DesktopWindowFrame>
  );
}
