import type { AutoDeletedNote, LiveDocument, PairingGroupState } from "../../document/types.js";
import { IS_IN_HISTORY } from "../../editing/gatherNotes.js";
import type { NuvrelNote } from "../../note/types.js";
import { type Letters, readLetters } from "../../texts/letters.js";
import { deepCopy } from "../../values/deepCopy.js";
import { rememberEach } from "../../values/rememberEach.js";
import { removeGroupControlMember, renameGroupControlMember } from "../control/changes.js";
import { learnOwnRemoval } from "../control/ownRemoval.js";
import { materializeGroupControlReplica, sameRef } from "../control/replica.js";
import { GroupDocumentReplicaError } from "../document/errors.js";
import { groupDocumentActor } from "../document/identities.js";
import { forkGroupDocumentReplica } from "../document/import.js";
import { assertJoined } from "../document/join.js";
import { forgetMoved, leaveOut, makeRoom } from "../document/makeRoom.js";
import { findShownText, readView } from "../document/materialize.js";
import { type CausalClock, entryOf } from "../document/registers.js";
import { wasRemovedSince } from "../document/removalMarks.js";
import { assertState, MAX_GROUP_DOCUMENT_REPLICA_ACTORS } from "../document/validate.js";
import { writeEdit } from "../document/writeEdit.js";
import type {
  GroupControlMember,
  GroupDocumentReplicaState,
  GroupDocumentView,
  GroupSyncCarrier,
  GroupSyncState,
} from "../records.js";
import {
  groupSyncDocumentActor,
  groupSyncMember,
  isGroupSyncState,
  isGroupSyncStateWrittenOn,
  MAX_GROUP_SYNC_STATE_BYTES,
  mergeGroupSyncStates,
  normalizeGroupSyncStateMappings,
} from "../syncState.js";
import { GroupReplicaChannel } from "./groupReplicaChannel.js";
import { startSharedTimer } from "./joinedTimer.js";
import { findActiveMember, findActorId, findCarrier } from "./memberNames.js";
import { PeerClocks } from "./peerClocks.js";
import type { ReplicaConnection } from "./replica/channelPeer.js";
import type { ChangeSource } from "./replica/channelState.js";
import { freezeDeep } from "./replica/freezeDeep.js";
import { DocumentWriter } from "./texts/documentWriter.js";
import {
  continueClearedNote,
  joinContinuedNotes,
  joinSamePins,
  keepSavedNotes,
  keepUnseenNotes,
} from "./texts/keepNotes.js";
import { keepOwnNotes } from "./texts/keepOwnNotes.js";
import { joinWrittenTexts, keepUnreadTexts } from "./texts/keepTexts.js";
import { findMixedNumbers, type MixedNumbers, separateNumbers } from "./texts/separateNumbers.js";

/** Nothing that people have to read: it comes about by itself. */
const WAITS_FOR_ROOM = "waits for room in the group";
const ENROLLMENT_CHANGED = "This pending group enrollment was removed or changed. Scan a fresh pairing code.";

/** Who hears only after that what another has written was away. Until then both see each other's letters, and know what they do. */
const MAX_DELAY_MS = 5000;

/** Of all members together. A document takes four times as many. */
const MAX_NAMES = MAX_GROUP_DOCUMENT_REPLICA_ACTORS / 4;

type PersistState = (state: GroupSyncState) => void | Promise<void>;

export interface GroupSyncNodeOptions {
  /** Stored already. */
  readonly initialState: GroupSyncState;
  readonly localDeviceId: string;
  readonly createId: () => string;
  readonly persist: PersistState;
  /** Resolves when a power cut can't take what is stored by now; undefined when it can't already. */
  readonly whenSafe?: () => Promise<void> | undefined;
  readonly onState: (state: GroupSyncState, source: ChangeSource) => void;
  /** The live note will be cleared at another moment of this computer's clock. */
  readonly onPresentationChange?: () => void;
  /** Failures that concern members only. */
  readonly onError: (error: Error) => void;
  /**
   * Keeps notes for which the group has no place, beside the group's history. False when that can't be now: the group then keeps
   * them.
   */
  readonly keepLeftOut?: (notes: readonly NuvrelNote[], history: readonly AutoDeletedNote[]) => boolean;
  readonly now?: () => number;
}

/** The group as the relay and its clients know it. */
export interface GroupSyncView extends GroupDocumentView {
  readonly group: PairingGroupState;
}

/** What the author of an edit had before him. */
export interface ObservedGroupState {
  readonly document: GroupDocumentReplicaState;
  readonly history: readonly AutoDeletedNote[];
}

const isFull = (error: unknown): boolean =>
  error instanceof GroupDocumentReplicaError && error.code === "replica_limit";

const readGroup = rememberEach(materializeGroupControlReplica);

/** This computer's part in the group: its copy of the shared state, and the links over which that is kept equal. */
export class GroupSyncNode {
  readonly #options: GroupSyncNodeOptions;
  readonly #channel: GroupReplicaChannel<GroupSyncState>;
  readonly #clocks = new PeerClocks();
  /** Whether another member has told what he has, since this computer started. */
  #hasHeard = false;
  /** Stands behind its new name. */
  #nameNumber: number | undefined;
  #controlCommitHandler: PersistState | undefined;
  /** By note id, until the next refresh: somebody may be about to put them right. */
  readonly #mixedNumbers = new Map<string, MixedNumbers>();

  constructor(options: GroupSyncNodeOptions) {
    this.#options = options;
    const { createId, now } = options;
    this.#channel = new GroupReplicaChannel<GroupSyncState>({
      initialState: normalizeGroupSyncStateMappings(options.initialState),
      maxMessageBytes: MAX_GROUP_SYNC_STATE_BYTES,
      createId,
      now,
      validate: isGroupSyncState,
      merge: (current, offered, carrier) => {
        const merged = isGroupSyncStateWrittenOn(current, offered, carrier)
          ? offered
          : this.#mergeOffer(current, offered, carrier);
        this.#hasHeard = true;
        return merged;
      },
      persist: (state) => this.#persist(state, options.persist),
      whenSafe: options.whenSafe,
      onState: options.onState,
      onPeerClock: (carrier, sample) => {
        const before = this.autoClearPresentationDeadline;
        this.#clocks.accept(carrier, sample);
        if (this.autoClearPresentationDeadline !== before) options.onPresentationChange?.();
      },
      onError: (error, carrier) => {
        const state = this.#channel.current;
        const isMember = findActiveMember(state, ({ deviceId }) => deviceId === options.localDeviceId);
        if (isMember && (!carrier || findCarrier(state, carrier))) options.onError(error);
      },
      // Somebody who was removed still learns of it.
      maySend: ({ control }, { deviceId, fingerprintBase64 }) =>
        control.members.some(
          (member) => member.deviceId === deviceId && member.fingerprintBase64 === fingerprintBase64,
        ),
    });
    // Earlier versions left it to the author of a text to join it in. Should that fail, the next merge does it.
    this.#channel.mutate((state) => this.#write(state, joinWrittenTexts)).catch(() => {});
  }

  get state(): GroupSyncState {
    return deepCopy(this.#channel.current);
  }

  /** The same for reading only, without a copy. */
  get shared(): GroupSyncState {
    return this.#channel.current;
  }

  /** What others may have of it, for reading only. */
  get safe(): GroupSyncState {
    return this.#channel.safe;
  }

  get view(): GroupSyncView {
    return deepCopy(this.sharedView);
  }

  /** The same for reading only. What didn't change is the same object as in the view before. */
  get sharedView(): GroupSyncView {
    const { control, document } = this.#channel.current;
    return { ...readGroup(control), ...readView(document) };
  }

  /** The letters of the notes that an earlier document has with another text, by note id, for `updateDocument`. */
  readLetters(earlier?: GroupDocumentReplicaState): Map<string, Letters> {
    const { document } = this.#channel.current;
    const letters = new Map<string, Letters>();
    if (document.notes === earlier?.notes) return letters;
    for (const [id, { content, origin }] of Object.entries(document.notes))
      if (entryOf(earlier?.notes ?? {}, id)?.content !== content)
        letters.set(id, readLetters(findShownText(content), origin));
    return letters;
  }

  /** When the live note is cleared, in this computer's clock. Null while the timer is off. */
  get autoClearPresentationDeadline(): number | null {
    return this.#clocks.projectDeadline(this.#channel.current, this.#options.localDeviceId);
  }

  /** The handler has each state before it is stored, and `state` is still the one before. */
  setControlCommitHandler(handler: PersistState): void {
    this.#controlCommitHandler = handler;
  }

  attach(connection: ReplicaConnection): () => void {
    return this.#channel.attach(connection);
  }

  /** To be called every few seconds. */
  refresh(): void {
    this.#channel.refresh();
    if (this.#mixedNumbers.size === 0) return;
    const { document, history, deletedPinIds } = this.sharedView;
    const separated = separateNumbers(document, this.#mixedNumbers);
    this.#mixedNumbers.clear();
    // Where there is no space, they stay as they are.
    this.updateDocument(document, separated, history, deletedPinIds).catch(() => {});
  }

  drain(): Promise<void> {
    return this.#channel.drain();
  }

  waitForOutbound(signal: AbortSignal): Promise<void> {
    return this.#channel.waitForOutbound(signal);
  }

  close(): void {
    this.#channel.close();
  }

  /** What an edit that begins now starts from, for `updateDocument`. */
  observe(): ObservedGroupState {
    const { document } = this.#channel.current;
    return { document, history: readView(document).history };
  }

  /**
   * Writes what is different between two documents of the room. Resolves when that is stored and offered. `observed`
   * is the state from which `before` was taken. Fails when the group has become part of another one since, even while the
   * change waited for its turn: the notes have other ids there.
   */
  updateDocument(
    before: LiveDocument,
    after: LiveDocument,
    history: readonly AutoDeletedNote[],
    deletedPinIds: readonly string[],
    observed = this.observe(),
    /** Those of the texts after, by note id. Where they are missing, the texts are compared. */
    letters?: ReadonlyMap<string, Letters>,
    persist?: PersistState,
  ): Promise<void> {
    const change = (state: GroupSyncState) => {
      const { document: known, history: beforeHistory } = observed;
      if (known.groupId !== state.document.groupId)
        throw new Error("The group has become part of another one. Make the change again.");
      const actorId = this.#actorId(state, this.#localMember(state));
      const edited = writeEdit(state.document, actorId, before, after, history, deletedPinIds, {
        beforeHistory,
        beforeClock: known.clock,
      });
      const actor = groupDocumentActor(known.groupId, actorId);
      const writer = new DocumentWriter(edited, actor, state.document);
      const seen = { ...edited, clock: known.clock };
      continueClearedNote(writer, state.document, seen, this.#now());
      keepSavedNotes(writer, state.document, seen);
      keepUnreadTexts(writer, state.document, { actor, before, after, observed: known, letters });
      const readSides = () => [readView(state.document).document, { ...after, active: after.live }];
      startSharedTimer(writer, readSides, this.#now());
      // Of what is frozen, the view that the next two steps take is remembered.
      const written = freezeDeep(writer.document);
      const next = freezeDeep(makeRoom(written));
      assertState(next);
      if (next !== written) this.#options.onError(new Error(IS_IN_HISTORY));
      return { ...state, document: next };
    };
    return this.#channel.mutate(change, persist && ((state) => this.#persist(state, persist)));
  }

  rename(deviceId: string, name: string): Promise<void> {
    const operationId = this.#options.createId();
    return this.#channel.mutate((state) => ({
      ...state,
      control: renameGroupControlMember(
        state.control,
        this.#localMember(state),
        groupSyncMember(state, deviceId),
        name,
        operationId,
      ),
    }));
  }

  async remove(deviceId: string): Promise<void> {
    const shared = this.#channel.current;
    const [wanted, author] = [groupSyncMember(shared, deviceId), this.#localMember(shared)];
    const operationId = this.#options.createId();
    await this.#channel.mutate((state) => {
      const [target, local] = [groupSyncMember(state, deviceId), this.#localMember(state)];
      if (
        state.control.groupId !== shared.control.groupId ||
        !sameRef(target, wanted) ||
        !sameRef(local, author)
      )
        throw new Error("Device membership changed. Try removing it again.");
      return { ...state, control: removeGroupControlMember(state.control, local, target, operationId) };
    });
  }

  /** Takes over who belongs to the group, and nothing else, from another member. */
  acceptControlNotice(
    notice: Pick<GroupSyncState, "version" | "control" | "merges">,
    sender: GroupSyncCarrier,
  ): Promise<void> {
    return this.#channel.mutate((state) => {
      const { version, control, merges } = notice;
      const { document, documentMappings } = state;
      if (control.groupId !== state.control.groupId) {
        const carrier = groupSyncMember(state, sender.deviceId, sender.fingerprintBase64);
        const local = this.#localMember(state);
        // Either side may have been away from the merge.
        const receipts = [...state.merges, ...merges];
        return { ...state, control: learnOwnRemoval(state.control, control, carrier, receipts, local) };
      }
      return mergeGroupSyncStates(state, { version, control, document, merges, documentMappings }, sender);
    });
  }

  /**
   * Takes over the one group that this device and the other one have agreed on. That has seen all of either; `remoteClock`
   * tells what the other group had seen before.
   */
  commitPairing(
    proposal: GroupSyncState,
    remote: GroupControlMember,
    remoteClock?: CausalClock,
  ): Promise<void> {
    return this.#channel.mutate((state) => {
      const local = this.#localMember(state);
      const proposed = findCarrier(proposal, local);
      const joining = findCarrier(proposal, remote);
      if (!proposed || !joining) throw new Error("This device is no longer a member of the group.");
      if (
        proposed.enrollmentId !== local.enrollmentId ||
        joining.enrollmentId !== remote.enrollmentId ||
        state.control.removals.some((removal) => sameRef(removal, remote))
      )
        throw new Error(ENROLLMENT_CHANGED);
      const merged = this.#merge(state, proposal, local, remoteClock);
      if (![local, remote].every((member) => findCarrier(merged, member)))
        throw new Error(ENROLLMENT_CHANGED);
      return merged;
    });
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }

  /**
   * As whom this computer writes. Its files may be from a backup, and others know what it has lost: the next numbers of the former name
   * may be taken, so each start gives it a new one. Names stay in the document for good, so there are not too many of them.
   */
  #actorId(state: GroupSyncState, member: GroupControlMember): string {
    const isOther = ({ deviceId, deviceKind }: GroupControlMember) =>
      deviceKind === "desktop" && deviceId !== member.deviceId;
    const hasRoom = Object.keys(state.document.clock).length < MAX_NAMES;
    if (!this.#hasHeard && hasRoom && findActiveMember(state, isOther)) this.#nameNumber ??= this.#now();
    return this.#nameNumber === undefined
      ? findActorId(state, member)
      : `${groupSyncDocumentActor(member)}:${this.#nameNumber}`;
  }

  #localMember(state: GroupSyncState): GroupControlMember {
    return groupSyncMember(state, this.#options.localDeviceId);
  }

  async #persist(state: GroupSyncState, persist: PersistState): Promise<void> {
    await this.#controlCommitHandler?.(state);
    await persist(state);
  }

  /** Where both are too large together, one of the two computers keeps some of its pins to itself. */
  #mergeOffer(current: GroupSyncState, offered: GroupSyncState, carrier: GroupSyncCarrier): GroupSyncState {
    try {
      return this.#merge(current, offered, carrier);
    } catch (error) {
      const { keepLeftOut, localDeviceId, onError } = this.#options;
      const smaller = isFull(error) && keepLeftOut && leaveOut(current.document, offered.document);
      if (!smaller) throw error;
      // What both take out would be too much: the first one does it, if it can. A phone has no history of its own.
      const isTheirs =
        findCarrier(current, carrier)?.deviceKind === "desktop" &&
        carrier.deviceId < localDeviceId &&
        leaveOut(offered.document, current.document) !== null;
      if (isTheirs) throw new Error(WAITS_FOR_ROOM);
      const merged = this.#merge({ ...current, document: smaller.state }, offered, carrier);
      if (!keepLeftOut(smaller.notes, readView(merged.document).history)) throw new Error(WAITS_FOR_ROOM);
      onError(new Error(IS_IN_HISTORY));
      return merged;
    }
  }

  #merge(
    current: GroupSyncState,
    offered: GroupSyncState,
    carrier: GroupSyncCarrier,
    pairedClock?: CausalClock,
  ): GroupSyncState {
    const merged = mergeGroupSyncStates(current, offered, carrier);
    const { groupId } = merged.document;
    // Who learns late that the group has joined another one may have deleted what others write in there.
    const inGroup = ({ document }: GroupSyncState) =>
      document.groupId === groupId ? document : forkGroupDocumentReplica(document, groupId).state;
    const theirs = inGroup(offered);
    const sides = [inGroup(current), pairedClock ? { ...theirs, clock: pairedClock } : theirs] as const;
    const unmoved = forgetMoved(sides, merged.document);
    if (unmoved !== sides) this.#options.onError(new Error(IS_IN_HISTORY));
    return this.#write(merged, (writer) => {
      if (pairedClock && wasRemovedSince(pairedClock, current.document.clock))
        keepOwnNotes(writer, unmoved[0]);
      continueClearedNote(writer, sides[0], sides[1], this.#now(), current.document.groupId);
      continueClearedNote(writer, sides[1], sides[0], this.#now(), offered.document.groupId);
      keepSavedNotes(writer, sides[0], sides[1]);
      keepSavedNotes(writer, sides[1], sides[0]);
      // Not in the proposal: other versions work that out too, and must come to the same.
      if (current.document.groupId !== groupId) writer.fillLiveNote(sides[0], sides[1].clock);
      const { notes } = writer.document;
      // Whoever comes back leaves it to the others to keep theirs apart from what he has made of it.
      const comesBack = pairedClock && wasRemovedSince(current.document.clock, pairedClock);
      for (const [id, { joined }] of comesBack ? [] : joinWrittenTexts(writer)) {
        // One of them may still be writing there.
        const heardUntil = Math.min(...sides.map((side) => entryOf(side.notes, id)?.updatedAt ?? 0));
        if (this.#now() - heardUntil < MAX_DELAY_MS) continue;
        const mixed = findMixedNumbers(writer.actor, notes[id]!, joined);
        if (mixed.size > 0) this.#mixedNumbers.set(id, mixed);
      }
      joinContinuedNotes(writer, sides);
      keepUnseenNotes(writer, unmoved);
      // Only now: what goes here is in another pin, and nobody has deleted it.
      joinSamePins(writer, sides);
      if (merged.document.history !== current.document.history) writer.joinHistory();
      startSharedTimer(writer, () => sides.map((side) => readView(side).document), this.#now());
    });
  }

  /** The state with what this computer adds by itself. Throws when there is no space for that. */
  #write(state: GroupSyncState, add: (writer: DocumentWriter) => void): GroupSyncState {
    const member = findActiveMember(state, ({ deviceId }) => deviceId === this.#options.localDeviceId);
    if (!member) return state;
    const actor = groupDocumentActor(state.document.groupId, this.#actorId(state, member));
    const writer = new DocumentWriter(state.document, actor);
    add(writer);
    const document = makeRoom(writer.document);
    if (document === state.document) return state;
    try {
      assertJoined(document);
    } catch (error) {
      // Without it, words that somebody has deleted unread would be gone.
      if (isFull(error)) throw error;
      return state;
    }
    if (document !== writer.document) this.#options.onError(new Error(IS_IN_HISTORY));
    return { ...state, document };
  }
}
