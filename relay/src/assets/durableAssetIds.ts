import type { RelayRoom } from "../model/room.js";

/** The assets that the room's notes refer to, those in its history included. */
export function collectDurableAssetIds({ document, autoDeletedNotes }: RelayRoom): Set<string> {
  const { live, active, pins } = document;
  const notes = [live, active, ...pins, ...autoDeletedNotes.map(({ note }) => note)];
  const ids = notes.flatMap(({ attachments }) => attachments.map(({ assetId }) => assetId));
  return new Set(ids.filter((id) => id !== undefined));
}
