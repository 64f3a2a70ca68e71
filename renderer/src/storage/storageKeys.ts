/**
 * Every key of the windows' storage, and who writes it. Codes are six-digit room codes. A client id is this desktop's
 * device id for the main window, and an id of its own for the pin board.
 */

/** Every key begins with it. */
export const STORED_KEYS_PREFIX = "nuvrel.";
/** When something was written last, to tell whether the main process has newer records. Written by both windows. */
export const STORED_AT_KEY = "nuvrel.storedAt";
/** Lock of the page that is just opening the storage. */
export const STORAGE_OPENING_LOCK = "nuvrel.storageOpening";
/** Lock that all pages share which have opened it. */
export const STORAGE_OPEN_LOCK = "nuvrel.storageOpen";

export const roomClientKey = (prefix: string, code: string, clientId: string): string =>
  `${prefix}.${code}.${clientId}`;

/** A record of which each window has its own. */
export type StorageOwner = "main" | "board";

/** The main window's queue lies under the key that had both windows' commands in earlier versions. */
const queueKey = (prefix: string, code: string, owner: StorageOwner): string =>
  owner === "main" ? `${prefix}.${code}` : `${prefix}.${code}.board`;

// Which room and who.

/** The room code that both windows use. Written by the main window. */
export const PAIRING_CODE_KEY = "nuvrel.desktopPairingCode";
/** This desktop's device id, which is the main window's client id. Made by whichever window is first. */
export const DEVICE_ID_KEY = "nuvrel.desktopDeviceId";
/** The pin board's client id. Made by whichever window is first. */
export const PIN_BOARD_CLIENT_ID_KEY = "nuvrel.desktopPinBoardDeviceId";
/** Earlier versions kept the desktop's identity here in plain text; it is handed over once and removed. */
export const LEGACY_DEVICE_CREDENTIAL_KEY = "nuvrel.desktopDeviceCredential";
export const LEGACY_AUXILIARY_TOKEN_KEY = "nuvrel.desktopAuxiliaryToken";

// The document, each window its own.

export const documentJournalKey = (code: string, clientId: string): string =>
  roomClientKey("nuvrel.documentJournal", code, clientId);
/** The start of the keys under which the saved pins of all journals lie, and their long notes. */
export const DOCUMENT_PINS_PREFIX = "nuvrel.documentPins.";
/** The same for one journal. */
export const pinsKeyPrefix = (journalKey: string): string =>
  `${journalKey.replace("nuvrel.documentJournal.", DOCUMENT_PINS_PREFIX)}.`;
/** What the journal replaced; read once. */
export const legacyDocumentCacheKey = (code: string, clientId: string): string =>
  roomClientKey("nuvrel.documentCache", code, clientId);
export const legacyDocumentOutboxKey = (code: string, clientId: string): string =>
  roomClientKey("nuvrel.documentOutbox", code, clientId);
/** Broadcast channel between the windows. */
export const DOCUMENT_JOURNAL_CHANNEL = "nuvrel.documentJournal.v1";
/** Lock of the page that speaks to the relay as the pin board. */
export const PIN_BOARD_LOCK = "nuvrel.pinBoard";
/** Lock of the main window while it lives; without one, of the pin board that finishes for it. */
export const MAIN_WINDOW_LOCK = "nuvrel.mainWindow";

// Commands for the history that no answer has confirmed, each window its own.

export const historyArchiveOutboxKey = (code: string, owner: StorageOwner = "main"): string =>
  queueKey("nuvrel.historyArchiveOutbox", code, owner);
export const historyDeleteOutboxKey = (code: string, owner: StorageOwner = "main"): string =>
  queueKey("nuvrel.historyDeleteOutbox", code, owner);
/** The relay's history as it came last. Written by the main window. */
export const relayHistoryKey = (code: string): string => `nuvrel.relayHistory.${code}`;

// The group and its devices. Written by the main window.

export const pairingGroupKey = (code: string): string => `nuvrel.pairingGroup.v1.${code}`;
export const deviceRemovalOutboxKey = (code: string): string => `nuvrel.deviceRemovalOutbox.${code}`;
export const deviceRenameOutboxKey = (code: string): string => `nuvrel.deviceRenameOutbox.${code}`;
/** Devices that this desktop removed. */
export const REVOKED_DEVICE_IDS_KEY = "nuvrel.revokedDeviceIds";
/** Devices that this desktop has seen. */
export const PAIRED_DEVICES_KEY = "nuvrel.pairedDevices";
/** "true" while this desktop has paired devices. */
export const HAS_PAIRED_DEVICE_KEY = "nuvrel.hasPairedDevice";

// Moving to another room. Written by the main window.

export const ROOM_RELOCATION_CLEANUP_KEY = "nuvrel.desktopRoomRelocationCleanup.v1";
export const STANDALONE_ROOM_KEY = "nuvrel.desktopStandaloneRoom.v1";
/** How ids in a window's records of the room must change. The main window writes it for both, each removes its own. */
export const sandboxDocumentImportPendingKey = (code: string, owner: StorageOwner): string =>
  queueKey("nuvrel.sandboxDocumentImportPending", code, owner);

// The pin board's layout. Written by the pin board, and by a move to another room.

export type PinBoardPositionsVersion = 1 | 2 | 3 | 4;
/** Versions before the fourth are read once. */
export const pinBoardPositionsKey = (code: string, version: PinBoardPositionsVersion = 4): string =>
  `nuvrel.pinBoardPositions.v${version}.${code}`;
/** Whether the user has arranged the pins. */
export const pinBoardManualKey = (code: string, version: PinBoardPositionsVersion = 4): string =>
  `${pinBoardPositionsKey(code, version)}.manual`;
export const pinBoardSizesKey = (code: string): string => `nuvrel.pinBoardSizes.v2.${code}`;
export const pinBoardOrderKey = (code: string): string => `nuvrel.pinBoardOrder.v1.${code}`;
export const pinBoardViewportKey = (code: string): string => `nuvrel.pinBoardViewport.v4.${code}`;

// What the user prefers, and small signals.

/** The interval that was chosen last, in seconds. */
export const AUTO_CLEAR_SECONDS_KEY = "nuvrel.autoClearSeconds";
export const DESKTOP_PREFERENCES_KEY = "nuvrel.desktopPreferences.v1";
export const LOCAL_ONLY_VIEW_KEY = "nuvrel.localOnlyView.v1";
/** Tells the other window to start with plain typing marks. */
export const FORMATTING_CONTEXT_RESET_KEY = "nuvrel.formattingContextReset";
/** In the window's own session storage: its editor was entered. */
export const EDITOR_ENTERED_KEY = "vantorel.editorEnteredThisWindow.v1";
/** In the window's own session storage: this device was removed from its group. */
export const DEVICE_REMOVED_KEY = "vantorel.deviceRemoved.v1";
/** In the window's own session storage: where the user was in the open note before a reload. */
export const OPEN_NOTE_KEY = "vantorel.openNote.v1";
/** Why a reset failed, until the user has read it. */
export const RESET_ERROR_KEY = "vantorel.resetError.v1";

/** Object store of the pictures and files, under room code, ":" and asset id. */
export const MEDIA_DATABASE = "nuvrel-media-v1";
export const MEDIA_STORE = "assets";
