/*
 * Checks how stored preferences are read, how a patch is merged into them and when a typed device
 * name is stored. What runs through all three is whether the name was chosen by someone or merely
 * taken from the computer, since only a chosen one outlasts a change of the computer's name.
 */
import { describe, expect, it } from "vitest";
import {
  applyDesktopPreferencesPatch,
  type DesktopPreferences,
  parseDesktopPreferences,
  resolveDeviceNameCommit,
} from "../../../src/screens/settings/preferences.js";

const NEW: DesktopPreferences = {
  deviceName: "Study desk",
  deviceNameCustomized: false,
  spellCheck: true,
  alwaysOnTop: false,
  pinBoardView: "list",
};
/**
 * Takes the way through JSON that stored values take. The computer's name has spaces around it,
 * and the results expect it without them.
 */
const read = (stored: unknown) => parseDesktopPreferences(JSON.stringify(stored), " Study desk ");

describe("stored preferences", () => {
  // Each wrong value falls back by itself to that of a new computer. "Windows PC" without a flag
  // doesn't count as chosen, and "Old" gives way because its flag says so.
  it.each([
    ["none", null],
    ["of another version", { schemaVersion: 2, spellCheck: false }],
    ["broken", { schemaVersion: 1, deviceName: 7, spellCheck: "no", pinBoardView: "rows" }],
    ["with the name that nobody chose", { schemaVersion: 1, deviceName: "Windows PC" }],
    [
      "with an old name of the computer",
      { schemaVersion: 1, deviceName: "Old", deviceNameCustomized: false },
    ],
  ])("%s: as on a new computer", (_, stored) => {
    expect(read(stored)).toEqual(NEW);
  });

  it("of an earlier version keep a name that someone chose", () => {
    // There is no flag here either, but a name other than "Windows PC" counts as chosen, and the
    // flag is added.
    expect(read({ schemaVersion: 1, deviceName: "Mine", pinBoardView: "grid" })).toEqual({
      ...NEW,
      deviceName: "Mine",
      deviceNameCustomized: true,
      pinBoardView: "grid",
    });
  });
});

it("a change takes what is valid; giving the same name again is a choice too", () => {
  const change = (patch: object) => applyDesktopPreferencesPatch(NEW, patch);
  // The invalid view is left out without taking the valid spelling choice with it.
  expect(change({ pinBoardView: "rows", spellCheck: false })).toEqual({ ...NEW, spellCheck: false });
  expect(change({ deviceName: "Study desk" })).toEqual({ ...NEW, deviceNameCustomized: true });
  // A name that is too long is cut and not refused: 45 letters become 40.
  expect(change({ deviceName: "x".repeat(45) }).deviceName).toBe("x".repeat(40));
});

it("leaving the name's field stores only another name that says something", () => {
  // Blank text isn't stored even when the last argument is true, and "Other" isn't when it is
  // false; both give back the present name.
  expect(resolveDeviceNameCommit("  ", "Desk", true)).toEqual({ deviceName: "Desk", shouldCommit: false });
  expect(resolveDeviceNameCommit("Other", "Desk", false)).toEqual({
    deviceName: "Desk",
    shouldCommit: false,
  });
  expect(resolveDeviceNameCommit(" Lab ", "Desk", true)).toEqual({ deviceName: "Lab", shouldCommit: true });
});
