import type { GroupControlMember } from "../../group/records.js";
import type {
  GroupEndpointMailbox,
  GroupMeshDelivery,
  GroupMeshJournal,
  GroupMeshRoute,
} from "../records.js";
import { MAX_DELIVERIES } from "./isGroupMeshJournal.js";
import { routeIsCurrent } from "./routes.js";

export const emptyGroupMeshJournal = (): GroupMeshJournal => ({
  version: 1,
  profiles: [],
  enrollments: [],
  pendingMerges: [],
  deliveries: [],
  receivedDeliveryIds: [],
});

/** One item for each id: the last one, in the place of the first. */
export const uniqueById = <Item extends { readonly id: string }>(items: readonly Item[]): Item[] => [
  ...new Map(items.map((item) => [item.id, item])).values(),
];

/** The journal with further routes for others. When they are too many, those go that nobody can use any more. */
export function withDeliveries(
  journal: GroupMeshJournal,
  added: readonly GroupMeshDelivery[],
  members: readonly GroupControlMember[],
): GroupMeshJournal {
  const deliveries = uniqueById([...journal.deliveries, ...added]);
  if (deliveries.length <= MAX_DELIVERIES) return { ...journal, deliveries };
  const current = deliveries.filter(({ route }) => routeIsCurrent(route, members));
  // A member whose route is lost gets another one.
  return { ...journal, deliveries: current.slice(-MAX_DELIVERIES) };
}

/** The keys that only the two ends of a route have, or nothing while they weren't linked. */
export const endpointMailboxOf = (
  { endpointMailboxes = [] }: Pick<GroupMeshJournal, "endpointMailboxes">,
  { profile }: GroupMeshRoute,
): GroupEndpointMailbox | undefined =>
  endpointMailboxes.find(({ sessionId }) => sessionId === profile.sessionId);

/** The journal with these keys in place of those for the same route. */
export function withEndpointMailbox(
  journal: GroupMeshJournal,
  mailbox: GroupEndpointMailbox,
): GroupMeshJournal {
  const { endpointMailboxes = [] } = journal;
  const isKnown = endpointMailboxes.some(({ sessionId }) => sessionId === mailbox.sessionId);
  return {
    ...journal,
    endpointMailboxes: isKnown
      ? endpointMailboxes.map((known) => (known.sessionId === mailbox.sessionId ? mailbox : known))
      : [...endpointMailboxes, mailbox],
  };
}
