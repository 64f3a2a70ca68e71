/*
 * Checks how a journal takes in and drops pending merges together with the enrollments they depend
 * on. The helper prepare builds a journal in which each earlier merge has its enrollment, then
 * adds one more merge at time 7. Merges in the phase "prepared" count as undecided, and only those
 * may be given up for a new one.
 */
import { expect, test } from "vitest";
import {
  withEnrollment,
  withoutAdmissions,
  withoutMerges,
  withPreparedMerge,
} from "../../../src/mesh/pairing/pendingMerges.js";
import type { PendingMerge } from "../../../src/mesh/records.js";
import { standaloneState } from "../../group/support/computers.js";
import { journalWith, memberOf, mergeOf, profileOf } from "../support/records.js";

/**
 * Created at 0, so that an enrollment added by prepare can be told by its 7.
 */
const enrollmentOf = ({ profile }: Pick<PendingMerge, "profile">) => ({
  version: 1 as const,
  profile,
  createdAt: 0,
});
const isUndecided = ({ phase }: PendingMerge) => phase === "prepared";
const prepare = (merges: PendingMerge[], merge: PendingMerge) =>
  withPreparedMerge(
    journalWith({ pendingMerges: merges, enrollments: merges.map(enrollmentOf) }),
    merge,
    isUndecided,
    7,
  );
const ids = (merges: readonly PendingMerge[]) => merges.map(({ id }) => id);

test("a merge brings its admission, and what no merge needs goes with the last one", () => {
  const merge = mergeOf(1);
  const journal = prepare([], merge);
  expect(journal.enrollments).toEqual([{ ...enrollmentOf(merge), createdAt: 7 }]);
  // The merge still needs its enrollment, so nothing is dropped here; once the merge goes, the
  // enrollment goes with it.
  expect(withoutAdmissions(journal)).toEqual(journal);
  expect(withoutMerges(journal, () => true)).toEqual(journalWith({}));
});

test.each<[string, Partial<PendingMerge>, Partial<PendingMerge>, boolean]>([
  ["a host's undecided merge gives way to the joiner's next offer", {}, {}, true],
  ["a decided one stays", { phase: "committed" }, {}, false],
  [
    "a joiner that agrees anew no longer asks for the earlier merge",
    { role: "joiner" },
    { role: "joiner" },
    true,
  ],
  ["one that only invites still asks for it", { role: "joiner" }, { role: "host" }, false],
])("%s", (_, earlier, next, isReplaced) => {
  // Both merges are with the same computer; the earlier one gets another id to tell them apart.
  const { pendingMerges } = prepare([mergeOf(1, { ...earlier, id: "earlier" })], mergeOf(1, next));
  expect(ids(pendingMerges)).toEqual(isReplaced ? ["merge-1"] : ["earlier", "merge-1"]);
});

test("of too many merges the oldest undecided one makes room, a host's before a joiner's", () => {
  const full = [
    mergeOf(1, { phase: "committed" }),
    mergeOf(2, { role: "joiner" }),
    mergeOf(3),
    mergeOf(4, { phase: "committed" }),
  ];
  const { pendingMerges, enrollments } = prepare(full, mergeOf(5));
  // Merge 2 is older than 3, but it is a joiner's, so 3 goes. Merges 1 and 4 are decided and stay.
  expect(ids(pendingMerges)).toEqual(["merge-1", "merge-2", "merge-4", "merge-5"]);
  // Five less one: the enrollment of merge 3 has gone too.
  expect(enrollments).toHaveLength(4);
  expect(ids(prepare([...pendingMerges], mergeOf(6)).pendingMerges)).not.toContain("merge-5");
});

test("sixteen computers that came and left keep nobody out", () => {
  const [local, remote] = [1, 2].map((index) => memberOf(standaloneState(index)));
  const visitors = Array.from({ length: 16 }, () => enrollmentOf({ profile: profileOf(local!, remote!) }));
  const [inUse, ...others] = visitors;
  const next = enrollmentOf({ profile: profileOf(local!, remote!) });
  const isInUse = (sessionId: string) => sessionId === inUse!.profile.sessionId;
  // At sixteen the list is full, and all that aren't in use are cleared at once, not just one.
  expect(withEnrollment(journalWith({ enrollments: visitors }), next, isInUse).enrollments).toEqual([
    inUse,
    next,
  ]);
  // Fifteen and the new one make sixteen, so nothing has to go, though none is in use.
  expect(withEnrollment(journalWith({ enrollments: others }), next, isInUse).enrollments).toHaveLength(16);
});
