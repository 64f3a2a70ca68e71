import { compareHistoryEntries, cutHistory } from "../../document/history.js";
import { preserveLocalActiveNavigation } from "../../document/liveDocument.js";
import type { AutoDeletedNote, LiveDocument } from "../../document/types.js";
import { hasNuvrelNoteContent } from "../../note/note.js";
import type { DrawingPath, NuvrelNote } from "../../note/types.js";
import { canonicalJson, digest } from "../../values/canonicalJson.js";
import { deepEqualSameKeys } from "../../values/equality.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import { rememberEach } from "../../values/rememberEach.js";
import type {
  CausalRegister,
  GroupDocumentReplicaState,
  GroupDocumentView,
  ReplicatedNote,
  TextVersion,
} from "../records.js";
import { FALLBACK_LIVE_PREFIX, IMPORTED_NOTE_PREFIX, scopedHash } from "./identities.js";
import { findLiveIds, isDeletedDrawing, isEmptyText, isPinned } from "./notes.js";
import { entryOf, winner } from "./registers.js";
import { MAX_FORMER_LIVE_TOMBSTONES, MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES } from "./tombstones.js";

type Timer = GroupDocumentReplicaState["timer"][number];

/** Texts written at the same time, the one to be shown last. Empty ones come first, so that they never hide words. */
function distinctTexts(content: readonly TextVersion[]): readonly TextVersion[] {
  if (content.length === 1) return content;
  const distinct = content.filter(
    ({ value }, index) => content.findIndex((other) => deepEqualSameKeys(other.value, value)) === index,
  );
  const isEmpty = ({ value }: TextVersion) => isEmptyText(value);
  return [...distinct.filter(isEmpty), ...distinct.filter((version) => !isEmpty(version))];
}

/** The version that everybody sees. */
export const findShownText = (content: readonly TextVersion[]): TextVersion => distinctTexts(content).at(-1)!;

function visibleDrawings(drawings: ReplicatedNote["drawings"]): DrawingPath[] {
  return Object.keys(drawings)
    .sort(compareStableIdentifiers)
    .map((id) => drawings[id]!)
    .filter((register) => !isDeletedDrawing(register))
    .map((register) => winner(register)!);
}

/** Every text that the note has at the moment, as a note of its own; the last one is shown. */
export function noteVariants(id: string, note: ReplicatedNote): NuvrelNote[] {
  const layout = winner(note.layout);
  const { createdAt, createdByClientId } = winner(note.metadata);
  const drawings = visibleDrawings(note.drawings);
  return distinctTexts(note.content).map(({ value: { text, attachments, richText } }) => ({
    id,
    text,
    attachments: [...attachments],
    ...(richText !== undefined && { richText }),
    color: winner(note.color),
    drawings,
    createdAt,
    ...(createdByClientId !== undefined && { createdByClientId }),
    ...(layout !== null && { layout }),
    updatedAt: note.updatedAt,
  }));
}

/** A note as it is shown, and whether somebody has saved it. */
interface ShownNote {
  readonly note: NuvrelNote;
  readonly isSaved: boolean;
}

const shownNotes = new WeakMap<ReplicatedNote, ShownNote>();

/** The text that is shown. States never alter a note, so that most of them needn't be worked out again. */
function showNote(id: string, note: ReplicatedNote): ShownNote {
  const known = shownNotes.get(note);
  if (known?.note.id === id) return known;
  const shown = { note: noteVariants(id, note).at(-1)!, isSaved: isPinned(note) };
  if (!Object.isFrozen(note)) return shown;
  Object.freeze(shown.note.attachments);
  Object.freeze(shown.note.drawings);
  Object.freeze(shown.note);
  shownNotes.set(note, shown);
  return shown;
}

/** Ids with a number in them sort after all others, the newest last: so the newest keep their tombstones. */
const NUMBERED_LIVE_ID = /^group-live:ffff([0-9a-f]{12})[0-9a-f]{48}$/;

function numberedLiveId(groupId: string, number: number): string {
  const digits = number.toString(16).padStart(12, "0");
  return `${FALLBACK_LIVE_PREFIX}ffff${digits}${digest([groupId, number]).slice(16)}`;
}

/**
 * The id of the next live note when the last one was deleted: the same on every member, and never one that was used
 * before. As long as all former ones have tombstones, the first that has none is found by halves. Later ids have
 * a number in them.
 */
function findFallbackLiveId({ groupId, deletedPinIds, notes, liveId }: GroupDocumentReplicaState): string {
  const deleted = new Set(deletedPinIds);
  const isTaken = (id: string) => deleted.has(id) || Object.hasOwn(notes, id);
  const isUsed = (id: string) => isTaken(id) || isTaken(IMPORTED_NOTE_PREFIX + scopedHash(groupId, id));
  const formerLive = deletedPinIds.filter((id) => id.startsWith(FALLBACK_LIVE_PREFIX));
  const numbers = [...formerLive.slice(-1), ...liveId.map(({ value }) => value), ...Object.keys(notes)]
    .map((id) => NUMBERED_LIVE_ID.exec(id)?.[1])
    .filter((digits) => digits !== undefined)
    .map((digits) => Number.parseInt(digits, 16));
  const isComplete =
    formerLive.length < MAX_FORMER_LIVE_TOMBSTONES &&
    deletedPinIds.length < MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES;
  if (numbers.length > 0 || !isComplete) {
    let number = 1 + Math.max(0, ...numbers);
    while (isUsed(numberedLiveId(groupId, number))) number++;
    return numberedLiveId(groupId, number);
  }
  const idOf = (index: number) => FALLBACK_LIVE_PREFIX + digest(index === 0 ? groupId : [groupId, index]);
  if (!isUsed(idOf(0))) return idOf(0);
  let [used, free] = [0, 1];
  while (isUsed(idOf(free))) [used, free] = [free, free * 2];
  while (free - used > 1) {
    const middle = (used + free) >> 1;
    if (isUsed(idOf(middle))) used = middle;
    else free = middle;
  }
  return idOf(free);
}

/** A state is never altered and is looked at many times, and the search takes longer than all the rest. */
const fallbackLiveId = rememberEach(findFallbackLiveId);

const emptyLiveNote = (id: string): NuvrelNote => ({
  id,
  text: "",
  attachments: [],
  drawings: [],
  color: null,
  createdAt: 0,
  updatedAt: 0,
});

/** Who turns the timer off wins over whoever sets it at the same time. */
const selectedTimer = ({ timer }: GroupDocumentReplicaState): Timer =>
  timer.find(({ value }) => value.autoClearSeconds === 0) ?? timer.at(-1)!;

/** The timer in force and who wrote it: the deadline stands in that member's clock. */
export const selectedGroupDocumentTimer = (state: GroupDocumentReplicaState): Timer => {
  const { actor, counter, value } = selectedTimer(state);
  return { actor, counter, value: { ...value } };
};

/** The version that is shown, of those that several computers have written at once. */
export function latestEntry(register: CausalRegister<AutoDeletedNote>): AutoDeletedNote {
  const [first, ...others] = register.map(({ value }) => value) as [AutoDeletedNote, ...AutoDeletedNote[]];
  const isLater = (entry: AutoDeletedNote, than: AutoDeletedNote) =>
    entry.deletedAt === than.deletedAt
      ? canonicalJson(entry) > canonicalJson(than)
      : entry.deletedAt > than.deletedAt;
  return others.reduce((latest, entry) => (isLater(entry, latest) ? entry : latest), first);
}

/** Every entry that the state holds, newest first. */
export const allHistory = (history: GroupDocumentReplicaState["history"]): AutoDeletedNote[] =>
  Object.values(history).map(latestEntry).sort(compareHistoryEntries);

const views = new WeakMap<GroupDocumentReplicaState, GroupDocumentView>();

/** The document that the members see, for reading only. The state must be well-formed. */
export function readView(state: GroupDocumentReplicaState): GroupDocumentView {
  const view = views.get(state) ?? composeView(state);
  // Whoever shows a state, writes on it or merges with it asks for this.
  if (Object.isFrozen(state)) views.set(state, view);
  return view;
}

function composeView(state: GroupDocumentReplicaState): GroupDocumentView {
  const { notes } = state;
  const stored = state.liveId.findLast(({ value: id }) => {
    const note = entryOf(notes, id);
    return note !== undefined && !isPinned(note);
  });
  const liveId = stored?.value ?? fallbackLiveId(state);
  const formerLive = new Set(findLiveIds(state));

  let live: NuvrelNote | undefined;
  const pins: NuvrelNote[] = [];
  for (const id of Object.keys(notes)) {
    const { note, isSaved } = showNote(id, notes[id]!);
    if (id === liveId) live = note;
    else if (isSaved || (formerLive.has(id) && hasNuvrelNoteContent(note))) pins.push(note);
  }
  live ??= emptyLiveNote(liveId);
  pins.sort((left, right) => left.createdAt - right.createdAt || compareStableIdentifiers(left.id, right.id));

  const { autoClearSeconds, autoClearDeadline } = selectedTimer(state).value;
  return {
    document: {
      active: live,
      live,
      pins,
      defaultColor: winner(state.defaultColor),
      autoClearSeconds,
      autoClearDeadline,
      version: state.documentVersion,
    },
    history: cutHistory(allHistory(state.history)),
    deletedPinIds: [...state.deletedPinIds],
  };
}

/**
 * The note in which people go on when the live note of a group is gone. Where that group has joined this one, it is a pin, under the
 * id that it has when they bring it along.
 */
export function findNextLiveId(state: GroupDocumentReplicaState, groupId: string): string {
  if (groupId === state.groupId) return readView(state).document.live.id;
  const id = findFallbackLiveId({ ...state, groupId, liveId: [], notes: {} });
  return IMPORTED_NOTE_PREFIX + scopedHash(groupId, id);
}

/** The view with the note kept open that somebody looks at. */
export const keepNavigation = (view: GroupDocumentView, navigation?: LiveDocument): GroupDocumentView =>
  navigation ? { ...view, document: preserveLocalActiveNavigation(navigation, view.document) } : view;
