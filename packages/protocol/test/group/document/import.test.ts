/*
 * Checks how notes and their ids travel between groups. `moves` spells out a route as steps and
 * `state` builds a small replica; the tests map ids along such routes, import several replicas
 * into one group, fork one away and back, and repair origins. An imported id is a digest of the
 * source group and the old id, so the expected ids are computed here.
 */
import { expect, test } from "vitest";
import {
  composeGroupDocumentImportMappings,
  createGroupDocumentReplica,
  forkGroupDocumentReplica,
  type GroupDocumentImportMapping,
  importGroupDocumentReplicas,
  mapGroupDocumentImportedId,
  materializeGroupDocumentReplica,
  mergeGroupDocumentImportMappings,
  repairGroupDocumentReplicaOrigins,
} from "../../../src/group/index.js";
import { digest } from "../../../src/values/canonicalJson.js";
import { documentOf, emptyNote } from "../support/computers.js";

/**
 * Each pair of neighbours becomes one step, remapped only where the group changes: "A", "B", "A"
 * gives two remapped steps, "A", "A" a single one that leaves ids alone.
 */
const moves = (...groups: string[]): GroupDocumentImportMapping => ({
  sourceGroupId: groups[0]!,
  targetGroupId: groups.at(-1)!,
  steps: groups.slice(1).map((targetGroupId, index) => ({
    sourceGroupId: groups[index]!,
    targetGroupId,
    remap: groups[index] !== targetGroupId,
  })),
});

/**
 * The pin carries the group's id as its text, which shows where it came from after an import.
 */
const state = (groupId: string, liveText: string, deleted: string[] = []) => {
  const note = (id: string, text: string) => emptyNote(id, { text, createdAt: 1, updatedAt: 1 });
  return createGroupDocumentReplica(
    groupId,
    documentOf(note("live", liveText), [note("p", groupId)]),
    [],
    deleted,
  );
};

test("an id changes once on its way through groups, and one that its content made never", () => {
  const [there, back] = [moves("A", "B"), moves("B", "A")];
  const imported = `group-note:${digest(["A", "x"])}`;
  const conflict = `group-conflict:${digest("x")}`;
  const both = composeGroupDocumentImportMappings(there, back);
  expect(both).toEqual(moves("A", "B", "A"));
  // Only the first step renames `x`. The result already has the form of an imported id, so further
  // steps keep it, even on the way back to A.
  for (const mapping of [there, both, moves("A", "B", "C", "A")]) {
    expect(mapGroupDocumentImportedId(mapping, "x")).toBe(imported);
    expect(mapGroupDocumentImportedId(mapping, imported)).toBe(imported);
    expect(mapGroupDocumentImportedId(mapping, conflict)).toBe(conflict);
    // The exemption depends on the kind: asked for as a history id, the same string is renamed.
    expect(mapGroupDocumentImportedId(mapping, conflict, "history")).toBe(
      `group-history:${digest(["A", conflict])}`,
    );
  }
  expect(mapGroupDocumentImportedId(moves("A", "A"), "x")).toBe("x");
  // Two routes with the same ends count as one. The direct one is kept and its duplicate dropped.
  expect(mergeGroupDocumentImportMappings([moves("A", "C", "B"), there, there])).toEqual([there]);
  expect(() => composeGroupDocumentImportMappings(there, moves("C", "D"))).toThrow("do not form a chain");
});

test("a group keeps its live note, and the other one's becomes a pin while there is something in it", () => {
  const { state: merged, mappings } = importGroupDocumentReplicas("A", [
    state("B", "bread", ["q"]),
    state("A", "milk"),
  ]);
  const { live, pins } = materializeGroupDocumentReplica(merged).document;
  expect([live.text, ...pins.map(({ text }) => text).sort()]).toEqual(["milk", "A", "B", "bread"]);
  // A deletion has to be renamed like the pin it names, or it would no longer match that pin after
  // the import.
  expect(merged.deletedPinIds).toEqual([`group-note:${digest(["B", "q"])}`]);
  // The target group comes first here, although its state was passed second.
  expect(mappings).toEqual([moves("A", "A"), moves("B", "A")]);

  // The empty live note of B leaves no pin behind, so only the two pins named `p` remain.
  const empty = importGroupDocumentReplicas("A", [state("A", "milk"), state("B", "")]).state;
  expect(materializeGroupDocumentReplica(empty).document.pins).toHaveLength(2);
  expect(() => importGroupDocumentReplicas("A", [state("B", "")])).toThrow(
    "must be one of the imported groups",
  );
});

test("a document that leaves a group and comes back is recognised", () => {
  const home = state("A", "milk");
  const away = forkGroupDocumentReplica(home, "B").state;
  expect(forkGroupDocumentReplica(home, "A").state).toEqual(home);
  const { live, pins } = materializeGroupDocumentReplica(
    importGroupDocumentReplicas("A", [home, away]).state,
  ).document;
  // If the copies were taken for foreign notes, "milk" and "A" would each appear twice.
  expect([live, ...pins].map(({ text }) => text)).toEqual(["milk", "A"]);
});

test("origins of earlier releases are put right", () => {
  const away = forkGroupDocumentReplica(state("A", "milk"), "B").state;
  const [id, note] = Object.entries(away.notes)[0]!;
  const old = { ...away, notes: { ...away.notes, [id]: { ...note, origin: digest(["C", id]) } } };
  // toBe asks for the very same object: unless C is named as a former group, there is nothing to
  // repair.
  expect(repairGroupDocumentReplicaOrigins(old)).toBe(old);
  expect(repairGroupDocumentReplicaOrigins(old, ["C"])).toEqual(away);
});
