import type { PairingGroupMember } from "../../document/types.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";

const UNNAMED_DEVICE = "Device";

/**
 * A name of its own for every device, by device id. Of several devices with one name the first in the group keeps it
 * and the others are numbered; a number that some device carries in its own name is left out.
 */
export function uniqueDeviceDisplayNames(
  devices: readonly Omit<PairingGroupMember, "deviceKind">[],
): Map<string, string> {
  const named = devices
    .toSorted(
      (left, right) =>
        (left.groupJoinedAt ?? left.pairedAt) - (right.groupJoinedAt ?? right.pairedAt) ||
        left.pairedAt - right.pairedAt ||
        compareStableIdentifiers(left.deviceId, right.deviceId),
    )
    .map(({ deviceId, deviceName }) => ({ deviceId, name: deviceName.trim() || UNNAMED_DEVICE }));
  const ownNames = new Set(named.map(({ name }) => name.toLowerCase()));
  const taken = new Set<string>();
  const counters = new Map<string, number>();

  const displayNames = new Map<string, string>();
  for (const { deviceId, name } of named) {
    const key = name.toLowerCase();
    let displayName = name;
    if (taken.has(key)) {
      let counter = counters.get(key) ?? 0;
      do displayName = `${name} (${++counter})`;
      while (taken.has(displayName.toLowerCase()) || ownNames.has(displayName.toLowerCase()));
      counters.set(key, counter);
    }
    taken.add(displayName.toLowerCase());
    displayNames.set(deviceId, displayName);
  }
  return displayNames;
}
