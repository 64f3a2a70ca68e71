import { caretAt, moveInlineAttachment, type TextSelection } from "@vantorel/protocol";
import type { EditorCore } from "../EditorCore.js";
import { dispatchMediaLayout, isImageAttachment } from "../media.js";
import { createEditorModel, type EditorModel, editorModelSignature } from "../model/editorModel.js";
import { placeSelection } from "../model/listItems.js";
import {
  blockDropTargetFromPoint,
  caretTargetFromPoint,
  type DropTarget,
  inlineDropTargetFromPoint,
} from "../view/dropTargets.js";
import { atomId, findMediaAtom, findMediaAtoms, mediaAtomAround } from "../view/mediaAtom.js";
import { hideDropCaret, showDropCaret } from "./dropCaret.js";

const ATTACHMENT_DRAG_TYPE = "application/x-nuvrel-attachment";
/** Pixels from the region's edges at which a drag scrolls, and by how many each time. */
const SCROLL_EDGE = 34;
const SCROLL_STEP = 12;

export interface DragReports {
  editable: boolean;
  onFilesInsert?: ((files: File[], selection: TextSelection) => void) | undefined;
  onAttachmentDragChange?: ((isDragging: boolean) => void) | undefined;
}

interface Drag {
  id: string;
  before: { model: EditorModel; selection: TextSelection };
}

/**
 * Dragging attachments through the text, and files into it. A dragged attachment moves as the pointer does, so the
 * user sees the text flow around it; the host hears of it once, when it is dropped.
 */
export class AttachmentDrag {
  #drag: Drag | null = null;

  constructor(
    readonly core: EditorCore,
    readonly reports: () => DragReports,
  ) {}

  start(event: DragEvent): void {
    const atom = mediaAtomAround(event.target);
    if (!atom || !event.dataTransfer || !this.reports().editable) {
      // Selected text stays where it is.
      event.preventDefault();
      return;
    }
    const id = atomId(atom);
    this.#begin(id);
    event.dataTransfer.effectAllowed = "move";
    event.dataTransfer.setData(ATTACHMENT_DRAG_TYPE, id);
    event.dataTransfer.setData("text/plain", "");
    this.reports().onAttachmentDragChange?.(true);
  }

  /**
   * Follows the pointer. What it enters has to accept the drag at once: a moved image slides under the pointer,
   * and the user may let go before the browser asks again.
   */
  over(event: DragEvent): void {
    const id = this.#resolveDraggedAttachmentId(event.dataTransfer);
    const isFiles = id === null && this.reports().editable && event.dataTransfer?.types.includes("Files");
    const target = id !== null || isFiles ? this.#findTarget(id, event) : null;
    if (!target) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = id === null ? "copy" : "move";
    this.#autoscrollWhileDragging(event.clientY);
    if (id === null) showDropCaret(target.rect);
    else {
      this.#moveDraggedAttachment(id, target.offset);
      // An image shows by itself where it goes.
      if (!this.#isImage(id)) showDropCaret((this.#findTarget(id, event) ?? target).rect);
    }
  }

  /** A file that is dragged out of the region tells nobody where it ends. */
  leave(event: DragEvent): void {
    const { element } = this.core.region();
    if (!(event.relatedTarget instanceof Node && element.contains(event.relatedTarget))) hideDropCaret();
  }

  drop(event: DragEvent): void {
    const id = this.#resolveDraggedAttachmentId(event.dataTransfer);
    const files = Array.from(event.dataTransfer?.files ?? []);
    const { editable, onFilesInsert } = this.reports();
    const target = id !== null || files.length > 0 ? this.#findTarget(id, event) : null;
    if (id !== null && target) {
      event.preventDefault();
      this.#finishAttachmentDrop(id, target.offset);
      return;
    }
    if (files.length > 0) event.preventDefault();
    this.endAttachmentDrag(id !== null);
    if (id === null && target && files.length > 0 && editable) onFilesInsert?.(files, caretAt(target.offset));
  }

  /** Ends a drag. One that found no place leaves the note as it was; the host has not heard of any move. */
  endAttachmentDrag(restores = true): void {
    const drag = this.#drag;
    this.#drag = null;
    hideDropCaret();
    if (!drag) return;
    const { core } = this;
    const { element } = core.region();
    if (restores) {
      core.model = drag.before.model;
      core.moveSelection(drag.before.selection);
      core.rerenderView();
    }
    delete element.dataset.dragActive;
    for (const atom of findMediaAtoms(element)) delete atom.dataset.dragging;
    if (restores) dispatchMediaLayout();
    this.reports().onAttachmentDragChange?.(false);
  }

  /** The note changed elsewhere during a drag: that is now what a drag without a place returns to. */
  followHost(): void {
    if (!this.#drag) return;
    const { id } = this.#drag;
    if (this.#isHere(id)) this.#begin(id);
    else this.endAttachmentDrag(false);
  }

  #begin(id: string): void {
    const { core } = this;
    this.#drag = { id, before: { model: core.model, selection: core.selection } };
    core.region().element.dataset.dragActive = "";
    this.#markDragged(id);
  }

  #markDragged(id: string): void {
    const atom = findMediaAtom(this.core.region().element, id);
    if (atom) atom.dataset.dragging = "";
  }

  #resolveDraggedAttachmentId(data: DataTransfer | null): string | null {
    if (this.#drag) return this.#drag.id;
    const id = data?.getData(ATTACHMENT_DRAG_TYPE);
    if (!id || !this.#isHere(id) || !this.reports().editable) return null;
    this.#begin(id);
    return id;
  }

  #isHere(id: string): boolean {
    return this.core.model.attachments.some((attachment) => attachment.id === id);
  }

  #isImage(id: string): boolean {
    return this.core.model.attachments.some(
      (attachment) => attachment.id === id && isImageAttachment(attachment),
    );
  }

  #findTarget(id: string | null, { clientX, clientY }: DragEvent): DropTarget | null {
    const { element } = this.core.region();
    if (id === null) return caretTargetFromPoint(element, clientX, clientY);
    return this.#isImage(id)
      ? blockDropTargetFromPoint(element, clientY)
      : inlineDropTargetFromPoint(element, clientX, clientY);
  }

  #moveDraggedAttachment(id: string, offset: number): void {
    const { core } = this;
    const { text, richText, attachments } = core.model;
    const { start: target } = placeSelection(core.model, caretAt(offset));
    const moved = moveInlineAttachment(text, richText, attachments, id, target);
    if (!moved.moved) return;
    core.model = createEditorModel(moved.text, moved.richText, moved.attachments);
    core.selection = moved.selection;
    core.typing.drop(core.model, moved.selection);
    core.rerenderView();
    this.#markDragged(id);
    dispatchMediaLayout();
  }

  #finishAttachmentDrop(id: string, offset: number): void {
    const { core } = this;
    const before = this.#drag!.before;
    this.#moveDraggedAttachment(id, offset);
    const { model, selection } = core;
    this.endAttachmentDrag(false);
    if (editorModelSignature(model) === editorModelSignature(before.model)) return;
    if (core.commitEditorModel(model, selection, before.selection)) core.holdSelection(selection);
    dispatchMediaLayout();
  }

  #autoscrollWhileDragging(y: number): void {
    const region = this.core.region();
    const { element } = region;
    const { top, bottom } = element.getBoundingClientRect();
    const maximum = Number(element.dataset.scrollMaximum);
    let step = 0;
    if (y < top + SCROLL_EDGE) step = -SCROLL_STEP;
    else if (y > bottom - SCROLL_EDGE) step = SCROLL_STEP;
    if (step !== 0 && maximum > 0) region.scrollTo(Math.min(element.scrollTop + step, maximum));
  }
}
