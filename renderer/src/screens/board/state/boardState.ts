import {
  type AutoDeletedNote,
  type KeptTexts,
  type LiveDocument,
  type NoteColor,
  type NuvrelNote,
  renameKeys,
} from "@vantorel/protocol";
import type { DocumentChange } from "../../content/noteChanges.js";
import type { Point } from "../geometry/zoom.js";
import type { BoardLayout } from "./boardRecords.js";

/** What stands open beside the cards; never more than one. */
export type BoardPanel = "history" | "search" | "options" | "filter" | "clear" | "delete";

/** A question has to be answered before anything else is done: whether all pins go, or the selected ones. */
export const isAsking = ({ panel }: Pick<BoardState, "panel">): boolean =>
  panel === "clear" || panel === "delete";

/** An attachment, which is then selected, or a point of the card in board units. */
export type InitialPlace = string | Point;

/** What this window alone knows of its board. The pins themselves are in the shared document. */
export interface BoardState extends BoardLayout {
  /** Ids of pins in the order in which they were selected. */
  readonly selection: readonly string[];
  /** The selected pin that has the actions when several are. */
  readonly anchor: string | null;
  /** The pin that is open in its card. */
  readonly editing: string | null;
  /** Where one begins in the pin that opens: at the end of its text when null. */
  readonly initialPlace: InitialPlace | null;
  readonly hovered: string | null;
  /** Cards are being dragged or resized: those that nobody sees follow afterwards. */
  readonly isHolding: boolean;
  readonly panel: BoardPanel | null;
  /** The history's entry that is looked at. */
  readonly shownEntry: string | null;
  readonly query: string;
  /**
   * The pin that one looks at among those that were found, as it was when one came to it: written in, it keeps its place, and
   * once it is gone, the next one has that.
   */
  readonly result: NuvrelNote | null;
  /** Only pins of these colours are shown; all when there are none. */
  readonly filter: readonly NoteColor[];
  /** A sentence that says what went wrong. */
  readonly error: string | null;
}

export const openBoardState = (layout: BoardLayout): BoardState => ({
  ...layout,
  selection: [],
  anchor: null,
  editing: null,
  initialPlace: null,
  hovered: null,
  isHolding: false,
  panel: null,
  shownEntry: null,
  query: "",
  result: null,
  filter: [],
  error: null,
});

/** The board's part of the window's session. */
export interface BoardHost {
  readonly code: string;
  /** Of the group that the pins belong to. */
  readonly groupId: string;
  readonly document: LiveDocument;
  /** Former ids of pins, with the present ones. */
  readonly renamedNotes?: ReadonlyMap<string, string>;
  /** What the pins have of the texts that stood there before, where comparing can't tell. */
  readonly keptTexts?: KeptTexts;
  readonly autoDeletedNotes: readonly AutoDeletedNote[];
  /** The relay is there. */
  readonly isSynchronized: boolean;
  /** Documents that were taken over from the main window. */
  readonly primaryJournalArrivalRevision: number;
  /** Returns the document after the change; the same one when it was refused. */
  setDocument(change: DocumentChange): LiveDocument;
  archiveDeletedNotes(notes: readonly NuvrelNote[]): AutoDeletedNote[] | null;
  returnToHistory(entries: readonly AutoDeletedNote[]): void;
  restoreAutoDeletedNote(historyId: string, updatedAt?: number): NuvrelNote | null;
  deleteAutoDeletedNote(historyId: string): void;
}

/** The same board, whose pins have other ids now. */
export function renameInState(state: BoardState, names: ReadonlyMap<string, string>): BoardState {
  const nameOf = (id: string) => names.get(id) ?? id;
  const nameOfOne = (id: string | null) => (id === null ? null : nameOf(id));
  return {
    ...state,
    positions: renameKeys(state.positions, names),
    sizes: renameKeys(state.sizes, names),
    order: state.order.map(nameOf),
    selection: state.selection.map(nameOf),
    anchor: nameOfOne(state.anchor),
    editing: nameOfOne(state.editing),
    hovered: nameOfOne(state.hovered),
    result: state.result && { ...state.result, id: nameOf(state.result.id) },
  };
}

export const NOTHING_SELECTED = {
  selection: [],
  anchor: null,
  editing: null,
  initialPlace: null,
} as const satisfies Partial<BoardState>;

/** What is selected and open, without the pins that are gone. */
export const keepPresent = (
  { selection, anchor, editing }: BoardState,
  isPresent: (id: string) => boolean,
): Partial<BoardState> => ({
  selection: selection.filter((id) => isPresent(id)),
  anchor: anchor !== null && isPresent(anchor) ? anchor : null,
  ...(editing !== null && !isPresent(editing) && { editing: null, initialPlace: null }),
});

export const selectOnlyPin = (id: string) =>
  ({ selection: [id], anchor: id, editing: null, initialPlace: null }) satisfies Partial<BoardState>;

export const openPinInPlace = (id: string, initialPlace: InitialPlace | null = null) =>
  ({ selection: [id], anchor: id, editing: id, initialPlace }) satisfies Partial<BoardState>;
