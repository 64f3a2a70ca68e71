import type { KeptTexts, LiveDocument, PairingGroupState } from "@vantorel/protocol";
import type { ReactNode, RefObject } from "react";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import type { DeletedNotes } from "../content/changeDeletedNote.js";
import type { DocumentChange } from "../content/noteChanges.js";
import type { DesktopPreferences } from "../settings/preferences.js";
import type { ReportEditing } from "./useEditingReports.js";
import type { LeftNote } from "./useLeftNote.js";

/** What the main window gives to the screen of the live note, most of it from its session. */
export interface LivePinEditorProps {
  code: string;
  clientId: string;
  deviceId: string;
  assetToken: string | null;
  document: LiveDocument;
  /** Outlasts the screen, which fills it when it goes. */
  left: RefObject<LeftNote | null>;
  /** The note that was open before another screen is on the board by now, and another one is open. */
  onLeftNoteSaved: () => void;
  /** Former ids of notes, with the present ones. */
  renamedNotes?: ReadonlyMap<string, string>;
  /** What the document has of the texts that stood there before, where comparing can't tell. */
  keptTexts?: KeptTexts;
  deletedNotes: DeletedNotes;
  /** When the note will be cleared, by this computer's clock. */
  autoClearPresentationDeadline: number | null;
  devices: readonly ConnectedDevice[];
  /** A device is on its way. */
  peerConnecting: boolean;
  /** What was written a moment ago is still on its way. */
  isBehind?: boolean;
  group: PairingGroupState;
  preferences: DesktopPreferences;
  /** Another device can't be added before this one is paired anew, so the group's limit doesn't count. */
  sandboxPairingRequired?: boolean;
  /** Returns the document after the change; the same one when it was refused. */
  onDocumentChange: (change: DocumentChange) => LiveDocument;
  onEditingChange: ReportEditing;
  onAutoDelete: (deadline: number) => void;
  onPreferencesChange: (patch: Partial<DesktopPreferences>) => void;
  onOpenPairingScreen: () => void;
  /** The list of connected devices; without it the window offers none. */
  renderDevices?: (actions: { onClose: () => void; onAddDevice: () => void }) => ReactNode;
}
