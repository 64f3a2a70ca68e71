// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PairingScreen } from "../../../src/screens/pairing/PairingScreen.js";

// React reads this flag from the global object; without it, act warns that the environment isn't
// set up for it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Has to be in place before the screen is rendered, or advancing the time wouldn't move the timers
// it starts.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("who sent digits that nobody answers reads so while they are still waited for, and not after an answer", () => {
  const container = document.createElement("div");
  const screen = createRoot(container);
  const none = () => {};
  const show = (isPreparing: boolean, isWaiting: boolean) =>
    act(() =>
      screen.render(
        <PairingScreen
          code="123456"
          pairingUrl=""
          ready
          manualPreparing={isPreparing}
          manualWaiting={isWaiting ? { attemptId: "attempt", expiresAt: Date.now() + 60_000 } : null}
          onUseWithoutConnecting={none}
          onManualDecision={none}
          onManualCancel={none}
        />,
      ),
    );
  const hintAfter = (milliseconds: number) => {
    // Inside act, so that what a timer changes is rendered before the status is read.
    act(() => void vi.advanceTimersByTime(milliseconds));
    return container.querySelector("[role=status]")?.textContent;
  };

  show(true, false);
  // The two waits add up: nothing is said after 3 seconds, and the hint is there after 5.
  expect([hintAfter(3000), hintAfter(2000)]).toEqual(["", "No device has answered yet. Check the code."]);
  show(true, true); // a slow one
  expect(hintAfter(0)).toBe("");

  // Ends the first attempt, so that the next line starts a new one with its own count.
  show(false, false);
  show(true, false);
  expect(hintAfter(1000)).toBe("");
  show(true, true);
  show(true, false); // it has agreed, and the groups are being joined
  // Ten seconds is twice the time that brought the hint above, so an answer that came after 1
  // second has ended the count for good, even though manualWaiting is null again.
  expect(hintAfter(10_000)).toBe("");
  act(() => screen.unmount());
});
