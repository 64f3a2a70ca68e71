/*
 * Checks how a draft written offline is saved when the room's timer has cleared the note while the
 * client was switching the timer off. story sets up both sides; findOfflineTimerOffRecovery has to
 * recognise the case from the archived entry, the incoming document and their common base, and
 * applyOfflineTimerOffRecovery then brings the draft back. What the live note holds by then
 * decides whether the draft becomes live, is dropped or becomes a pin.
 */
import { describe, expect, test } from "vitest";
import {
  applyOfflineTimerOffRecovery,
  expireAutoClear,
  findOfflineTimerOffRecovery,
  isValidLiveDocument,
  type LiveDocument,
  reconcileStaleDocument,
} from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { note } from "../note/samples.js";

const DEADLINE = 1_700_000_000_000;

/** The timer clears a note while a client, offline, switches the timer off and writes on. */
function story(id = "live") {
  const written = note({ id, text: "a", createdByClientId: "me" });
  const base = liveDocument({
    live: written,
    defaultColor: "pink",
    autoClearSeconds: 30,
    autoClearDeadline: DEADLINE,
  });
  // The note is cleared 5 ms after it was due, so DEADLINE + 5 is the time that the emptied live
  // note bears.
  const expired = expireAutoClear(base, DEADLINE, DEADLINE + 5)!;
  // Sets no timer fields, so the timer is off here, while the text goes on from "a" to "ab".
  const incoming = liveDocument({ live: { ...written, text: "ab", updatedAt: 7 }, defaultColor: "pink" });
  return { base, incoming, current: expired.document, entry: expired.historyEntry! };
}

test.each(["live", "n".repeat(128)])("the recovery is recognised for the id %s", (id) => {
  const { base, incoming, entry } = story(id);
  expect(findOfflineTimerOffRecovery({ autoDeletedNotes: [entry] }, incoming, base)).toBe(entry);
});

// A row gets the whole story and returns just the parts it changes, which are then laid over it.
// Everything else still speaks for a recovery, so the null must come from that change.
test.each<[string, (told: ReturnType<typeof story>) => Partial<ReturnType<typeof story>>]>([
  ["the timer stayed on", ({ incoming }) => ({ incoming: { ...incoming, autoClearSeconds: 30 } })],
  ["the timer was off before", ({ base }) => ({ base: { ...base, autoClearSeconds: 0 } })],
  ["nothing was due", ({ base }) => ({ base: { ...base, autoClearDeadline: null } })],
  ["another note is live", ({ incoming }) => ({ incoming: { ...incoming, live: note({ text: "a" }) } })],
  [
    "the client emptied the note",
    ({ base }) => ({ incoming: liveDocument({ live: { ...base.live, text: "" } }) }),
  ],
  [
    "something else was archived",
    ({ entry }) => ({ entry: { ...entry, note: { ...entry.note, text: "b" } } }),
  ],
  ["another interval cleared it", ({ entry }) => ({ entry: { ...entry, autoClearSeconds: 15 } })],
])("there is nothing to recover when %s", (_, change) => {
  const told = story();
  const { base, incoming, entry } = { ...told, ...change(told) };
  expect(findOfflineTimerOffRecovery({ autoDeletedNotes: [entry] }, incoming, base)).toBeNull();
});

describe("the draft", () => {
  const recover = (change: (current: LiveDocument) => LiveDocument, id?: string) => {
    const { base, incoming, current, entry } = story(id);
    // The merge carries a running timer with a deadline long past, so the recovery has to switch
    // the timer off itself and can't merely take over what it is given.
    const merged = { ...change(current), autoClearSeconds: 15, autoClearDeadline: 1 } as const;
    const recovered = applyOfflineTimerOffRecovery(
      change(current),
      merged,
      incoming,
      base,
      entry,
      DEADLINE + 9,
    );
    expect(recovered).toMatchObject({ autoClearSeconds: 0, autoClearDeadline: null });
    expect(isValidLiveDocument(recovered)).toBe(true);
    return { recovered, draft: incoming.live };
  };
  // Live and open note must be one and the same object here, as the room has its live note open.
  const rewritten = (text: string) => (current: LiveDocument) => {
    const live = { ...current.live, text };
    return { ...current, live, active: live };
  };

  test("becomes the live note again while that is empty", () => {
    const { recovered, draft } = recover((current) => current);
    // The draft's own time is 7; it takes over the time of the emptied note instead.
    expect(recovered.live).toEqual({ ...draft, updatedAt: DEADLINE + 5 });
    expect(recovered.active).toBe(recovered.live);
  });

  test("is dropped when the live note holds the same", () => {
    const { recovered } = recover(rewritten("ab"));
    expect(recovered.pins).toEqual([]);
    expect(recovered.live.text).toBe("ab");
  });

  test("becomes a saved pin, once, beside a new live note", () => {
    const { recovered, draft } = recover(rewritten("new"));
    // The id is built from the note's id and the deadline, so recovering the same clearing again
    // leads to the same pin. The draft has no colour of its own and gets the default pink, and the
    // time is the one passed to the recovery.
    const pin = { ...draft, id: `offline-recovery:live:${DEADLINE}`, color: "pink", updatedAt: DEADLINE + 9 };
    expect(recovered.pins).toEqual([pin]);
    expect(recovered.live.text).toBe("new");
    // The room already holds a pin of that id with other content. It is replaced by the draft, not
    // doubled, and the unrelated pin stays.
    const again = recover((current) => ({
      ...rewritten("new")(current),
      pins: [note(), { ...note(), id: pin.id }],
    }));
    expect(again.recovered.pins).toEqual([note(), pin]);
  });

  // The new live note dates from DEADLINE + 50, so the draft is older in one run and newer in the
  // other. The merge comes from reconcileStaleDocument this time, and the result must still hold
  // the draft just once, as a pin after the open and the live note.
  test.each([DEADLINE + 1, DEADLINE + 99])(
    "isn't there twice, nor replaces the new note, when written at %i",
    (updatedAt) => {
      const { base, incoming, current, entry } = story();
      const live = { ...current.live, text: "new", updatedAt: DEADLINE + 50 };
      const room = { ...current, live, active: live };
      const sent = liveDocument({ live: { ...incoming.live, updatedAt } });
      const merged = reconcileStaleDocument(room, sent, base);
      const recovered = applyOfflineTimerOffRecovery(room, merged, sent, base, entry);
      expect([recovered.active, recovered.live, ...recovered.pins].map(({ text }) => text)).toEqual([
        "new",
        "new",
        "ab",
      ]);
    },
  );

  // Built like the pin id above, this one would have 17 + 128 + 14 = 159 characters, over the
  // limit of 128. recover checks that the document is valid, so the id must come out shorter.
  test("is kept also under the longest id", () => {
    expect(recover(rewritten("new"), "n".repeat(128)).recovered.pins).toHaveLength(1);
  });
});
