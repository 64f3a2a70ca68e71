/*
 * Passes one client's writing state to its group and room, and keeps it on the peer entry.
 */
import { broadcast } from "../rooms/broadcast.js";
import type { ClientRequest, MessageOf } from "./clientRequest.js";

/** Shows the others where somebody is writing. */
export function updatePresence(
  { room, clientId }: ClientRequest,
  { isEditing, selection, activeNoteId }: MessageOf<"presence:update">,
): void {
  const present = {
    isEditing,
    ...(selection !== undefined && { selection }),
    ...(activeNoteId !== undefined && { activeNoteId }),
  };
  room.sharing?.bridge.publishPresence(present);

  // Once editing ends, selection and note id are withheld from the room, even if the message has
  // them.
  const shown = isEditing ? present : { isEditing };
  const client = room.clients.get(clientId);
  if (client) {
    const { peer } = client;
    // Must precede the deletes: it reads the peer's previous selection, kept only while the note
    // stays the same.
    client.selected = peer.activeNoteId === activeNoteId ? peer.selection : undefined;
    delete peer.selection;
    delete peer.activeNoteId;
    Object.assign(peer, shown);
  }
  broadcast(room, { type: "presence:updated", clientId, ...shown });
}
