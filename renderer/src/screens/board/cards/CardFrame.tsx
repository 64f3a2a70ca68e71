/*
 * Draws what surrounds one card: a ring, four corner handles and a bar of actions. Handles pass
 * the pin's id and their corner to the resizing functions, and the bar's buttons call the pin
 * actions; both change the board, and the new card comes back through the props. The frame is
 * rendered inside the card's element, so window pixels are divided by the zoom to become lengths
 * in it. The bar works out its place from the window and the card at each render, and is left out
 * where it would not touch the card.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { Copy } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, useEffect, useRef } from "react";
import bars from "../../../controls/bars.module.css";
import { useBriefly } from "../../../controls/useBriefly.js";
import { PencilIcon, TrashIcon } from "../../../editors/icons/icons.js";
import { PNG_EXCLUDED } from "../../../editors/index.js";
import { hasText } from "../../content/copyableContent.js";
import { copyPinText } from "../../content/copyNote.js";
import { useBoardScreen, useBoardView, useBoardZoom } from "../BoardContext.js";
import type { PinPosition, Size } from "../geometry/board.js";
import type { Board } from "../state/Board.js";
import { openPin, requestDeletion } from "../state/pinActions.js";
import { BARS_BOTTOM, FLOATING_EDGE, ZOOM_CORNER } from "../viewport/bars.js";
import styles from "./PinCard.module.css";
import { beginPinResize, type CardCorner, stepPinResize } from "./resizing.js";

export interface CardFrameProps {
  pin: NuvrelNote;
  /**
   * In board units; times the zoom they are pixels on the screen.
   */
  card: PinPosition & Size;
  isSelected: boolean;
  /** The keyboard is at it. */
  isFocused: boolean;
  isResult: boolean;
  /**
   * An open pin keeps its corners but has no bar of actions.
   */
  isEditing: boolean;
  /**
   * With several pins selected, only the anchor's card has them. Otherwise a hovered card and the
   * single selected one may both have them.
   */
  hasActions: boolean;
}

const CORNERS: readonly CardCorner[] = [
  { horizontal: "left", vertical: "top" },
  { horizontal: "right", vertical: "top" },
  { horizontal: "left", vertical: "bottom" },
  { horizontal: "right", vertical: "bottom" },
];

/** Pixels. On a smaller card the corners would leave nothing by which the selection can be moved. */
const SMALLEST_WITH_CORNERS = 40;

/** Board units by which a key on a corner resizes a card. */
const KEY_STEP = 24;
/**
 * Right and Down enlarge and Left and Up shrink at whichever corner has the focus; the corner only
 * decides which opposite one stays in place.
 */
const OUTWARDS: Readonly<Record<string, 1 | -1>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/** What stands around a card that is selected, found or under the pointer. It keeps its size at every zoom. */
export function CardFrame({ pin, card, isSelected, isEditing, hasActions, ...marks }: CardFrameProps) {
  const { board } = useBoardScreen();
  const zoom = useBoardZoom();
  const closing = useRef<AbortController>(null);
  // The controller is made in the effect, not while rendering, so that each mount has one that is
  // not yet aborted. Its signal ends with the frame.
  useEffect(() => {
    const closed = new AbortController();
    closing.current = closed;
    return () => closed.abort();
  }, []);
  // The shorter side decides: a card of 200 by 100 units has corners at zoom 0.5 (50 pixels) but
  // none at 0.25 (25 pixels).
  const hasCorners = isSelected && Math.min(card.width, card.height) * zoom >= SMALLEST_WITH_CORNERS;
  const stepSize = (event: KeyboardEvent, corner: CardCorner) => {
    // Other keys leave here untouched, so Tab still moves the focus on.
    const direction = OUTWARDS[event.key];
    if (!direction) return;
    event.preventDefault();
    event.stopPropagation();
    stepPinResize(board, pin.id, corner, direction * KEY_STEP);
  };
  return (
    <div
      className={styles.frame}
      style={{ "--unit": 1 / zoom } as CSSProperties}
      // One ring at most.
      data-ring={
        marks.isFocused ? "focused" : marks.isResult ? "result" : isSelected ? "selected" : undefined
      }
      {...PNG_EXCLUDED}
    >
      {hasCorners &&
        CORNERS.map((corner) => (
          <button
            key={`${corner.horizontal} ${corner.vertical}`}
            type="button"
            aria-label={`Resize pin from ${corner.vertical} ${corner.horizontal}`}
            className={styles.handle}
            data-corner={`${corner.horizontal} ${corner.vertical}`}
            data-card-tool
            onPointerDown={(event) => {
              if (event.button === 0)
                beginPinResize(board, event.nativeEvent, pin.id, corner, closing.current!.signal);
            }}
            onKeyDown={(event) => stepSize(event, corner)}
          />
        ))}
      {hasActions && !isEditing && <CardActions pin={pin} card={card} />}
    </div>
  );
}

/** Pixels on the screen. */
const ACTIONS = { width: 242, height: 42, gap: 12 };

/** Above the card, or below it where there is no room; null where the window shows no part of the card beside them. */
function usePlaceOfActions({ viewport }: Board, card: PinPosition & Size): PinPosition | null {
  const { zoom } = useBoardView();
  const { width: windowWidth, height: windowHeight } = viewport.size;
  const { x, y } = viewport.toWindow({ x: card.left, y: card.top });
  // The bar's top may lie between this and the lowest place. In a window too low for both, this
  // one wins.
  const highest = BARS_BOTTOM + FLOATING_EDGE;
  const lowest = windowHeight - ACTIONS.height - FLOATING_EDGE;
  const above = y - ACTIONS.gap - ACTIONS.height;
  const below = y + card.height * zoom + ACTIONS.gap;
  // A card whose top is at 300 would have the bar at 300 - 12 - 42 = 246. If that is too high, the
  // bar goes below, and for a card that reaches past the window's end it is pulled up over the
  // card itself.
  const top = above >= highest ? above : Math.max(highest, Math.min(lowest, below));
  const centred = x + (card.width * zoom - ACTIONS.width) / 2;
  // So low down, the bar must end to the left of the zoom controls' corner and not just at the
  // window's edge.
  const isBesideZoom = top + ACTIONS.height > windowHeight - ZOOM_CORNER.height;
  const rightmost = windowWidth - ACTIONS.width - (isBesideZoom ? ZOOM_CORNER.width : FLOATING_EDGE);
  const left = Math.max(FLOATING_EDGE, Math.min(rightmost, centred));
  // The top exceeds the place below only when a card has gone so far up that the limit pushes the
  // bar away from it. The other two tests ask whether bar and card still overlap sideways.
  const isAtCard = top <= below && left < x + card.width * zoom && left + ACTIONS.width > x;
  // From window pixels to an offset from the card's corner: 54 pixels above it at zoom 0.5 are
  // -108.
  return isAtCard ? { left: (left - x) / zoom, top: (top - y) / zoom } : null;
}

/** Milliseconds that the button says so after a copy. */
const COPIED_FOR = 2000;

function CardActions({ pin, card }: Pick<CardFrameProps, "pin" | "card">) {
  const { board } = useBoardScreen();
  // Keeps the id and not a mere flag, so that the label can't speak for another pin.
  const [copiedId, showCopied] = useBriefly<string>(COPIED_FOR);
  const place = usePlaceOfActions(board, card);
  // Read without a subscription: Cards makes the elements around a card anew whenever it renders,
  // which brings this up to date.
  const { selection } = board.getState();
  const isOneOfSeveral = selection.length > 1;
  // With one pin selected and the pointer on another, the other's bar deletes only that other pin.
  const targets = selection.includes(pin.id) ? selection : [pin.id];
  if (!place) return null;
  return (
    <div
      className={`${bars.actions} ${styles.actions}`}
      style={{ ...place, width: ACTIONS.width }}
      data-card-tool
    >
      <button
        type="button"
        aria-label="Copy pin"
        disabled={isOneOfSeveral || !hasText(pin)}
        onClick={async () => {
          if (await copyPinText(pin)) showCopied(pin.id); // otherwise the button goes on saying what it would do
        }}
      >
        <Copy size={17} />
        {copiedId === pin.id ? "Copied" : "Copy text"}
      </button>
      <span className={bars.divider} />
      <button
        type="button"
        aria-label="Edit pin"
        disabled={isOneOfSeveral}
        onClick={() => openPin(board, pin.id)}
      >
        <PencilIcon width={17} height={17} />
        Edit
      </button>
      <span className={bars.divider} />
      <button
        type="button"
        aria-label={targets.length > 1 ? "Delete selected pins" : "Delete pin"}
        className={bars.danger}
        onClick={() => requestDeletion(board, targets)}
      >
        <TrashIcon width={18} height={18} />
      </button>
    </div>
  );
}
