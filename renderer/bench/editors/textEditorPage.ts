import "../../src/styles/base.css";
import type { RichText } from "@vantorel/protocol";
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { EditorController, type EditorInputs } from "../../src/editors/text/EditorController.js";
import { NO_MEDIA_STATES } from "../../src/editors/text/media.js";
import { RichTextPreview } from "../../src/editors/text/RichTextPreview.js";
import viewStyles from "../../src/editors/text/view/RichTextView.module.css";
import { renderRichTextView } from "../../src/editors/text/view/renderRichTextView.js";

/** Milliseconds that the editor itself takes, layout included. */
export interface EditorMeasurements {
  /** Shows a note of that many characters, with the caret in its middle. */
  open(characters: number, isOneParagraph?: boolean): void;
  /** The editor lets go of its text, which the browser alone edits from now on. */
  leaveToBrowser(): void;
  /** What each key press since then took, from the key to the laid-out text. */
  keystrokes: number[];
  /** The host hands back what the editor reported last. */
  echo(): number;
  /** The host hands in a note that was changed elsewhere. */
  changeFromOutside(): number;
  /** Opens that many read-only editors, as a board does, until none of them measures any more. */
  openBoard(pins: number): Promise<number>;
  /** Shows that many lines, each with a marked word, in an empty region. */
  render(lines: number): number;
  /** Shows a preview of that many lines, and then what it costs when a letter is added to one of them. */
  preview(lines: number): { shown: number; changed: number };
}

declare global {
  interface Window {
    measurements: EditorMeasurements;
  }
}

const LINE = "An ordinary line of a note, about as long as people write them, with two halves.\n";

const element = document.getElementById("editor")!;
element.className = viewStyles.region!;
let controller: EditorController | null = null;
let isLeftToBrowser = false;
let keyDownAt = 0;

let inputs: EditorInputs = {
  text: "",
  attachments: [],
  mediaStates: NO_MEDIA_STATES,
  surfaceWidth: undefined,
  contentMinHeight: 0,
  editable: true,
  showNotice: () => {},
  onChange: (text, richText, attachments) => {
    reported = { text, richText, attachments };
  },
};
let reported: Partial<EditorInputs> = {};

const time = (action: () => void): number => {
  const start = performance.now();
  action();
  void element.offsetHeight;
  return performance.now() - start;
};

const update = (change: Partial<EditorInputs>): number => {
  inputs = { ...inputs, ...change };
  return time(() => controller!.update(inputs));
};

window.addEventListener(
  "keydown",
  () => {
    keyDownAt = performance.now();
  },
  true,
);
window.addEventListener("input", () => {
  if (isLeftToBrowser) void element.offsetHeight;
  else update(reported);
  window.measurements.keystrokes.push(performance.now() - keyDownAt);
});

function manyMarkedLines(count: number): { text: string; richText: RichText } {
  const ranges = Array.from({ length: count }, (_, line) => ({
    start: line * LINE.length + 3,
    end: line * LINE.length + 11,
    marks: { bold: true as const },
  }));
  return { text: LINE.repeat(count), richText: { version: 1, ranges, paragraphs: [] } };
}

window.measurements = {
  keystrokes: [],
  open(characters, isOneParagraph = false) {
    controller?.close();
    isLeftToBrowser = false;
    const line = isOneParagraph ? LINE.replace("\n", " ") : LINE;
    const text = line.repeat(Math.ceil(characters / LINE.length)).slice(0, characters);
    inputs = { ...inputs, text, richText: undefined, attachments: [] };
    controller = new EditorController(element, inputs);
    const middle = text.indexOf(" ", characters / 2);
    controller.setSelection({ start: middle, end: middle }, true);
    window.measurements.keystrokes = [];
  },
  leaveToBrowser() {
    controller!.close();
    isLeftToBrowser = true;
    window.measurements.keystrokes = [];
  },
  echo() {
    controller!.input.insertTextAtSelection("x");
    return update(reported);
  },
  changeFromOutside: () => update({ text: `${inputs.text.slice(0, 40)}x${inputs.text.slice(40)}` }),
  async openBoard(pins) {
    const board = document.createElement("div");
    document.body.append(board);
    const start = performance.now();
    const editors = Array.from({ length: pins }, () => {
      const pin = document.createElement("div");
      pin.style.width = "300px";
      board.append(pin);
      return new EditorController(pin, { ...inputs, text: LINE.repeat(4), editable: false });
    });
    for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame);
    const duration = performance.now() - start;
    for (const editor of editors) editor.close();
    board.remove();
    return duration;
  },
  render(lines) {
    const region = document.createElement("div");
    const { text, richText } = manyMarkedLines(lines);
    return time(() => renderRichTextView(region, text, richText, [], NO_MEDIA_STATES, 424));
  },
  preview(lines) {
    const place = document.createElement("div");
    document.body.append(place);
    const root = createRoot(place);
    const { text, richText } = manyMarkedLines(lines);
    const show = (shownText: string) =>
      time(() =>
        flushSync(() =>
          root.render(createElement(RichTextPreview, { text: shownText, richText, attachments: [] })),
        ),
      );
    const shown = show(text);
    const changed = show(`${text}x`);
    root.unmount();
    place.remove();
    return { shown, changed };
  },
};
