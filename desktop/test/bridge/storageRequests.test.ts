/*
 * Follows what a window is told about the stored records while the circumstances change around one
 * and the same request object. An emitter stands in for the shell, and the records are reduced to
 * their time of storing.
 */
import { EventEmitter } from "node:events";
import type { DesktopShell } from "@vantorel/shell";
import { expect, test } from "vitest";
import { createStorageRequests } from "../../src/bridge/storageRequests.js";
import type { WindowRecords } from "../../src/storage/windowRecords.js";
import { FakeWindow } from "../support/fakeShell.js";

test("a window hears how new the records are, whether it is the only one, and that its browser has died", () => {
  const shell = new EventEmitter();
  const records = { storedAt: 5 } as unknown as WindowRecords;
  const newWindow = () => new FakeWindow({ bounds: { width: 1, height: 1 } });
  const windows: { liveNote: FakeWindow; pinBoard: FakeWindow | null } = {
    liveNote: newWindow(),
    pinBoard: null,
  };
  const requests = createStorageRequests(shell as unknown as DesktopShell, records, windows);
  const read = (window: FakeWindow) => requests["nuvrel:read-stored-at"](window);
  expect(read(windows.liveNote)).toEqual({ storedAt: 5, isOnly: true, hasLostBrowser: false });
  // The second window is opened after the requests were created, so the windows have to be looked
  // up at each call and not copied at the start.
  windows.pinBoard = newWindow();
  expect(read(windows.pinBoard)).toEqual({ storedAt: 5, isOnly: false, hasLostBrowser: false });
  // The loss is announced once and before the read, so it has to be remembered for later calls.
  shell.emit("browser-lost");
  expect(read(windows.pinBoard)).toEqual({ storedAt: 5, isOnly: false, hasLostBrowser: true });
});
