import { MEDIA_PLACEHOLDER, type TextSelection } from "@vantorel/protocol";
import { dispatchMediaLayout, isImageAttachment, MEDIA_LAYOUT_EVENT, type MediaStates } from "../media.js";
import type { EditorModel } from "../model/editorModel.js";
import { contentStartAt } from "../model/listItems.js";
import { caretRectAt, caretTopWithin, scrollToReveal } from "./caretRect.js";
import { setImageWidth } from "./imageWidth.js";
import { measureContentHeight, scrollMaximumFor } from "./measureView.js";
import { atomId, findMediaAtoms, RESIZE_PREVIEW_ATTRIBUTE, syncInlineMediaAtom } from "./mediaAtom.js";
import { renderRichTextView } from "./renderRichTextView.js";
import { viewLinesOf } from "./ViewLines.js";
import { applyViewSelection, confirmViewSelection, readViewSelection } from "./viewSelection.js";

/** Sizes of a scrolling region in pixels. */
export interface ScrollMetrics {
  maximum: number;
  viewport: number;
  content: number;
}

export interface RegionSettings {
  mediaStates: MediaStates;
  surfaceWidth: number | undefined;
  contentMinHeight: number;
  onScroll?: ((scrollTop: number) => void) | undefined;
  onScrollMetricsChange?: ((metrics: ScrollMetrics) => void) | undefined;
}

const NOWHERE: TextSelection = { start: -1, end: -1 };

/** Measurements closer than this are the same, or measuring and layout would feed each other. */
const SCROLL_TOLERANCE = 0.5;

/** The editable element: shows a model, keeps its scroll position and the widths of its images in order. */
export class EditorRegion {
  #reportedScrollTop = 0;
  #maximum = 0;
  #scrollPadding = "";
  #isPressed = false;
  /** Where the caret stands while the user reads elsewhere, as in a long note that has just come up. */
  #leftCaret = -1;
  #frame = 0;
  readonly #observer: ResizeObserver;
  readonly #end = new AbortController();

  constructor(
    readonly element: HTMLElement,
    readonly settings: () => RegionSettings,
    readonly model: () => EditorModel,
  ) {
    const { signal } = this.#end;
    this.#observer = new ResizeObserver(() => this.#scheduleResize());
    this.#observer.observe(element);
    element.addEventListener("scroll", () => this.#followScroll(), { signal });
    element.addEventListener("pointerdown", () => this.#setPressed(true), { signal });
    for (const end of ["pointerup", "pointercancel"])
      window.addEventListener(end, () => this.#setPressed(false), { signal, capture: true });
    window.addEventListener(MEDIA_LAYOUT_EVENT, () => this.updateScrollMetrics(), { signal });
  }

  close(): void {
    this.#end.abort();
    this.#observer.disconnect();
    cancelAnimationFrame(this.#frame);
  }

  /** The browser lays out the note for it: ask once, not for each picture that changes. */
  measureSurfaceWidth(): number {
    return this.settings().surfaceWidth ?? this.element.clientWidth;
  }

  get isFocused(): boolean {
    return this.element.ownerDocument.activeElement === this.element;
  }

  readSelection(): TextSelection | null {
    return readViewSelection(this.element);
  }

  select(selection: TextSelection): void {
    applyViewSelection(this.element, selection);
  }

  focus(selection: TextSelection): void {
    this.element.focus({ preventScroll: true });
    this.select(selection);
    this.#followCaret();
  }

  /** The region has just got the focus, from the editor, the user or the window. */
  takeFocus(selection: TextSelection): void {
    this.select(selection);
    confirmViewSelection(this.element);
  }

  /** Shows the model; a scroll position and a selection outlast it, and the end that the keys move stays the same. */
  render(selection: TextSelection): void {
    const { element } = this;
    const isBackward = element.ownerDocument.getSelection()?.direction === "backward";
    const { text, richText, attachments } = this.model();
    const { mediaStates } = this.settings();
    const { scrollTop } = element;
    renderRichTextView(element, text, richText, attachments, mediaStates, this.measureSurfaceWidth());
    if (element.scrollTop !== scrollTop) element.scrollTop = scrollTop;
    applyViewSelection(element, selection, isBackward);
    this.updateScrollMetrics();
  }

  /**
   * Shows a model that was changed elsewhere. The line in which the user writes stays at its place on the screen, or the
   * first one that he reads, whatever was put above it. `follow` tells where letters of the previous text stand now.
   */
  renderAround(
    previous: TextSelection,
    selection: TextSelection,
    follow: (letters: TextSelection) => TextSelection,
  ): void {
    const { element } = this;
    const caretTop = this.isFocused ? caretTopWithin(element, previous.end) : -1;
    const isWriting = this.#isInSight(caretTop);
    const read = isWriting || element.scrollTop === 0 ? null : this.#findFirstLetter();
    const before = read ? caretTopWithin(element, read.start) : caretTop;
    this.render(selection);
    if (this.#leftCaret === previous.end) this.#leftCaret = selection.end;
    if (!isWriting && !read) return;
    const shift = caretTopWithin(element, read ? follow(read).start : selection.end) - before;
    if (Math.abs(shift) > SCROLL_TOLERANCE) this.scrollTo(element.scrollTop + shift);
  }

  /** That of the first line in sight, though it may begin above: what is written at its end moves nothing of it. */
  #findFirstLetter(): TextSelection {
    const { element } = this;
    const { top } = element.getBoundingClientRect();
    // By halves: in a note of 10,000 lines, to ask them all takes 10 ms at each letter of somebody else.
    let [index, last] = [0, element.children.length - 1];
    while (index < last) {
      const middle = (index + last) >> 1;
      if (element.children[middle]!.getBoundingClientRect().bottom > top) last = middle;
      else index = middle + 1;
    }
    const start = viewLinesOf(element).offsetOf(element, index);
    return { start, end: start + 1 };
  }

  /**
   * Shows which pictures and files are selected, since the browser doesn't, and a caret in front of a picture. Text
   * flows around pictures: the browser's own caret stands at the same place before and behind them.
   */
  markSelection(selection: TextSelection | null): void {
    const { element } = this;
    const model = this.model();
    delete element.dataset.caretHidden;
    if (model.attachments.length === 0) return;
    const { start, end } = selection ?? NOWHERE;
    const attachments = new Map(model.attachments.map((attachment) => [attachment.id, attachment]));
    const tabIndex = element.isContentEditable ? 0 : -1;
    for (const atom of findMediaAtoms(element)) {
      const attachment = attachments.get(atomId(atom));
      if (attachment?.textOffset === undefined) continue;
      const { textOffset: offset } = attachment;
      const isBehindCaret = start === end && start === offset && isImageAttachment(attachment);
      atom.toggleAttribute("data-selected", start <= offset && offset < end);
      atom.toggleAttribute("data-caret", isBehindCaret);
      atom.tabIndex = tabIndex;
      if (!isBehindCaret) continue;
      const isFirst =
        offset === contentStartAt(model, offset) || model.text[offset - 1] === MEDIA_PLACEHOLDER;
      if (isFirst) element.dataset.caretHidden = "";
    }
  }

  /** Brings the atoms up to date without touching the text, so a picture that loads disturbs nobody who types. */
  syncMedia(selection: TextSelection): void {
    const { mediaStates } = this.settings();
    const surfaceWidth = this.measureSurfaceWidth();
    const attachments = new Map(this.model().attachments.map((attachment) => [attachment.id, attachment]));
    const current = this.readSelection() ?? selection;
    let isReplaced = false;
    for (const atom of findMediaAtoms(this.element)) {
      const attachment = attachments.get(atomId(atom));
      if (!attachment) continue;
      const synced = syncInlineMediaAtom(atom, attachment, mediaStates[attachment.id], surfaceWidth);
      if (synced === atom) continue;
      atom.replaceWith(synced);
      isReplaced = true;
    }
    if (isReplaced) {
      this.select(current);
      this.markSelection(current);
    }
    this.updateScrollMetrics();
  }

  syncInlineImageWidths(): void {
    const surfaceWidth = this.measureSurfaceWidth();
    const attachments = new Map(this.model().attachments.map((attachment) => [attachment.id, attachment]));
    for (const atom of findMediaAtoms(this.element)) {
      const attachment = attachments.get(atomId(atom));
      if (!attachment || !isImageAttachment(attachment) || atom.hasAttribute(RESIZE_PREVIEW_ATTRIBUTE))
        continue;
      setImageWidth(atom, attachment.displayWidth, surfaceWidth);
    }
  }

  scrollTo(pixels: number): void {
    const { element } = this;
    const lowest = Math.max(0, element.scrollHeight - element.clientHeight);
    element.scrollTop = Math.min(Math.max(0, pixels), lowest);
    this.#reportScroll(element.scrollTop);
  }

  /** Scrolls as far as it takes to see what stands there in the window. */
  reveal(place: Pick<DOMRect, "top" | "height">): void {
    const distance = scrollToReveal(this.element, place);
    if (distance !== 0) this.scrollTo(this.element.scrollTop + distance);
  }

  /** Brings the note into its new width and height. The caret stays in sight, unless the user has left it to read. */
  followSize(): void {
    this.syncInlineImageWidths();
    this.updateScrollMetrics();
    const caret = this.#findCaret();
    if (caret >= 0 && caret !== this.#leftCaret) this.reveal(caretRectAt(this.element, caret));
  }

  /** The end of the selection that the keys would change, or -1. */
  #findCaret = (): number => (this.isFocused ? (this.readSelection()?.end ?? -1) : -1);

  #isInSight = (top: number): boolean => top >= 0 && top <= this.element.clientHeight;

  #followScroll(): void {
    this.#keepScrollInRange();
    if (this.#frame === 0) this.#followCaret(); // otherwise the new size has scrolled it, not the user
  }

  #followCaret(): void {
    const caret = this.#findCaret();
    this.#leftCaret = caret < 0 || this.#isInSight(caretTopWithin(this.element, caret)) ? -1 : caret;
  }

  updateScrollMetrics(): void {
    const { element } = this;
    const { contentMinHeight, onScrollMetricsChange } = this.settings();
    const content = measureContentHeight(element, contentMinHeight);
    const maximum = scrollMaximumFor(element, content);
    const isScrollable = maximum > 1;
    this.#maximum = isScrollable ? maximum : 0;
    element.dataset.scrollable = String(isScrollable);
    element.dataset.scrollMaximum = String(maximum);
    this.#keepCaretOffPadding();
    onScrollMetricsChange?.({ maximum, viewport: element.clientHeight, content });
    this.#keepScrollInRange();
  }

  #setPressed(isPressed: boolean): void {
    if (this.#isPressed === isPressed) return;
    this.#isPressed = isPressed;
    this.#keepCaretOffPadding();
  }

  /**
   * The browser scrolls to the caret as one types; tools stand on the padding, and the caret not behind them. Not
   * while the user selects with the pointer: there the text would run away under it, and ever more be selected.
   */
  #keepCaretOffPadding(): void {
    const { paddingTop, paddingBottom } = getComputedStyle(this.element);
    const padding = this.#isPressed ? "0px" : `${paddingTop} 0px ${paddingBottom}`;
    if (this.#scrollPadding === padding) return;
    this.#scrollPadding = padding;
    this.element.style.scrollPadding = padding;
  }

  #keepScrollInRange(): void {
    const target = Math.min(Math.max(0, this.element.scrollTop), this.#maximum);
    if (Math.abs(this.element.scrollTop - target) > SCROLL_TOLERANCE) this.element.scrollTop = target;
    if (Math.abs(this.#reportedScrollTop - target) > SCROLL_TOLERANCE) this.#reportScroll(target);
  }

  #reportScroll(scrollTop: number): void {
    this.#reportedScrollTop = scrollTop;
    this.settings().onScroll?.(scrollTop);
    dispatchMediaLayout();
  }

  /** However often the size changes, it is handled once per frame. */
  #scheduleResize(): void {
    if (this.#frame !== 0) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0;
      this.followSize();
      dispatchMediaLayout();
    });
  }
}
