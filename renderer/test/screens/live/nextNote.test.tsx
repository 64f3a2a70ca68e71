// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useNextNote } from "../../../src/screens/live/useNextNote.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const begin = vi.fn();
function Note({ id, renamed }: { id: string; renamed: ReadonlyMap<string, string> }) {
  useNextNote(id, renamed, begin);
  return null;
}

it("who is writing stays where he is when his note gets another id, and only then", () => {
  const root = createRoot(document.createElement("div"));
  // Gives the number of calls that this one rendering has caused, as the mock is cleared first.
  const open = (id: string, ...renamed: [string, string][]) => {
    begin.mockClear();
    act(() => root.render(<Note id={id} renamed={new Map(renamed)} />));
    return begin.mock.calls.length;
  };
  // "two" counts as the same note because the map leads there from "one", and it stays so when the
  // map is empty again. "three" has no such entry and begins anew.
  expect([open("one"), open("one"), open("two", ["one", "two"]), open("two"), open("three")]).toEqual([
    1, 0, 0, 0, 1,
  ]);
  act(() => root.unmount());
});
