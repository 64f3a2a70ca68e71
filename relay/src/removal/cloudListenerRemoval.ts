import type { PairingGroupState } from "@vantorel/protocol";

/** What a room becomes when its phone has ended the pairing from its side. */
export interface CloudListenerRemovalTransition {
  readonly group: PairingGroupState;
  readonly remoteMobileDeviceId: string;
  readonly desktopDeviceId: string;
}

/** Null unless the group is exactly that phone and one desktop: any larger group goes on without the phone's say. */
export function cloudListenerRemovalTransition(
  group: PairingGroupState,
  remoteDeviceId: string,
): CloudListenerRemovalTransition | null {
  if (group.members.length !== 2) return null;
  const phone = group.members.find(
    ({ deviceId, deviceKind }) => deviceId === remoteDeviceId && deviceKind === "mobile",
  );
  const desktop = group.members.find(({ deviceKind }) => deviceKind === "desktop");
  if (!phone || !desktop) return null;
  return Object.freeze({
    group: { ...group, revision: group.revision + 1, members: [] },
    remoteMobileDeviceId: phone.deviceId,
    desktopDeviceId: desktop.deviceId,
  });
}
