import type { NuvrelNote } from "@vantorel/protocol";
import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactElement,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { atomId, mediaAtomAround } from "../../../editors/index.js";
import { useBoardScreen } from "../BoardContext.js";
import { PinEditorInCard } from "../editor/PinEditorInCard.js";
import { isSurelyShort, recordPinContentHeight } from "../geometry/cardSize.js";
import type { Point } from "../geometry/zoom.js";
import { findLine, findPreview, markMatches, measureMatches } from "../preview/markMatches.js";
import type { Board } from "../state/Board.js";
import type { BoardView } from "../state/boardRecords.js";
import type { BoardState } from "../state/boardState.js";
import { selectOnlyPin } from "../state/boardState.js";
import { cardOf, reachAllPins } from "../state/extent.js";
import { openPin } from "../state/pinActions.js";
import { revealResult } from "../state/viewActions.js";
import type { CardContents, PlacedCard } from "../viewport/CardContents.js";
import { CardFrame } from "./CardFrame.js";
import { PinCard } from "./PinCard.js";
import styles from "./PinCard.module.css";

/** The card that an event is about; null on the tools around a card. */
export const cardAround = (target: EventTarget): string | null =>
  target instanceof Element && !target.closest("[data-card-tool]") ? pinAround(target) : null;

/** The pin whose card or tools the target belongs to. */
export const pinAround = (target: EventTarget): string | null =>
  (target instanceof Element && target.closest<HTMLElement>("[data-pin-id]")?.dataset.pinId) || null;

/** The card that the keyboard is at; null for who points. */
export const focusedCard = (target: EventTarget): string | null =>
  target instanceof Element && target.matches("[aria-pressed]:focus-visible") ? cardAround(target) : null;

const findCard = (id: string): HTMLElement | null =>
  document.querySelector(`[data-pin-id="${CSS.escape(id)}"]`);

/** In board units: the board may move before anybody asks for it. */
function findPointInCard(target: EventTarget, x: number, y: number): Point {
  const card = (target as Element).closest<HTMLElement>("[data-pin-id]")!;
  const { left, top, width } = card.getBoundingClientRect();
  const zoom = width / card.offsetWidth;
  return { x: (x - left) / zoom, y: (y - top) / zoom };
}

/** Without it, the keyboard would begin anew where what had it closes. */
export const focusCard = (id: string): void =>
  findCard(id)?.querySelector<HTMLElement>(":scope > button")?.focus({ preventScroll: true });

/** Finds out how long the cards are that nobody has seen yet: until then, that is only estimated. */
function measureCards(board: Board, contents: CardContents, ids: readonly string[]): void {
  const measured = board.getState().sizes;
  const unknown = ids.filter((id) => !contents.isFilled(id) || !measured.has(id));
  contents.fill(unknown);
  let { sizes } = board.getState();
  for (const id of unknown) {
    const card = findCard(id);
    const preview = card && findPreview(card);
    if (preview) sizes = recordPinContentHeight(sizes, board.document.pins, id, preview.offsetHeight);
  }
  board.change({ sizes });
}

export function measureLongPins(board: Board, contents: CardContents, pins: readonly NuvrelNote[]): void {
  const long = pins.filter((pin) => !isSurelyShort(pin));
  measureCards(
    board,
    contents,
    long.map(({ id }) => id),
  );
}

/** Where a line of the text begins in its card. */
export function findLineInCard(board: Board, contents: CardContents, id: string, line: number): Point {
  measureCards(board, contents, [id]);
  const card = findCard(id);
  const preview = card && findPreview(card);
  const box = preview && findLine(preview, line)?.getBoundingClientRect();
  return box ? findPointInCard(card, box.left, box.top) : { x: 0, y: 0 };
}

/** The places where a card has what is searched for; its beginning when none is shown. */
export function findMatchesInCard(
  board: Board,
  contents: CardContents,
  id: string,
  query: string,
): readonly Point[] {
  measureCards(board, contents, [id]);
  reachAllPins(board); // the board can't be moved beyond its pins
  const card = findCard(id);
  const preview = card && findPreview(card);
  const matches = preview ? measureMatches(preview, query) : [];
  return matches.length > 0
    ? matches.map(({ left, top }) => findPointInCard(card!, left, top))
    : [{ x: 0, y: 0 }];
}

/** To be called before the search closes. */
export function focusResult({ currentResult }: Board): void {
  if (currentResult) focusCard(currentResult.id);
}

/** Cards lie in classes above each other, and within one as the user has stacked them. */
const LEVELS = { others: 0, selected: 10_000, editing: 20_000, withActions: 30_000 };

/** Pixels. A second press that goes farther drags the card, although the browser calls both a double click. */
const DOUBLE_CLICK_REACH = 6;

/** Cards whose colour is seen around them; the light of more would cost more than it shows. */
const MOST_LIT = 150;

export interface CardsProps {
  state: BoardState;
  /** Those that the filter lets through. */
  visiblePins: readonly NuvrelNote[];
}

/** All visible pins. They stay as they are while somebody writes in the live note. */
export const Cards = memo(function Cards({ state, visiblePins }: CardsProps) {
  const { board, contents } = useBoardScreen();
  const { selection, anchor, editing, hovered, panel, query } = state;
  const pins = useSteadyOrder(visiblePins);
  const depths = new Map(board.order.map((id, depth) => [id, depth]));
  const selected = new Set(selection);
  const result = board.currentResult;
  const searched = panel === "search" ? query : "";
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => markMatches(element.current!, searched, board.viewport.subscribe), [board, searched]);
  const cards = pins.map((pin): PlacedCard => ({ id: pin.id, ...cardOf(board, pin) }));
  useLayoutEffect(() => contents.place(cards));
  const drawn = useDrawnCards(cards, state.isHolding);
  const recordHeight = useHeightRecorder();
  const elementOf = useKnownElements();
  const [focused, setFocused] = useState<string | null>(null);
  /**
   * What has the keyboard again when the user comes back from another window, wherever the board is by then; or has answered a
   * question, with the board in this view.
   */
  const left = useRef<{ at: Element; view?: BoardView }>(null);
  /** Where the latest double click began. */
  const firstPress = useRef({ x: 0, y: 0 });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the events are those of the cards' buttons
    <div
      ref={element}
      className={pins.length <= MOST_LIT ? styles.lit : undefined}
      onClick={(event) => {
        const id = event.detail === 0 ? cardAround(event.target) : null;
        if (id !== null && id !== editing) board.change(selectOnlyPin(id));
      }}
      onKeyDown={(event: KeyboardEvent) => {
        const id = event.key === "Enter" && !event.defaultPrevented ? cardAround(event.target) : null;
        if (id === null || id === editing) return;
        event.preventDefault();
        event.stopPropagation();
        openPin(board, id);
      }}
      onMouseDown={({ detail, clientX: x, clientY: y }) => {
        if (detail === 1) firstPress.current = { x, y };
      }}
      onDoubleClick={({ target, clientX, clientY }) => {
        const { x, y } = firstPress.current;
        const id = Math.hypot(clientX - x, clientY - y) > DOUBLE_CLICK_REACH ? null : cardAround(target);
        if (id !== null && id !== editing) openPin(board, id, findPointInCard(target, clientX, clientY));
      }}
      onContextMenu={(event: MouseEvent) => {
        const id = cardAround(event.target);
        const atom = mediaAtomAround(event.target);
        if (id === null || id === editing || !atom) return;
        event.preventDefault();
        openPin(board, id, atomId(atom));
      }}
      onDragStart={(event) => {
        if (cardAround(event.target) !== editing || editing === null) event.preventDefault();
      }}
      onBlur={({ target }) => {
        left.current = {
          at: target,
          ...(target !== document.activeElement && { view: board.viewport.view }),
        };
        setFocused(null);
      }}
      onFocus={(event: FocusEvent) => {
        const id = cardAround(event.target);
        setFocused(focusedCard(event.target));
        // Whoever was in the card already sees the part of it that they want to see.
        const { at = null, view = board.viewport.view } = left.current ?? {};
        const before = event.relatedTarget ?? (view === board.viewport.view ? at : null);
        if (before && pinAround(before) === id) return;
        if (!event.target.matches(":focus-visible")) return;
        const card = cards.find((placed) => placed.id === id);
        if (id === result?.id) revealResult(board);
        else if (card) board.viewport.reveal(card);
      }}
    >
      {pins.map((pin, index) => {
        const card = drawn[index]!;
        const { id } = pin;
        const isSelected = selected.has(id);
        const isEditing = id === editing;
        const hasActions =
          !isEditing &&
          (selection.length > 1 ? id === anchor : id === hovered || (isSelected && id === anchor));
        const isResult = id === result?.id;
        const isFocused = id === focused;
        const hasRing = isSelected || isResult || isFocused;
        const place = hasActions ? "withActions" : isEditing ? "editing" : hasRing ? "selected" : "others";
        // Most cards have nothing around them, and stay as they were.
        const extras = (isEditing || hasRing || hasActions) && (
          <>
            {isEditing && <PinEditorInCard pin={pin} width={card.width} height={card.height} />}
            <CardFrame
              pin={pin}
              card={card}
              isSelected={isSelected}
              isFocused={isFocused}
              isResult={isResult}
              isEditing={isEditing}
              hasActions={hasActions}
            />
          </>
        );
        const level = LEVELS[place] + (depths.get(id) ?? 0);
        const { left, top, width, height } = card;
        const inputs = [pin, left, top, width, height, level, isSelected, isEditing, extras];
        return elementOf(index, inputs, () => (
          <PinCard
            key={board.keyOf(id)}
            pin={pin}
            left={left}
            top={top}
            width={width}
            height={height}
            level={level}
            isSelected={isSelected}
            isEditing={isEditing}
            onContentHeight={recordHeight}
          >
            {extras}
          </PinCard>
        ));
      })}
    </div>
  );
});

/**
 * The order in which the Tab key goes through the cards: newest first. It stays while only the content of pins changes,
 * as moving a card in the page takes the focus out of it.
 */
function useSteadyOrder(pins: readonly NuvrelNote[]) {
  const ids = useRef<readonly string[]>([]);
  const byId = new Map(pins.map((pin) => [pin.id, pin]));
  const isSame = ids.current.length === pins.length && ids.current.every((id) => byId.has(id));
  if (!isSame) ids.current = pins.map(({ id }) => id);
  return ids.current.map((id) => byId.get(id)!);
}

/**
 * Gives an element anew only for other inputs. React passes over the same one without a look at its properties, and at
 * each letter all cards but one are the same.
 */
function useKnownElements() {
  const known = useRef<{ inputs: readonly unknown[]; element: ReactElement }[]>([]);
  return (index: number, inputs: readonly unknown[], create: () => ReactElement): ReactElement => {
    const last = known.current[index];
    if (last && inputs.every((input, place) => input === last.inputs[place])) return last.element;
    const element = create();
    known.current[index] = { inputs, element };
    return element;
  };
}

/** Thousands of cards may be dragged together: those that nobody sees follow when they are let go. */
function useDrawnCards(cards: readonly PlacedCard[], isHolding: boolean): readonly PlacedCard[] {
  const { contents } = useBoardScreen();
  const last = useRef(cards);
  const stays = (before: PlacedCard | undefined, card: PlacedCard): before is PlacedCard =>
    before?.id === card.id && !contents.isNear(before) && !contents.isNear(card);
  if (isHolding)
    last.current = cards.map((card, index) => {
      const before = last.current[index];
      return stays(before, card) ? before : card;
    });
  else last.current = cards;
  return last.current;
}

/** Takes the heights that the contents need, all of a frame together. */
function useHeightRecorder(): (id: string, height: number) => void {
  const { board } = useBoardScreen();
  const waiting = useRef(new Map<string, number>());
  return useCallback(
    (id, height) => {
      if (waiting.current.size === 0)
        queueMicrotask(() => {
          let { sizes } = board.getState();
          for (const [pinId, needed] of waiting.current)
            sizes = recordPinContentHeight(sizes, board.document.pins, pinId, needed);
          waiting.current.clear();
          board.change({ sizes });
        });
      waiting.current.set(id, height);
    },
    [board],
  );
}
