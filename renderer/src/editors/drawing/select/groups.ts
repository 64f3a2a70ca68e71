import type { DrawingList } from "../types.js";

/** The ids of all drawings that are selected together with this one, or just its own. */
export function groupOfDrawing(drawings: DrawingList, id: string): string[] {
  const groupId = drawings.find((drawing) => drawing.id === id)?.groupId;
  if (groupId === undefined) return [id];
  return drawings.filter((drawing) => drawing.groupId === groupId).map((drawing) => drawing.id);
}

/** The ids in their order, then the other members of their groups. */
export function widenToGroups(drawings: DrawingList, ids: readonly string[]): string[] {
  const found = new Set(ids);
  const groups = new Set(
    drawings
      .filter(({ id }) => found.has(id))
      .flatMap(({ groupId }) => (groupId === undefined ? [] : [groupId])),
  );
  const others = drawings.filter(({ groupId }) => groupId !== undefined && groups.has(groupId));
  return [...new Set([...ids, ...others.map(({ id }) => id)])];
}

/** The selection without the group when it held all of it, else with all of it. */
export function toggleGroup(selection: readonly string[], group: readonly string[]): string[] {
  if (group.every((id) => selection.includes(id))) return selection.filter((id) => !group.includes(id));
  return [...new Set([...selection, ...group])];
}
