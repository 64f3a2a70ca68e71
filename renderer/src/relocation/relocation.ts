import type { AutoDeletedNote, LiveDocument, PairingGroupState } from "@vantorel/protocol";
import type { WindowStorage } from "../storage/windowStorage.js";

/** What both ways of moving need to know. */
interface RelocationRequest {
  previousCode: string;
  /** The main window's client id, which is its device id. */
  clientId: string;
  deviceId: string;
  /** The pin board's client id. */
  relatedClientIds?: readonly string[];
  history: readonly AutoDeletedNote[];
}

/** The group of this desktop lives in another room. */
export interface DesktopRoomRelocationRequest extends RelocationRequest {
  canonicalCode: string;
  /** As the relay has it. */
  group: PairingGroupState;
}

/** This desktop has left its group and goes on alone. */
export interface StandaloneRelocationRequest extends RelocationRequest {
  standaloneCode: string;
  /** The new group, of this desktop alone. */
  group: PairingGroupState;
  /** What the main window shows now. */
  document: LiveDocument;
  deletedPinIds: readonly string[];
  /** The group that this desktop was removed from. */
  sourceGroupId?: string;
}

/** How a main window takes its data to another room. None of it ever throws; each step can be cut off anywhere. */
export interface RoomRelocation {
  /** False: nothing has changed. After true, the page is to be loaded anew. */
  relocateDesktopRoom(storage: WindowStorage, request: DesktopRoomRelocationRequest): Promise<boolean>;
  relocateToStandaloneRoom(storage: WindowStorage, request: StandaloneRelocationRequest): Promise<boolean>;
  /** Goes on with tidying up after an earlier move. "reconciled": late changes came in, load the page anew. */
  runRoomRelocationCleanupStep(storage: WindowStorage, code: string): Promise<boolean | "reconciled">;
  /** Whether nothing of an earlier move into this room is left to do. */
  awaitRoomRelocationCleanup(storage: WindowStorage, code: string): Promise<boolean>;
  /** A phone has joined: the desktop doesn't live alone any more. */
  clearStandaloneRoomMarker(
    storage: WindowStorage,
    code: string,
    deviceId: string,
    group: PairingGroupState,
  ): boolean;
}

/** What a window that begins asks about the room it was in, and about a desktop that has left its group. */
export interface StandaloneRoom {
  isStandaloneRoomIntact(storage: WindowStorage): boolean;
  /** Ends a move whose last step is missing. Throws when that can't be stored. */
  finishStandaloneRelocationCode(storage: WindowStorage, deviceId: string, previousCode: string): boolean;
  /**
   * The main process names another room than the one that the window was in, as after a move that was cut off: what the
   * window has there is to follow. False when that can't be noted; then the window goes on there.
   */
  noteLeftRoom(
    storage: WindowStorage,
    deviceId: string,
    previousCode: string,
    canonicalCode: string,
  ): boolean;
}
