/** What the screens build notes from. The rest of this folder is the editors' own; icons come from `icons/icons.tsx`. */

// Drawings, over the text of the same note.
export { DrawingCanvas } from "./drawing/DrawingCanvas.js";
export { countMaskable, DrawingElement } from "./drawing/render/DrawingElement.js";
export { findDrawingAt } from "./drawing/select/findDrawingAt.js";
export { clampMenuIntoViewport, placeSelectionMenu } from "./drawing/select/placeSelectionMenu.js";
export { DrawingToolbar } from "./drawing/toolbar/DrawingToolbar.js";
export type { SizedTool } from "./drawing/toolbar/toolOptions.js";
export type { DrawingCanvasProps, DrawingTool, DrawingToolSettings } from "./drawing/types.js";
// Pictures for the clipboard.
export { copyElementAsPng } from "./png/copyElementAsPng.js";
export { copySvgRegionAsPng } from "./png/copySvgRegionAsPng.js";
export { PNG_EXCLUDED } from "./png/pngExclusion.js";
export { copyImageBlobAsPng, loadImageElement } from "./png/rasterize.js";
// Text. The host owns the note, and passes what the toolbar reports on to the editor's handle.
export { htmlToText } from "./text/clipboard/htmlToText.js";
export { pasteIntoNote } from "./text/clipboard/pasteIntoNote.js";
export { prefersText } from "./text/clipboard/prefersText.js";
export {
  type AttachmentMediaState,
  clampDisplayWidth,
  dispatchMediaLayout,
  isImageAttachment,
  MEDIA_LAYOUT_EVENT,
  MEDIA_RENDER_ERROR_EVENT,
  type MediaStates,
  NO_MEDIA_STATES,
} from "./text/media.js";
export { remapSelectionAcrossEdit } from "./text/model/editDiff.js";
export { DEFAULT_FORMATTING_STATE, type FormattingState } from "./text/model/formattingState.js";
export { isWithinTextLimit } from "./text/model/textLimit.js";
export { noteInk, notePaper, noteTypography } from "./text/noteStyles.js";
export {
  RichTextEditor,
  type RichTextEditorHandle,
  type RichTextEditorProps,
} from "./text/RichTextEditor.js";
export { RichTextPreview } from "./text/RichTextPreview.js";
export { RichTextToolbar } from "./text/RichTextToolbar.js";
export type { ScrollMetrics } from "./text/view/EditorRegion.js";
export { atomId, mediaAtomAround } from "./text/view/mediaAtom.js";
export { MOVES_WITH_TEXT } from "./text/view/movesWithText.js";
