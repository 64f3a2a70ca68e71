import { digest } from "../../values/canonicalJson.js";
import type { GroupDocumentReplicaState } from "../records.js";
import { type CausalClock, replaceEntries } from "./registers.js";

/**
 * Whoever was removed from a group goes on with a copy of its notes. His clock says so under a name of its own, which the others have as
 * soon as he is back.
 */
const REMOVAL_PREFIX = "removed:";

export const markRemoval = <State extends GroupDocumentReplicaState>(state: State, id: string): State => ({
  ...state,
  clock: replaceEntries(state.clock, new Map([[REMOVAL_PREFIX + digest(id), 1]])),
});

/** Whether somebody with the first clock was removed since those with the second one had all of it. */
export const wasRemovedSince = (clock: CausalClock, seen: CausalClock): boolean =>
  Object.keys(clock).some((name) => name.startsWith(REMOVAL_PREFIX) && !Object.hasOwn(seen, name));
