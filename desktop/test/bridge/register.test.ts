/*
 * Checks which senders the registered channels serve, with a fake shell and no browser.
 * Registration puts its guarded handlers into the fake shell's map, from which ask calls them as a
 * page's request would. The work behind them only notes its channel's name, so served shows
 * whether a request got past the guard.
 */
import { CHANNELS, type Channel, type ChannelName } from "@vantorel/renderer/bridge/desktopBridge";
import type { Sender } from "@vantorel/shell";
import { expect, test } from "vitest";
import { type ChannelHandlers, registerChannels } from "../../src/bridge/register.js";
import { createFakeShell, FakeWindow } from "../support/fakeShell.js";

const PAGE = "vantorel-app://app/index.html";
const names = Object.keys(CHANNELS) as ChannelName[];
const newWindow = () => new FakeWindow({ bounds: { width: 1, height: 1 } });

const windows = { liveNote: newWindow(), pinBoard: newWindow() };
const { shell, handlers } = createFakeShell();
const served: string[] = [];
/**
 * A served channel answers with the new length of the list, a number that can't be mistaken for
 * the refusal message.
 */
const work = Object.fromEntries(names.map((name) => [name, () => served.push(name)]));
registerChannels(
  shell,
  { packagedEntryPath: "/pages/index.html" },
  windows,
  work as unknown as ChannelHandlers,
);

/** The answer to this sender, or the message of the failure. */
function ask(name: ChannelName, sender: Sender | null): unknown {
  try {
    return handlers.get(name)!(sender as Sender);
  } catch (error) {
    return (error as Error).message;
  }
}
/**
 * A synchronous channel has its own refusal value in CHANNELS; the others throw, and ask turns the
 * error into its message.
 */
const refusalOf = (name: ChannelName) => {
  const { synchronous } = CHANNELS[name] as Channel<unknown>;
  return synchronous ? synchronous.refusal : "Blocked unauthorized IPC sender.";
};

const closed = newWindow();
closed.close();
const strangers: [string, Sender | null][] = [
  ["an embedded frame", null],
  ["a website window", { window: newWindow(), address: PAGE }],
  ["a window that has closed", { window: closed, address: PAGE }],
  ["another address of the page scheme", { window: windows.liveNote, address: `${PAGE}?view=board` }],
  ["another file of the page scheme", { window: windows.liveNote, address: "vantorel-app://app/a.html" }],
  ["another host", { window: windows.liveNote, address: "vantorel-app://other/index.html" }],
  ["another origin", { window: windows.pinBoard, address: "https://vantorel.example/index.html" }],
  ["a page without address", { window: windows.pinBoard, address: "about:blank" }],
];

test.each(strangers)("%s is refused on every channel", (_name, sender) => {
  // The list is shared by all cases, so it is emptied before each.
  served.length = 0;
  expect(names.map((name) => ask(name, sender))).toEqual(names.map(refusalOf));
  expect(served).toEqual([]);
});

test("both windows are served, and each alone on the channel that calls the other", () => {
  // Compares with ===, so a refusal that is an object has to be the very one from CHANNELS, not a
  // copy.
  const refusedTo = (sender: Sender) => names.filter((name) => ask(name, sender) === refusalOf(name));
  expect(names).toHaveLength(32);
  expect(refusedTo({ window: windows.liveNote, address: PAGE })).toEqual(["nuvrel:show-live-note"]);
  expect(refusedTo({ window: windows.pinBoard, address: `${PAGE}?view=pinboard` })).toEqual([
    "nuvrel:open-pin-board",
  ]);
});
