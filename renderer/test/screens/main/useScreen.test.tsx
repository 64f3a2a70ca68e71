// @vitest-environment jsdom
import type { PendingManualPairing } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { openPairingCourse, reducePairing } from "../../../src/screens/main/pairingCourse.js";
import type { SessionFacts } from "../../../src/screens/main/sessionFacts.js";
import { useScreen } from "../../../src/screens/main/useScreen.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => void vi.useRealTimers());

const request = { attemptId: "attempt", expiresAt: 60_000, deviceName: "phone" } as PendingManualPairing;
const quiet = {
  deviceId: "desk",
  members: [],
  peers: [],
  hasPins: true,
  request: null,
  removalRevision: 0,
} as unknown as SessionFacts;

const entered = openPairingCourse({
  isEditorEntered: true,
  isLocalOnly: false,
  isRemembered: true,
  isRemoved: false,
});

function Screen({ facts }: { facts: SessionFacts }) {
  // Each render begins from the same course and first applies the quiet facts, so the reducer has
  // something to compare the new ones with. What lasts from one render to the next is therefore
  // the hook's own memory.
  const before = reducePairing(entered, { type: "session", facts: quiet });
  // The name of the screen is rendered as text, which is what the test reads from the container.
  return useScreen(reducePairing(before, { type: "session", facts }), facts, false, false);
}

it("a device that asks to come waits for who keeps pressing in the note, and then gets an answer at once", () => {
  vi.useFakeTimers();
  const container = document.createElement("div");
  const root = createRoot(container);
  const press = () => act(() => void dispatchEvent(new Event("pointerdown")));
  const show = (facts: SessionFacts) => act(() => root.render(<Screen facts={facts} />));
  show(quiet);
  press();
  show({ ...quiet, request });
  // Twenty presses at 600 ms make twelve seconds in all, but each one begins the wait anew.
  for (let count = 0; count < 20; count++) {
    act(() => void vi.advanceTimersByTime(600));
    press();
    expect(container.textContent).toBe("editor");
  }
  const move = (buttons: number) => act(() => void dispatchEvent(new MouseEvent("pointermove", { buttons })));
  act(() => void vi.advanceTimersByTime(3000));
  move(1); // with a line that is being drawn
  // A move with a button held counts as a press. Three seconds after it the note is still there,
  // and two seconds later the request is shown, so the wait is longer than three seconds and at
  // most five, and the move without a button doesn't prolong it.
  act(() => void vi.advanceTimersByTime(3000));
  move(0);
  expect(container.textContent).toBe("editor");
  act(() => void vi.advanceTimersByTime(2000));
  expect(container.textContent).toBe("add-device");
  // The waiting works in one direction: once the request is on screen, a press doesn't take it
  // away.
  press();
  expect(container.textContent).toBe("add-device");

  // What a press has done itself doesn't wait: it has removed the last device.
  show(quiet);
  press();
  // The press is as fresh as those that held the request back, but the removal shows its screen
  // without any time passing.
  show({ ...quiet, removalRevision: 1 });
  expect(container.textContent).toBe("initial");
  act(() => root.unmount());
});
