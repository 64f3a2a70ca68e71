/*
 * Checks two clean-ups that take needless conflict pins out of a document and report the removed
 * ids. One removes generated pins without content, the other scope conflicts that repeat another
 * note. If the open note is among those removed, the first opens the live note and the second the
 * note that was repeated. With nothing to remove, both hand back the very same document object.
 */
import { expect, test } from "vitest";
import { healGeneratedEmptyConflictPins, healScopeConflictPins } from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { note, path } from "../note/samples.js";

test("generated conflict pins without content go, and the live note opens in place of an open one", () => {
  const empty = ["legacy", "relocated", "scope"].map((kind) =>
    note({ id: `${kind}-conflict:a`, text: " \uFFFC" }),
  );
  // Each of these stays for a reason of its own: a drawing, an id that isn't a generated one
  // although the note is empty, and a text.
  const kept = [
    note({ id: "legacy-conflict:b", drawings: [path()] }),
    note({ id: "plain" }),
    note({ id: "legacy-conflict:c", text: "c" }),
  ];
  const document = liveDocument({ active: empty[1]!, pins: [...empty, ...kept] });
  expect(healGeneratedEmptyConflictPins(document)).toEqual({
    document: liveDocument({ pins: kept }),
    removedPinIds: empty.map((pin) => pin.id),
  });
});

test("scope conflicts that repeat another note go, and that note opens in place of an open one", () => {
  const pin = note({ id: "p", text: "a", createdByClientId: "first" });
  // A different id or creator doesn't stop a note from being a repeat, but a different updatedAt
  // does. So later stays although its text is the same, and then has a repeat of its own.
  const repeats = { ...pin, id: "scope-conflict:1", createdByClientId: "second" };
  const later = { ...pin, id: "scope-conflict:2", updatedAt: 2 };
  const repeatsLater = { ...later, id: "scope-conflict:3" };
  const repeatsLive = { ...liveDocument().live, id: "scope-conflict:4" };
  const document = liveDocument({ active: repeats, pins: [repeats, later, repeatsLater, repeatsLive, pin] });
  expect(healScopeConflictPins(document)).toEqual({
    document: liveDocument({ active: pin, pins: [later, pin] }),
    removedPinIds: [repeats.id, repeatsLater.id, repeatsLive.id],
  });
});

test("a document without needless conflict pins comes back as it is", () => {
  const document = liveDocument({ pins: [note({ text: "a" }), note({ id: "scope-conflict:1", text: "b" })] });
  for (const heal of [healGeneratedEmptyConflictPins, healScopeConflictPins]) {
    const healed = heal(document);
    expect(healed.document).toBe(document);
    expect(healed.removedPinIds).toEqual([]);
  }
});
