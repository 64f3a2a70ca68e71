import { awaitCleanup, runCleanupStep } from "./cleanUpRoom.js";
import { type CarryMedia, relocateDesktopRoom, relocateToStandaloneRoom } from "./relocateRoom.js";
import type { RoomRelocation } from "./relocation.js";
import { clearStandaloneRoomMarker } from "./standaloneRoom.js";

/** `copy` and `move` take pictures and files from one room to the other, and throw when one can't come along. */
export const createRoomRelocation = (media: { copy: CarryMedia; move: CarryMedia }): RoomRelocation => ({
  relocateDesktopRoom: (storage, request) => relocateDesktopRoom(storage, request, media.copy),
  relocateToStandaloneRoom: (storage, request) => relocateToStandaloneRoom(storage, request, media.copy),
  runRoomRelocationCleanupStep: (storage, code) => runCleanupStep(storage, code, media),
  awaitRoomRelocationCleanup: (storage, code) => awaitCleanup(storage, code, media),
  clearStandaloneRoomMarker,
});
