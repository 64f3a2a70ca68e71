/*
 * Draws the board of saved pins and ties its long-lived objects to React, the DOM and the storage.
 * openBoard makes the Board, its viewport, record keeper and card contents once; each render then
 * hands the session's current data to the board before its state is read. One hook lets in pins
 * from elsewhere once the surface has a size. Another measures the surface, attaches the viewport
 * to its elements and turns pointer and wheel into panning, dragging and zooming. The record
 * keeper is flushed when the page hides or the surface goes.
 */
import {
  type PointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { flushSync } from "react-dom";
import type { MediaAccess } from "../../media/index.js";
import { openWindowStorage } from "../../storage/keptStorage.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { findKeptNote } from "../note/notePlace.js";
import { ErrorMessage } from "../notices/ErrorMessage.js";
import { BoardContext, type BoardScreen } from "./BoardContext.js";
import {
  Cards,
  cardAround,
  findLineInCard,
  findMatchesInCard,
  measureLongPins,
  pinAround,
} from "./cards/Cards.js";
import { beginPinDrag } from "./cards/dragging.js";
import styles from "./PinBoard.module.css";
import { BoardBars, ZoomControls } from "./panels/BoardBars.js";
import { DeletionDialog } from "./panels/DeletionDialog.js";
import { EmptyBoard } from "./panels/EmptyBoard.js";
import { HistoryPanel } from "./panels/HistoryPanel.js";
import { OptionsMenu } from "./panels/OptionsMenu.js";
import { SearchResults } from "./panels/SearchResults.js";
import { keepFirstLayout, leaveDeletedPins, placeArrivedPins } from "./state/arrivals.js";
import { Board } from "./state/Board.js";
import { loadBoardLayout, loadPinBoardViewport, writeBoardView } from "./state/boardRecords.js";
import { type BoardHost, isAsking, NOTHING_SELECTED } from "./state/boardState.js";
import { reachAllPins } from "./state/extent.js";
import { leaveNewPin, openPin } from "./state/pinActions.js";
import { RecordKeeper } from "./state/RecordKeeper.js";
import { useBoardKeys } from "./useBoardKeys.js";
import { BoardViewport } from "./viewport/BoardViewport.js";
import { CardContents } from "./viewport/CardContents.js";
import { beginBoardPan, zoomWithWheel } from "./viewport/panning.js";

export interface PinBoardProps extends BoardHost {
  mediaAuth: MediaAccess;
  spellCheck: boolean;
  /** What the window does with the board before it closes; true when that has to be sent. */
  leaving?: RefObject<() => boolean>;
}

/**
 * Runs once for each mounted PinBoard, so `host` is only the first one; later ones arrive through
 * board.receive.
 */
function openBoard(host: BoardHost, storage: WindowStorage = openWindowStorage()) {
  const records = new RecordKeeper(storage);
  const { code } = host;
  const viewport: BoardViewport = new BoardViewport({
    size: { width: window.innerWidth, height: window.innerHeight },
    load: (fitZoom) => loadPinBoardViewport(storage, code, fitZoom),
    // `listView` and the board it reads are made further down, so nothing may call `save` before
    // openBoard has got that far.
    save: () => records.note(listView),
  });
  const board = new Board(host, loadBoardLayout(storage, code), viewport, records);
  // Takes the code from the board's host at the time of the call, not the `code` that the board
  // was opened with.
  const listView = () => [writeBoardView(board.host.code, viewport.view)];
  const left = findKeptNote(host.document.pins);
  if (left) openPin(board, left.id);
  const contents = new CardContents(viewport);
  // These questions need the drawn cards or the page, so they are put on the board as functions
  // that its state code can call without knowing the DOM.
  board.findMatches = (id, query) => findMatchesInCard(board, contents, id, query);
  board.findLine = (id, line) => findLineInCard(board, contents, id, line);
  board.isInUse = () => document.hasFocus() || document.documentElement.matches(":hover");
  board.measureLongPins = (pins) => measureLongPins(board, contents, pins);
  return { board, contents };
}

/** Closes the open pin, which first gets the word that is being composed there. Whether something has changed by that. */
function leaveBoard(board: Board): boolean {
  // Both values are read before the change, which clears the selection and may replace the
  // document.
  const { editing } = board.getState();
  const before = board.document;
  // Renders at once, so that the editor has closed and handed over its text before leaveNewPin
  // looks at the pin and the documents are compared by identity.
  flushSync(() => board.change(NOTHING_SELECTED));
  if (editing !== null) leaveNewPin(board, editing);
  return board.document !== before;
}

/** The saved pins on a wide surface, and everything that can be done with them. */
export function PinBoard({ mediaAuth, spellCheck, leaving, ...host }: PinBoardProps) {
  const [{ board, contents }] = useState(() => openBoard(host));
  // The lists below are made from what the session shows now.
  board.receive(host);
  const state = useSyncExternalStore(board.subscribe, board.getState);
  useArrivals(board, host);
  const surface = useSurface(board, contents);
  useBoardKeys(board);
  // The outer function only makes the handle; what the window finds in `leaving.current` is the
  // inner one, which closes the open pin when called.
  useImperativeHandle(leaving, () => () => leaveBoard(board), [board]);

  const { code } = host;
  // The context value is held in state so that it stays the same object while its parts do. A
  // fresh object in each render would draw every user of the context anew, all cards included.
  const [screen, setScreen] = useState<BoardScreen>({ board, contents, code, mediaAuth, spellCheck });
  const isSameScreen =
    screen.code === code && screen.mediaAuth === mediaAuth && screen.spellCheck === spellCheck;
  // Set while rendering, so React starts over with the new value before it draws the children. The
  // condition keeps this from repeating without end.
  if (!isSameScreen) setScreen({ board, contents, code, mediaAuth, spellCheck });

  const { panel, error } = state;
  const endSelection = () => board.change(NOTHING_SELECTED);
  return (
    <BoardContext value={screen}>
      <section className={styles.board} aria-label="Pin board">
        {/* The bars are the first that the keyboard reaches, and lie above the cards. */}
        <div onPointerDown={endSelection}>
          <BoardBars state={state} />
          {panel === "search" && <SearchResults {...state} />}
          {(panel === "options" || panel === "filter") && <OptionsMenu {...state} />}
          {panel === "history" && <HistoryPanel {...state} />}
        </div>
        <div {...surface.viewport} className={styles.viewport}>
          <div ref={surface.ground} className={styles.ground} />
          <div ref={surface.layer} className={styles.layer}>
            <Cards state={state} visiblePins={board.visiblePins} />
          </div>
          {board.visiblePins.length === 0 && <EmptyBoard hasPins={board.document.pins.length > 0} />}
        </div>
        <ZoomControls />
        {isAsking(state) && <DeletionDialog {...state} />}
        {error !== null && <ErrorMessage message={error} onClose={() => board.change({ error: null })} />}
      </section>
    </BoardContext>
  );
}

/** Pins that come and go elsewhere. None is placed and shown before the window has its size. */
function useArrivals(board: Board, host: BoardHost): void {
  const { viewport } = board;
  const hasSize = useSyncExternalStore(viewport.subscribe, () => viewport.hasSize);
  const { isManual, editing } = board.getState();
  const { pins } = host.document;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may let arrivals in
  useLayoutEffect(() => {
    // Deleted pins are left at once, even while the surface has no size; only the placing below
    // waits for that.
    leaveDeletedPins(board);
    // The cleanup turns this off, so if the effect runs again before the microtask, the earlier
    // run places nothing and the latest one does the work.
    let isLatest = hasSize;
    // Still before anything is painted, but no effect may draw the cards whose length has to be known.
    queueMicrotask(() => isLatest && placeArrivedPins(board));
    return () => {
      isLatest = false;
    };
  }, [board, pins, isManual, editing, hasSize, host.isSynchronized, host.primaryJournalArrivalRevision]);
  const needsLayout = !isManual && pins.length > 0 && hasSize;
  useEffect(() => {
    if (!needsLayout) return;
    // Waits for a frame, which comes after the microtask above has placed what arrived. If the
    // layout becomes manual or the last pin goes before that, the frame is cancelled.
    const frame = requestAnimationFrame(() => keepFirstLayout(board));
    return () => cancelAnimationFrame(frame);
  }, [board, needsLayout]);
}

/** The part of the window that shows the board, with its pointer and wheel. */
function useSurface(board: Board, contents: CardContents) {
  const { viewport } = board;
  const element = useRef<HTMLDivElement>(null);
  const ground = useRef<HTMLDivElement>(null);
  const layer = useRef<HTMLDivElement>(null);
  // Belongs to the current mounting. Pans and drags get its signal, so they can end together with
  // the surface.
  const closing = useRef<AbortController>(null);

  // The listener below is added once, yet through this it calls the function of the latest render.
  const zoom = useEffectEvent((event: WheelEvent) =>
    zoomWithWheel(board, event, element.current!.getBoundingClientRect()),
  );
  useLayoutEffect(() => {
    const surface = element.current!;
    const closed = new AbortController();
    const { signal } = closed;
    closing.current = closed;
    viewport.resize({ width: surface.offsetWidth, height: surface.offsetHeight });
    const detach = viewport.attach({ layer: layer.current!, ground: ground.current! });
    const stopFilling = contents.open();
    const observer = new ResizeObserver(() =>
      viewport.resize({ width: surface.offsetWidth, height: surface.offsetHeight }),
    );
    observer.observe(surface);
    // React listens for wheel events passively, where preventDefault has no effect, so this
    // listener is added by hand. Capture lets it run before listeners on the cards inside.
    surface.addEventListener("wheel", (event) => zoom(event), { signal, capture: true, passive: false });
    // Closing the page doesn't run React's cleanup, so the records are written here as well.
    window.addEventListener("pagehide", () => board.records.flush(), { signal });
    return () => {
      // Takes off both listeners and signals a running pan or drag. The flush comes last, so that
      // whatever these steps still note is written too.
      closed.abort();
      observer.disconnect();
      stopFilling();
      detach();
      board.records.flush();
    };
  }, [board, viewport, contents]);

  const { positions, sizes } = board.getState();
  const { pins } = board.document;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the extent is that of these
  useLayoutEffect(() => {
    reachAllPins(board);
  }, [board, viewport, positions, sizes, pins]);

  return {
    ground,
    layer,
    viewport: {
      ref: element,
      onPointerDown({ nativeEvent: event }: PointerEvent) {
        const { signal } = closing.current!;
        if (event.button !== 0) return;
        const pin = pinAround(event.target!);
        // Outside any pin the board is panned, and on a card the pin is dragged. A press within a
        // pin but beside its card begins neither.
        if (pin === null) beginBoardPan(board, event, signal);
        else if (cardAround(event.target!) !== null)
          beginPinDrag(board, event, pin, element.current!.getBoundingClientRect(), signal);
      },
      // A card that comes under a pointer that rests, as while one zooms, isn't meant.
      onPointerMove({ target, buttons }: PointerEvent) {
        // While a button is held, as in a drag, the hovered pin stays what it was.
        if (buttons === 0) board.change({ hovered: pinAround(target) });
      },
      onPointerLeave: () => board.change({ hovered: null }),
    },
  };
}
