import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { DrawingTool } from "../../../editors/index.js";
import { PanelTransitions } from "./PanelTransitions.js";

/** Pixels. The tray is never lower. */
const TRAY_HEIGHT = 64;
/** The row of a drawing tool's options. */
const OPTIONS_HEIGHT = 50;
/** What the formatting tools need in a narrow window, and the air above and below them. */
const FORMATTING_HEIGHT = 94;
const FORMATTING_MARGINS = 20;

export interface ToolbarState {
  mode: "actions" | "formatting" | "drawing";
  /** Tools fade in when the window has made room for them. */
  areToolsShown: boolean;
  tool: DrawingTool;
  areOptionsShown: boolean;
  /** The tools for drawing still fade out, but the note takes letters again. */
  isLeavingDrawing: boolean;
}

export interface ToolbarModesHost {
  /** Holds the note at its height. */
  hold: () => void;
  release: () => void;
  onDrawingChange: (isDrawing: boolean) => void;
  focusEditor: () => void;
}

export type ToolbarModes = ReturnType<typeof useToolbarModes>;

const ACTIONS: ToolbarState = {
  mode: "actions",
  areToolsShown: false,
  tool: "select",
  areOptionsShown: false,
  isLeavingDrawing: false,
};

const optionsHeight = (tool: DrawingTool): number => (tool === "select" ? 0 : OPTIONS_HEIGHT);
const formattingExtension = (height: number): number =>
  Math.max(0, height + FORMATTING_MARGINS - TRAY_HEIGHT);

/** What stands in the tray below the note: plain actions, the formatting tools or those for drawing. */
export function useToolbarModes(host: ToolbarModesHost) {
  const latest = useRef(host);
  latest.current = host;
  const [state, setState] = useState<ToolbarState>(ACTIONS);
  const [formattingHeight, setFormattingHeight] = useState(FORMATTING_HEIGHT);
  const [transitions] = useState(
    () =>
      new PanelTransitions({
        setPanelExtension: globalThis.nuvrelWindowControls?.setPanelExtension,
        hold: () => latest.current.hold(),
        release: () => latest.current.release(),
      }),
  );
  useEffect(() => () => transitions.close(), [transitions]);

  const { mode, tool } = state;
  useEffect(() => {
    if (mode !== "drawing") return;
    const leaveWindow = () => latest.current.onDrawingChange(false);
    window.addEventListener("pagehide", leaveWindow);
    return () => window.removeEventListener("pagehide", leaveWindow);
  }, [mode]);
  const extension =
    mode === "formatting"
      ? formattingExtension(formattingHeight)
      : optionsHeight(mode === "drawing" ? tool : "select");
  useEffect(() => transitions.follow(extension), [transitions, extension]);

  const change = (changed: Partial<ToolbarState>) => setState((before) => ({ ...before, ...changed }));
  // The tray has its new form before the window is asked to follow.
  const changeNow = (changed: Partial<ToolbarState>) => flushSync(() => change(changed));
  const leave = (apply: () => void) => {
    change({ areToolsShown: false, areOptionsShown: false });
    transitions.start({
      extension: 0,
      isFading: true,
      apply,
      done: () => latest.current.focusEditor(),
    });
  };

  return {
    state,
    setFormattingHeight,
    enterTextFormattingMode() {
      transitions.start({
        extension: formattingExtension(formattingHeight),
        apply: () => changeNow({ ...ACTIONS, mode: "formatting" }),
        done: () => change({ areToolsShown: true }),
      });
    },
    exitTextFormattingMode: () => leave(() => changeNow(ACTIONS)),
    enterDrawingMode() {
      transitions.start({
        extension: OPTIONS_HEIGHT,
        apply() {
          changeNow({ ...ACTIONS, mode: "drawing", tool: "pen" });
          latest.current.onDrawingChange(true);
        },
        done: () => change({ areToolsShown: true, areOptionsShown: true }),
      });
    },
    exitDrawingMode() {
      leave(() => {
        changeNow(ACTIONS);
        latest.current.onDrawingChange(false);
      });
      changeNow({ isLeavingDrawing: true });
      latest.current.focusEditor();
    },
    changeDrawingTool(next: DrawingTool) {
      const height = optionsHeight(next);
      if (height === optionsHeight(tool)) {
        const wasFading = transitions.cancelFading();
        change({ tool: next, ...(wasFading && { areOptionsShown: height > 0 }) });
        return;
      }
      change({ areOptionsShown: false });
      transitions.start({
        extension: height,
        isFading: height === 0,
        apply: () => changeNow({ tool: next }),
        done: () => change({ areOptionsShown: height > 0 }),
      });
    },
    /** Puts all tools away at once: the note that they were for is gone. */
    resetFormattingContext() {
      if (mode === "drawing") latest.current.onDrawingChange(false);
      transitions.cancelFading();
      setState(ACTIONS);
    },
  };
}
