import { windowMedia } from "../../media/index.js";
import { createWindowEnvironment } from "../../sync/session/environment.js";
import { useSyncSession } from "../../sync/session/useSyncSession.js";
import { DesktopWindowFrame } from "../frame/DesktopWindowFrame.js";
import { LivePinEditor } from "./LivePinEditor.js";

/** The main window: the live note, shared through the window's session. */
export function LivePinWindow() {
  const deviceName = globalThis.nuvrelDesktopSettings?.deviceName ?? "Windows PC";
  const session = useSyncSession({ deviceName }, () => createWindowEnvironment(windowMedia));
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
