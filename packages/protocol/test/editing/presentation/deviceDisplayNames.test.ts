/*
 * Checks that devices with the same name get numbers in a fixed order, whatever order they are
 * passed in.
 */
import { expect, it } from "vitest";
import { uniqueDeviceDisplayNames } from "../../../src/editing/presentation/deviceDisplayNames.js";

// Names are compared without regard to case or outer blanks, but keep their own case. A number is
// skipped if any device has that name itself, even a later one: " Phone " becomes "Phone (2)"
// because the third is called "Phone (1)".
it.each([
  [
    ["Phone", "phone", "Phone"],
    ["Phone", "phone (1)", "Phone (2)"],
  ],
  [
    ["Phone", "Phone (1)", "Phone"],
    ["Phone", "Phone (1)", "Phone (2)"],
  ],
  [
    ["Phone", " Phone ", "Phone (1)"],
    ["Phone", "Phone (2)", "Phone (1)"],
  ],
  [
    ["  ", "Tablet"],
    ["Device", "Tablet"],
  ],
])("devices paired as %j show as %j", (names, expected) => {
  const devices = names.map((deviceName, pairedAt) => ({
    deviceId: `device-${pairedAt}`,
    deviceName,
    pairedAt,
  }));
  // Reversed, so that the order can come only from pairedAt.
  const shown = uniqueDeviceDisplayNames(devices.toReversed());
  expect(devices.map(({ deviceId }) => shown.get(deviceId))).toEqual(expected);
});

it("a computer that joins a group comes after all that were there, though it was set up before them", () => {
  const device = (deviceId: string, pairedAt: number, groupJoinedAt: number) => ({
    deviceId,
    deviceName: "vm",
    pairedAt,
    groupJoinedAt,
  });
  // The time of joining goes first, then that of pairing: b and a joined at 8, c at 9.
  expect([...uniqueDeviceDisplayNames([device("c", 1, 9), device("a", 3, 8), device("b", 2, 8)])]).toEqual([
    ["b", "vm"],
    ["a", "vm (1)"],
    ["c", "vm (2)"],
  ]);
});

it("devices paired at the same time are told apart by their ids, whatever these are", () => {
  const devices = ["b", "__proto__", "B"].map((deviceId) => ({ deviceId, deviceName: "Phone", pairedAt: 1 }));
  // The ids are ordered by character code, capitals first, and "__proto__" must work as a key like
  // any other.
  expect([...uniqueDeviceDisplayNames(devices)]).toEqual([
    ["B", "Phone"],
    ["__proto__", "Phone (1)"],
    ["b", "Phone (2)"],
  ]);
});
