/*
 * Provides sample documents and simulated computers that share a group state without a network.
 * Each Computer holds one whole state, and an edit, a receipt, a pairing or a return to being
 * alone computes a new one and stores it through the setter, which freezes it. States that are
 * merged from another computer pass through JSON text first, as they would on a connection. Times
 * are passed in by the caller, so a run can be repeated exactly.
 */
import type { AutoDeletedNote, LiveDocument } from "../../../src/document/types.js";
import {
  createGroupControlReplica,
  createGroupDocumentReplica,
  findNextAdmission,
  type GroupControlMemberRef,
  type GroupSyncState,
  groupSyncDocumentActor,
  groupSyncMember,
  materializeGroupDocumentReplica,
  mergeGroupSyncStates,
  noteVariants,
  prepareGroupSyncMerge,
  resetGroupSyncStateForStandalone,
  sameRef,
  updateGroupDocumentReplica,
} from "../../../src/group/index.js";
import type { NuvrelNote } from "../../../src/note/types.js";

/**
 * `index` has to be from 0 to 9, since it picks one of ten letters: 2 gives a text that starts
 * with C.
 */
export const fingerprint = (index: number): string => `${"ABCDEFGHIJ"[index]}${"A".repeat(20)}A==`;

export const emptyNote = (id: string, fields: Partial<NuvrelNote> = {}): NuvrelNote => ({
  id,
  text: "",
  color: null,
  attachments: [],
  drawings: [],
  createdAt: 0,
  updatedAt: 0,
  ...fields,
});

export function documentOf(live: NuvrelNote, pins: NuvrelNote[] = []): LiveDocument {
  const timer = { autoClearSeconds: 0, autoClearDeadline: null } as const;
  // `active` and `live` are the same object here; after a trip through JSON they are two equal
  // ones.
  return { active: live, live, pins, defaultColor: "default", ...timer, version: 1 };
}

/** The state of a computer that has never met another one. */
export function standaloneState(index: number, document = documentOf(emptyNote("live"))): GroupSyncState {
  const deviceId = `pc${index}`;
  const groupId = `local:${deviceId}`;
  // The enrollment ends in /1 here, and startAlone later puts its time there, which keeps the
  // admissions of one device apart.
  const member = {
    deviceId,
    enrollmentId: `${deviceId}/1`,
    fingerprintBase64: fingerprint(index),
    deviceKind: "desktop" as const,
    deviceName: `Computer ${index}`,
    pairedAt: 1000 + index,
  };
  return {
    version: 1,
    control: createGroupControlReplica({ groupId, incarnationId: `first ${groupId}`, members: [member] }),
    document: createGroupDocumentReplica(groupId, document),
    merges: [],
    documentMappings: [],
  };
}

/** What is sent arrives as text. */
export const overTheWire = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

/** Whoever alters a state instead of replacing it throws. */
function freeze<Value>(value: Value): Value {
  // A frozen part is taken to be frozen all the way down, so what a new state keeps from the
  // former one is not walked again. That holds because the parts are frozen before the object
  // around them.
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  for (const part of Object.values(value)) freeze(part);
  return Object.freeze(value);
}

/** A desktop with its copy of the shared state, without any network. */
export class Computer {
  readonly deviceId: string;
  readonly fingerprintBase64: string;

  /**
   * The constructor fills this through the setter, so the first state is frozen as well; the `!`
   * is needed because the compiler does not follow that path.
   */
  #state!: GroupSyncState;

  constructor(
    readonly index: number,
    state: GroupSyncState = standaloneState(index),
  ) {
    this.state = state;
    this.deviceId = `pc${index}`;
    this.fingerprintBase64 = fingerprint(index);
  }

  get state(): GroupSyncState {
    return this.#state;
  }

  set state(state: GroupSyncState) {
    this.#state = freeze(state);
  }

  get member(): GroupControlMemberRef {
    return groupSyncMember(this.state, this.deviceId, this.fingerprintBase64);
  }

  get isMember(): boolean {
    return this.lists(this);
  }

  get view() {
    return materializeGroupDocumentReplica(this.state.document);
  }

  get text(): string {
    return JSON.stringify(this.state);
  }

  /** Whether the other one is a member here, under the admission that it goes by now. */
  lists(other: Computer): boolean {
    const { members, removals } = this.state.control;
    // Takes the other computer's latest admission that its own state has not removed. If there is
    // none, the answer is false.
    const current = other.state.control.members.findLast(
      (member) =>
        member.deviceId === other.deviceId &&
        !other.state.control.removals.some((removal) => sameRef(removal, member)),
    );
    // The same admission must be known here and not removed here. An entry for the device under an
    // earlier admission is not enough.
    return (
      current !== undefined &&
      members.some((member) => sameRef(member, current)) &&
      !removals.some((removal) => sameRef(removal, current))
    );
  }

  /** An edit of the document as it is now, or as it was when `observed` was taken. */
  edit(
    change: (document: LiveDocument) => LiveDocument,
    deletedPinIds: string[] = [],
    observed = this.state,
    changeHistory = (history: AutoDeletedNote[]) => history,
  ): void {
    // The change is applied to the document as observed, while the update below goes into the
    // current state. The observed clock tells the replica which later edits the author had not
    // seen.
    const { document, history } = materializeGroupDocumentReplica(observed.document);
    const actor = groupSyncDocumentActor(this.member as never);
    const after = { ...change(document), version: document.version + 1 };
    this.state = {
      ...this.state,
      document: updateGroupDocumentReplica(
        this.state.document,
        actor,
        document,
        after,
        changeHistory(history),
        deletedPinIds,
        {
          beforeHistory: history,
          beforeClock: observed.document.clock,
        },
      ),
    };
  }

  /** Every text that a note has, joined: what a computer shows after two wrote at once. */
  fullText(note: NuvrelNote): string {
    const stored = this.state.document.notes[note.id];
    const words = stored ? noteVariants(note.id, stored).flatMap(({ text }) => text.split(" ")) : [];
    // The set drops words that the variants share: "milk bread" and "milk tea" become "milk bread
    // tea". The filter removes the empty string that splitting an empty text gives.
    return [...new Set([...words, ...note.text.split(" ")])].filter(Boolean).join(" ");
  }

  receive(from: Computer): void {
    // Only the receiver changes; the sender learns nothing from this.
    this.state = mergeGroupSyncStates(this.state, overTheWire(from.state), from);
  }

  /** A pairing that both complete, or only this one when the connection breaks. */
  pair(other: Computer, now: number, completes = true): void {
    // Both members are read before either state is replaced, so the proposal names them as they
    // were when the pairing began.
    const [ours, theirs] = [this.member, other.member];
    const proposal = prepareGroupSyncMerge(
      this.state,
      overTheWire(other.state),
      { localMember: ours, remoteMember: theirs },
      now,
    );
    // Both sides merge the same proposal. Without `completes` the other one keeps its old state,
    // so only this computer knows of the pairing.
    this.state = mergeGroupSyncStates(this.state, proposal, this);
    if (completes) other.state = mergeGroupSyncStates(other.state, overTheWire(proposal), other);
  }

  startAlone(now: number): void {
    const { control } = this.state;
    // A device can be listed more than once after several admissions; the last entry carries its
    // current details.
    const former = control.members.findLast(({ deviceId }) => deviceId === this.deviceId)!;
    const groupId = `local:${this.deviceId}`;
    // The computer goes back to the local group it started in, under that group's known
    // incarnation. The alias has to be there, or reading its id throws. The new enrollment id is
    // made from `now`, so each return needs a time of its own.
    this.state = resetGroupSyncStateForStandalone(this.state, {
      groupId,
      incarnationId: control.aliases.find((alias) => alias.groupId === groupId)!.incarnationId,
      members: [
        {
          ...former,
          enrollmentId: `${this.deviceId}/${now}`,
          pairedAt: findNextAdmission(control, this.deviceId, now),
        },
      ],
    });
  }
}
