import { EventEmitter } from "node:events";
import type { DesktopShell } from "@vantorel/shell";
import { expect, test } from "vitest";
import { createStorageRequests } from "../../src/bridge/storageRequests.js";
import type { WindowRecords } from "../../src/storage/windowRecords.js";
import { FakeWindow } from "../support/fakeShell.js";

test("the first window of a browser hears how new the records are, whether it opens or comes back after a crash", () => {
  const shell = new EventEmitter();
  const records = { storedAt: 5 } as unknown as WindowRecords;
  const newWindow = () => new FakeWindow({ bounds: { width: 1, height: 1 } });
  const windows: { liveNote: FakeWindow; pinBoard: FakeWindow | null } = {
    liveNote: newWindow(),
    pinBoard: null,
  };
  const requests = createStorageRequests(shell as unknown as DesktopShell, records, windows);
  const read = (window: FakeWindow) => requests["nuvrel:read-stored-at"](window);
  expect(read(windows.liveNote)).toBe(5);
  windows.pinBoard = newWindow();
  expect(read(windows.pinBoard)).toBeNull();
  shell.emit("browser-lost");
  expect([read(windows.pinBoard), read(windows.liveNote)]).toEqual([5, null]);
});
