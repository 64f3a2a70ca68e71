// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { DesktopSyncSession } from "../../../src/sync/session/desktopSyncSession.js";
import { useSyncSession } from "../../../src/sync/session/useSyncSession.js";
import { documentOf, note } from "../../support/notes.js";
import { TestWindow } from "./testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});
// React expects this flag wherever `act` is used, and warns of updates outside `act` while it is
// set.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The session of the latest render, kept outside the component so that the test can still use it
 * after unmounting.
 */
let shown: DesktopSyncSession;
function Screen({ window }: { window: TestWindow }) {
  shown = useSyncSession({ roomCode: "123456" }, () => window.environment);
  return shown.document.live.text;
}

test("the screens have a change before the next key, and the session ends with them", async () => {
  const window = new TestWindow();
  // The constructor opened a session of its own. It ends here, so that the hook's session alone
  // uses the shared socket.
  window.close();
  const page = document.createElement("div");
  const root = createRoot(page);
  await act(() => root.render(<Screen window={window} />));
  await act(() => window.connect({ document: documentOf(note("live", "a")) }));
  expect(page.textContent).toBe("a");

  // Without `act`, as in the application: React shows it in the same turn.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  // Comes from "phone", so the new text can't be one that the session already had.
  window.update(documentOf(note("live", "ab"), [], { version: 1 }), { updatedBy: "phone" });
  await Promise.resolve();
  expect(page.textContent).toBe("ab");
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

  const { setDocument } = shown;
  await act(() => root.unmount());
  // Emptied after unmounting, so that anything in it below could come only from the late
  // `setDocument`.
  window.sent = [];
  setDocument(documentOf(note("live", "late")));
  expect(window.sent).toEqual([]);
});
