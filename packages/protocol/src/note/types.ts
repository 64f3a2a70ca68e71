/** How a note is described on the wire, in the relay's state and in the windows' storage. */

export type NoteColor = "default" | "yellow" | "green" | "blue" | "purple" | "pink" | "orange";

/** Marks of a stored range: a mark that is off is absent. */
export interface RichTextMarks {
  bold?: true;
  italic?: true;
  underline?: true;
  strike?: true;
  /** Text size as a factor of the normal size, 0.75 to 2. */
  scale?: number;
  color?: string;
}

/** Marks as the editors work with them: every one is present. */
export interface FullRichTextMarks {
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  scale: number;
  color: string | null;
}

/** Marks over [start, end) of the note's text, in UTF-16 code units. */
export interface RichTextRange {
  start: number;
  end: number;
  marks: RichTextMarks;
}

export type RichTextAlignment = "left" | "right" | "center";
export type RichTextListKind = "bullet" | "numbered" | "plain";

export interface RichTextParagraph {
  start: number;
  end: number;
  alignment: RichTextAlignment;
  list?: RichTextListKind;
}

export interface RichText {
  version: 1;
  ranges: RichTextRange[];
  paragraphs: RichTextParagraph[];
}

/** A selection of a note's text in UTF-16 code units. */
export interface TextSelection {
  start: number;
  end: number;
}

export interface DrawingPoint {
  /** Fraction of the surface's width. */
  x: number;
  /** Fraction of the surface's height; above 1 below it. */
  y: number;
  pressure?: number;
  /** Milliseconds on the drawing device's monotonic clock. */
  timestamp?: number;
}

export interface DrawingErasure {
  id: string;
  points: DrawingPoint[];
  /** Fraction of the surface's shorter side, like a path's width. */
  radius: number;
}

export type DrawingShape = "line" | "arrow" | "rectangle" | "ellipse" | "triangle";

interface DrawingPathBase {
  id: string;
  /** Paths that share it are selected and moved together. */
  groupId?: string;
  points: DrawingPoint[];
  color: string;
  opacity: number;
  width: number;
  filled?: boolean;
  erasures?: DrawingErasure[];
}

export type DrawingPath = DrawingPathBase &
  ({ kind: "pen" | "highlighter"; shape?: undefined } | { kind: "shape"; shape: DrawingShape });

/** Reference size of a note's card, in pixels. */
export interface NoteLayout {
  version: 1;
  width: number;
  height: number;
}

interface AttachmentBase {
  id: string;
  name: string;
  mimeType: string;
  size: number;
  /** Set while that device is still uploading the content. */
  uploadingDeviceId?: string;
  /** Shown width of an image as a fraction of the text area's width. */
  displayWidth?: number;
  pixelWidth?: number;
  pixelHeight?: number;
  createdAt?: number;
}

/** An attachment whose content lies in the room's asset store. */
export interface AssetAttachment extends AttachmentBase {
  kind: "image" | "file";
  /** Where its placeholder stands in the note's text. */
  textOffset: number;
  assetId: string;
  dataUrl?: undefined;
}

/** The older form, which carries its content; without `textOffset` it stands outside the text. */
export interface LegacyAttachment extends AttachmentBase {
  kind?: "image" | "file";
  textOffset?: number;
  assetId?: undefined;
  dataUrl: string;
}

export type Attachment = AssetAttachment | LegacyAttachment;

/** One pin. */
export interface NuvrelNote {
  id: string;
  text: string;
  /** null: the document's default colour. */
  color: NoteColor | null;
  createdByClientId?: string;
  attachments: Attachment[];
  drawings: DrawingPath[];
  createdAt: number;
  updatedAt: number;
  layout?: NoteLayout;
  richText?: RichText;
}
