/*
 * Tells members of a merge by way of their mailboxes, in two steps joined by the journal's outbox.
 * While the merge is pending, `publishIntroductions` seals an entry for each usable route;
 * `sendIntroductions` later weighs the entries against the group's present state and posts, keeps
 * or drops them. Posted keys move to `publishedIntroductions`, so the same merge isn't sealed
 * again for a route while its key is listed there. The retry time and the failure count stay in
 * `mesh.deliveries`, outside the journal.
 */
import { activeMembers } from "../../group/control/replica.js";
import { secureRelayPeerFromFingerprint } from "../../v2/transport/relayAdmission.js";
import { hasReceipts } from "../journal/hasReceipts.js";
import { MAX_MAILBOX_OUTBOX, MAX_RECEIPT_IDS } from "../journal/isGroupMeshJournal.js";
import { endpointMailboxOf } from "../journal/lists.js";
import { isLinked, membersOf, routeIsCurrent } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { publishGroupMailbox } from "../mailbox/mailboxRequests.js";
import { type MeshState, readClock } from "../mesh.js";
import type { GroupMeshJournal, GroupMeshRoute, MailboxOutboxEntry, PendingMerge } from "../records.js";
import { announceMerge } from "./announceRoutes.js";
import { createIntroduction, openSentIntroduction, sealIntroduction } from "./introductions.js";

const SHORTEST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 300_000;
/** Computers that lost the cloud together come back over so much more of the time. */
const RETRY_SPREAD = 0.25;

/**
 * Seals the news of a merge for this side's other members and stores it in the outbox. It leaves with a later
 * `sendIntroductions`, once the merge has taken place. Who is linked gets the routes at once.
 */
export async function publishIntroductions(mesh: MeshState, merge: PendingMerge): Promise<void> {
  const { control } = mesh.options.node.shared;
  // Once the group's state has the receipts, this neither stores nor announces anything, so it has
  // to run before the merge takes place.
  if (hasReceipts(control, merge.proposal.merges)) return;
  await save(mesh, (journal) => {
    const { profiles, mailboxOutbox = [], publishedIntroductions = [] } = journal;
    // A second call for the same merge adds nothing for routes whose entry still waits or was
    // posted.
    const known = new Set([...publishedIntroductions, ...mailboxOutbox.map(({ key }) => key)]);
    const members = membersOf(mesh);
    const added = profiles
      .filter((route) => route.mailboxKey && routeIsCurrent(route, members))
      .filter((route) => !known.has(keyOf(merge, route)))
      .flatMap((route) => sealFor(mesh, journal, merge, route));
    if (added.length === 0) return journal;
    // Each one brings all merges so far: without the oldest only some routes come later.
    return { ...journal, mailboxOutbox: [...mailboxOutbox, ...added].slice(-MAX_MAILBOX_OUTBOX) };
  });
  // Comes after the save, even when no entry was added; a failed save keeps it from running.
  announceMerge(mesh, merge.deliveries);
}

const keyOf = ({ id }: Pick<PendingMerge, "id">, { profile }: GroupMeshRoute): string =>
  `${id}:${profile.sessionId}`;

function sealFor(
  { options }: MeshState,
  journal: GroupMeshJournal,
  merge: PendingMerge,
  route: GroupMeshRoute,
): MailboxOutboxEntry[] {
  const introduction = createIntroduction(merge, route);
  if (!introduction) return [];
  // An error that got out of here would fail the save, and with it the entries of all other
  // routes.
  try {
    const endpoint = endpointMailboxOf(journal, route);
    const record = sealIntroduction(introduction, route, endpoint, options.randomBytes);
    return [{ key: keyOf(merge, route), route, record }];
  } catch (error) {
    // The member learns of the merge on its next link; nobody has to wait for that.
    options.onError(error as Error);
    return [];
  }
}

/** Sends the introductions that can leave, and forgets those that nobody needs. Never fails. */
export async function sendIntroductions(mesh: MeshState): Promise<void> {
  const { journal, deliveries: state, mailboxClient, options } = mesh;
  const { mailboxOutbox = [] } = journal;
  if (mailboxOutbox.length === 0) return;
  // Entries whose fate is "wait" get into neither list below and simply stay in the outbox.
  const fates = mailboxOutbox.map((entry) => decideFate(mesh, entry));
  const [waiting, unneeded] = (["send", "drop"] as const).map((fate) =>
    mailboxOutbox.filter((_, index) => fates[index] === fate),
  ) as [MailboxOutboxEntry[], MailboxOutboxEntry[]];
  try {
    // Stands before the check of the retry time, so that a pause doesn't hold up the clearing.
    if (unneeded.length > 0) await forget(mesh, unneeded);
    if (waiting.length === 0 || readClock(mesh) < state.introductionRetryAt) return;
    const outcomes = await Promise.allSettled(waiting.map((entry) => send(mesh, entry)));
    const sent = waiting.filter((_, index) => outcomes[index]!.status === "fulfilled");
    if (sent.length > 0) await forget(mesh, sent, true);
    if (sent.length === waiting.length) {
      state.introductionFailures = 0;
      return;
    }
    // The pause doubles from 15 s: 30 s after a second failed round, 240 s after the fifth, and
    // from the sixth on 300 s instead of 480 s. One failed entry is enough for a round to count.
    const delay = Math.min(LONGEST_RETRY_MS, SHORTEST_RETRY_MS * 2 ** state.introductionFailures);
    state.introductionFailures++;
    // The spread comes on top of the limit: a random value of 0.5 turns 300 s into 337.5 s.
    state.introductionRetryAt = readClock(mesh) + delay * (1 + RETRY_SPREAD * mailboxClient.random());
  } catch (error) {
    if (!mesh.isClosed) options.onError(error as Error);
  }
}

type Fate = "send" | "wait" | "drop";

function decideFate(mesh: MeshState, { key, route, record }: MailboxOutboxEntry): Fate {
  const { journal, deliveries, options } = mesh;
  const { control } = options.node.shared;
  // An entry holds its merges and deliveries only in sealed form, so they are read back with this
  // side's own keys; what no longer opens is dropped.
  const introduction = openSentIntroduction(record, route, endpointMailboxOf(journal, route));
  if (!introduction || !routeIsCurrent(route, activeMembers(control))) return "drop";
  // Without receipts the entry waits only while its merge is still pending; a merge that was given
  // up takes its entries along.
  if (!hasReceipts(control, introduction.merges))
    return journal.pendingMerges.some(({ id }) => key === keyOf({ id }, route)) ? "wait" : "drop";
  // Only who has the merge takes its routes into use.
  const isKnown =
    introduction.deliveries.length > 0 &&
    introduction.deliveries.every(({ id }) => deliveries.observedRouteReceipts.has(id));
  // An introduction without deliveries never counts as known, since no receipt could show that it
  // arrived.
  if (isKnown) return "drop";
  // A linked member's entry is kept, and can still leave if the link ends before the receipts
  // come.
  return isLinked(mesh, route.profile) ? "wait" : "send";
}

const send = ({ mailboxClient }: MeshState, { route: { profile }, record }: MailboxOutboxEntry) =>
  publishGroupMailbox(
    profile,
    secureRelayPeerFromFingerprint(profile.remoteFingerprintBase64),
    record,
    mailboxClient,
  );

/**
 * Filters the journal as it is at the time of the save, by key, so entries added during the
 * sending survive. Dropped keys aren't remembered as published.
 */
function forget(mesh: MeshState, entries: readonly MailboxOutboxEntry[], isPublished = false): Promise<void> {
  const keys = entries.map(({ key }) => key);
  return save(mesh, (journal) => {
    const { mailboxOutbox = [], publishedIntroductions = [] } = journal;
    return {
      ...journal,
      mailboxOutbox: mailboxOutbox.filter(({ key }) => !keys.includes(key)),
      ...(isPublished && {
        publishedIntroductions: [...publishedIntroductions, ...keys].slice(-MAX_RECEIPT_IDS),
      }),
    };
  });
}
