import {
  composeRenames,
  findNote,
  type LiveDocument,
  type NuvrelNote,
  newNoteIds,
  renameNotes,
} from "@vantorel/protocol";
import type { PinPositions, Size } from "../geometry/board.js";
import { resolvePinCardSize } from "../geometry/cardSize.js";
import { resolvePinBoardPositions } from "../geometry/effectivePositions.js";
import type { Point } from "../geometry/zoom.js";
import type { BoardViewport } from "../viewport/BoardViewport.js";
import {
  filterPins,
  rememberLast,
  searchPins,
  sortAround,
  sortBackToFront,
  sortNewestFirst,
} from "./boardLists.js";
import { type BoardLayout, type BoardView, writeBoardLayout } from "./boardRecords.js";
import { type BoardHost, type BoardState, openBoardState, renameInState } from "./boardState.js";
import type { RecordKeeper } from "./RecordKeeper.js";
import { type BoardHistory, EMPTY_BOARD_HISTORY, renamePins } from "./undoSteps.js";

/**
 * The board of this window: what it knows itself, and the shared document as it was last. Everything that the user does
 * works on it at once; the screen follows.
 */
export class Board {
  #state: BoardState;
  #host: BoardHost;
  /** The newest one: the session's own reaches the screen a moment later. */
  #shared: LiveDocument;
  /** The open pin where others have deleted it: it stays until it is closed, and comes back with the next letter. */
  #deleted: NuvrelNote | null = null;
  readonly #listeners = new Set<() => void>();
  history: BoardHistory = EMPTY_BOARD_HISTORY;
  /** Pins that the board has seen; others have just arrived. */
  knownPinIds: ReadonlySet<string>;
  hasSeenFirstSync = false;
  /** The open pin as it was last written here; null while nothing was. */
  written: NuvrelNote | null = null;
  /** What was seen before new pins were shown, as long as these are still seen; `arrived` are those from elsewhere. */
  leftView: {
    readonly view: BoardView;
    readonly since: BoardView;
    readonly arrived: readonly NuvrelNote[];
  } | null = null;
  /** The places where a pin's card has what is searched for, in board units; told by the screen. */
  findMatches: (id: string, query: string) => readonly Point[] = () => [{ x: 0, y: 0 }];
  /** Where a line of a pin's text begins in its card, in board units; told by the screen. */
  findLine: (id: string, line: number) => Point = () => ({ x: 0, y: 0 });
  /** Somebody looks at the board, or is about to press something there; told by the screen. */
  isInUse: () => boolean = () => false;
  /** Finds out the heights that were only estimated so far, before pins are laid beside each other; done by the screen. */
  measureLongPins: (pins: readonly NuvrelNote[]) => void = () => {};
  /** Former ids of pins, with the present ones. */
  renamedNotes: ReadonlyMap<string, string>;
  /** Those that the session has told. */
  #toldNames: ReadonlyMap<string, string>;
  /** The ids that renamed pins had at first. */
  readonly #firstIds = new Map<string, string>();

  constructor(
    host: BoardHost,
    layout: BoardLayout,
    readonly viewport: BoardViewport,
    readonly records: RecordKeeper,
  ) {
    this.#host = host;
    this.#shared = host.document;
    this.#toldNames = this.renamedNotes = host.renamedNotes ?? new Map();
    this.#state = openBoardState(layout);
    const ids = host.document.pins.map(({ id }) => id);
    this.knownPinIds = new Set(layout.isManual ? ids.filter((id) => layout.positions.has(id)) : ids);
    this.records.note(this.#listRecords);
  }

  get host(): BoardHost {
    return this.#host;
  }

  /** What all have, with the open pin also where others have deleted that. */
  get document(): LiveDocument {
    return this.#deleted ? this.#addPin(this.#shared, this.#deleted) : this.#shared;
  }

  /** The open pin, where others have deleted it. */
  get deletedPin(): NuvrelNote | null {
    return this.#deleted;
  }

  readonly getState = (): BoardState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  change(changed: Partial<BoardState>): void {
    const before = this.#state;
    const names = Object.keys(changed) as (keyof BoardState)[];
    if (names.every((name) => changed[name] === before[name])) return;
    this.#state = { ...before, ...changed };
    if (this.#state.editing !== before.editing) this.written = this.#deleted = null;
    const isMoved = (["positions", "sizes", "order", "isManual"] as const).some(
      (name) => this.#state[name] !== before[name],
    );
    if (isMoved) this.records.note(this.#listRecords);
    for (const listener of [...this.#listeners]) listener();
  }

  /** Takes over what the session shows now. */
  receive(host: BoardHost): void {
    const { pins } = this.document;
    if (host.renamedNotes) this.#followNames(host.renamedNotes);
    this.#hear(host.document); // with the history from before: a restored pin has left the new one
    this.#host = host;
    if (pins !== this.document.pins) this.records.note(this.#listRecords);
  }

  /** Takes over what others have done. Whoever has a pin open may write on in it at any moment, however long he thinks. */
  #hear(document: LiveDocument): void {
    const open = this.findPin(this.#state.editing);
    this.#shared = document;
    this.#deleted = open && !findNote(document, open.id) ? open : null;
    const returnedId = this.#deleted && this.#findReturnedId(this.#deleted.id);
    if (!returnedId) return;
    this.#rename(new Map([[this.#deleted!.id, returnedId]]));
    this.#deleted = null;
  }

  /** Where others have brought a deleted pin back: by writing on in it, or from the history. */
  #findReturnedId(deletedId: string): string | undefined {
    const entries = this.#host.autoDeletedNotes.filter(({ note }) => note.id === deletedId);
    return [deletedId, ...entries.map(({ id }) => id)]
      .map((id) => newNoteIds(id).next().value)
      .find((id) => !this.knownPinIds.has(id) && findNote(this.#shared, id));
  }

  /** The open pin is there for all again. Its id counts as deleted, so the session gives it the next one. False when it refused. */
  bringBackDeletedPin(): boolean {
    const pin = this.#deleted!;
    if (!this.setDocument((document) => this.#addPin(document, pin))) return false;
    this.#deleted = null;
    this.#rename(new Map([[pin.id, this.#shared.pins[0]!.id]]));
    return true;
  }

  #followNames(names: ReadonlyMap<string, string>): void {
    if (names === this.#toldNames) return;
    this.#toldNames = names;
    this.#rename(names);
  }

  #rename(names: ReadonlyMap<string, string>): void {
    const nameOf = (id: string) => names.get(id) ?? id;
    const rename = (note: NuvrelNote | null) => note && { ...note, id: nameOf(note.id) };
    this.renamedNotes = composeRenames(this.renamedNotes, names);
    this.#state = renameInState(this.#state, names);
    this.history = renamePins(this.history, names);
    this.knownPinIds = new Set([...this.knownPinIds].map(nameOf));
    this.#shared = renameNotes(this.#shared, names);
    this.written = rename(this.written);
    this.#deleted = rename(this.#deleted);
    for (const [formerId, id] of names)
      if (!this.#firstIds.has(id)) this.#firstIds.set(id, this.keyOf(formerId));
  }

  /** The same for a pin as long as the window is open: whoever writes in it goes on when it gets another id. */
  keyOf(id: string): string {
    return this.#firstIds.get(id) ?? id;
  }

  /** Hears of what the session has by now, and the screen only in a moment. Each action begins with that. */
  catchUp(): void {
    this.setDocument((document) => document);
  }

  /** What a pin is called now that may have had another id when it was drawn. */
  readonly idOf = (id: string): string => this.renamedNotes.get(id) ?? id;

  /** Changes the shared document; false when the session refused it, or the change has no room. */
  setDocument(change: (document: LiveDocument) => LiveDocument | null): boolean {
    let wanted: LiveDocument | null | undefined;
    let before: LiveDocument | undefined;
    this.#shared = this.#host.setDocument((document, renamedNotes) => {
      this.#followNames(renamedNotes);
      this.#hear(document);
      before = document;
      wanted = change(document);
      return wanted ?? document;
    });
    return wanted === before || this.#shared !== before;
  }

  /** The pin is there from now on; the session tells of it a moment later. */
  showPin(note: NuvrelNote): void {
    if (!this.findPin(note.id)) this.#shared = this.#addPin(this.#shared, note);
  }

  readonly #addPin = rememberLast(
    (document: LiveDocument, pin: NuvrelNote): LiveDocument => ({
      ...document,
      pins: [pin, ...document.pins],
    }),
  );

  readonly #index = rememberLast(
    (pins: readonly NuvrelNote[]) => new Map(pins.map((pin) => [pin.id, pin] as const)),
  );
  readonly #sort = rememberLast(sortNewestFirst);
  readonly #filter = rememberLast(filterPins);
  readonly #search = rememberLast(searchPins);
  readonly #sortResults = rememberLast(sortAround);
  readonly #place = rememberLast(resolvePinBoardPositions);
  readonly #stack = rememberLast(sortBackToFront);

  get newestFirst(): readonly NuvrelNote[] {
    return this.#sort(this.document.pins);
  }

  /** The pins that the filter lets through, and the open one, newest first. */
  get visiblePins(): readonly NuvrelNote[] {
    const { filter, editing } = this.#state;
    return this.#filter(this.newestFirst, filter, editing);
  }

  get results(): readonly NuvrelNote[] {
    const { query, result } = this.#state;
    return this.#sortResults(this.#search(this.visiblePins, query), result);
  }

  get resultIndex(): number {
    const { result } = this.#state;
    const isNext = ({ id, updatedAt }: NuvrelNote) =>
      result !== null && (id === result.id || updatedAt < result.updatedAt);
    return Math.max(0, this.results.findIndex(isNext));
  }

  /** The result that one looks at; undefined unless something is searched for. */
  get currentResult(): NuvrelNote | undefined {
    const { panel, query } = this.#state;
    if (panel !== "search" || query.trim() === "") return undefined;
    return this.results[this.resultIndex];
  }

  /** Where every pin lies, those that nobody has put anywhere included. */
  get positions(): PinPositions {
    const { positions, sizes, isManual } = this.#state;
    return this.#place(this.newestFirst, positions, sizes, isManual);
  }

  /** From back to front. */
  get order(): readonly string[] {
    return this.#stack(this.newestFirst, this.#state.order);
  }

  /** The layout with every pin in its place, as actions begin with it. */
  get layout(): BoardLayout {
    const { sizes } = this.#state;
    return { positions: this.positions, sizes, order: this.order, isManual: true };
  }

  sizeOf(pin: NuvrelNote): Size {
    return resolvePinCardSize(pin, this.#state.sizes);
  }

  findPin(id: string | null): NuvrelNote | undefined {
    return id === null ? undefined : this.#index(this.document.pins).get(id);
  }

  readonly #listRecords = () => writeBoardLayout(this.#host.code, this.#state, this.order);
}
