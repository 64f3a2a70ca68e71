import type { RelayRoom, Rooms } from "../model/room.js";

/** A desktop's room that it shares with other devices, and the rooms in which it worked alone. */
export interface ShadowConsolidation {
  canonical: RelayRoom;
  /** Ascending by code. */
  shadows: RelayRoom[];
}

export const byCode = (left: { code: string }, right: { code: string }): number =>
  left.code < right.code ? -1 : Number(left.code > right.code);

const isEstablished = ({ group }: RelayRoom) => group.members.length > 1;

const isShadow = ({ group }: RelayRoom) =>
  group.members.length === 1 && group.members[0]!.deviceKind === "desktop";

/**
 * Finds the rooms of one desktop that belong together: it is enrolled in all of them with the same credential. A
 * desktop with two shared rooms, or in a room of yet another kind, is left alone.
 */
export function findDesktopShadowConsolidations(rooms: Rooms): ShadowConsolidation[] {
  const byInstallation = new Map<string, Set<RelayRoom>>();
  for (const room of rooms.values())
    for (const { deviceId, deviceKind } of room.group.members) {
      const credentialHash = room.deviceCredentials.get(deviceId);
      if (deviceKind !== "desktop" || !credentialHash) continue;
      const proof = JSON.stringify([deviceId, credentialHash]);
      byInstallation.set(proof, (byInstallation.get(proof) ?? new Set()).add(room));
    }

  const shadowsOf = new Map<RelayRoom, Set<RelayRoom>>();
  for (const found of byInstallation.values()) {
    const [canonical, ...otherEstablished] = [...found].filter(isEstablished);
    const others = [...found].filter((room) => room !== canonical);
    if (!canonical || otherEstablished.length > 0 || others.length === 0 || !others.every(isShadow)) continue;
    const shadows = shadowsOf.get(canonical) ?? new Set();
    for (const room of others) shadows.add(room);
    shadowsOf.set(canonical, shadows);
  }
  return Array.from(shadowsOf, ([canonical, shadows]) => ({
    canonical,
    shadows: [...shadows].sort(byCode),
  })).sort((left, right) => byCode(left.canonical, right.canonical));
}
