/*
 * Draws the popup for one option of the current tool and sends what the user sets back to the
 * host. The title and, for opacity, a percentage go to the popup frame, while the option decides
 * which controls fill it: swatches, shape buttons or a slider. Values come down through the
 * toolbar props and changes leave through their callbacks, so a control shows a new value once the
 * host passes it back. The state kept here is whether the colour square is open and the last
 * colour picked in it.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../../controls/IconButton.js";
import { Swatch } from "../../../controls/Swatch.js";
import { type PopupPlace, ToolbarPopup } from "../../../controls/ToolbarPopup.js";
import { ColourWheelIcon } from "../../icons/icons.js";
import { ColorSquarePicker } from "./ColorSquarePicker.js";
import styles from "./DrawingPopup.module.css";
import { DrawingRangeSlider } from "./DrawingRangeSlider.js";
import {
  DRAWING_SHAPE_CHOICES,
  type DrawingOption,
  type DrawingToolbarProps,
  drawingSizeRange,
  type SizedTool,
} from "./toolOptions.js";

export interface DrawingPopupProps {
  option: DrawingOption;
  place: PopupPlace;
  toolbar: DrawingToolbarProps;
}

/** What one option of the current tool can be set to, above the toolbar. */
export function DrawingPopup({ option, place, toolbar }: DrawingPopupProps) {
  const title = getTitle(option, toolbar);
  // Rounding hides floating-point remainders: an opacity of 0.29 times 100 gives
  // 28.999999999999996 and shows as 29%.
  const value = option === "opacity" ? `${Math.round(toolbar.opacity * 100)}%` : undefined;
  return (
    <ToolbarPopup title={title} value={value} place={place}>
      <Choices option={option} toolbar={toolbar} title={title} />
    </ToolbarPopup>
  );
}

function getTitle(option: DrawingOption, { tool }: DrawingToolbarProps): string {
  if (option === "size") return tool === "eraser" ? "Eraser size" : "Size";
  // Size has returned above, so the lookup needs just the other three options.
  return { colour: "Colour", opacity: "Opacity", shape: "Shape" }[option];
}

interface ChoicesProps extends Pick<DrawingPopupProps, "option" | "toolbar"> {
  title: string;
}

function Choices({ option, toolbar, title }: ChoicesProps) {
  if (option === "colour") return <ColorChoices {...toolbar} />;
  if (option === "shape") return <ShapeChoices {...toolbar} />;
  if (option === "opacity")
    return (
      <DrawingRangeSlider
        label={title}
        min={0.05}
        max={1}
        step={0.01}
        value={toolbar.opacity}
        onChange={toolbar.onOpacityChange}
      />
    );
  // What is left is the size option. The cast holds because optionsOfTool offers size for the pen,
  // the highlighter and the eraser alone; offering it for another tool would leave the slider
  // without a range or value.
  const tool = toolbar.tool as SizedTool;
  return (
    <DrawingRangeSlider
      label={title}
      {...drawingSizeRange(tool)}
      step={0.001}
      value={currentToolSize(tool, toolbar)}
      onChange={(value) => toolbar.onToolSizeChange(tool, value)}
    />
  );
}

const currentToolSize = (tool: SizedTool, toolbar: DrawingToolbarProps): number =>
  ({ pen: toolbar.penSize, highlighter: toolbar.highlighterSize, eraser: toolbar.eraserSize })[tool];

/**
 * A recent colour serves as its React key, so the list must not hold duplicates. The comparison
 * ignores case: #ff5370 marks the swatch #FF5370 as pressed. A click on a swatch reports a change
 * without a commit.
 */
function ColorChoices({ color, recentColors, onColorChange, onColorCommit }: DrawingToolbarProps) {
  const [isSquareShown, setIsSquareShown] = useState(false);
  // The square's onCommit carries no colour, so each pick is noted here first. A ref can be read
  // at once, without waiting for a render.
  const lastPicked = useRef(color);
  return (
    <>
      <div className={styles.colors}>
        {recentColors.map((recent) => (
          <Swatch
            key={recent}
            label={`Use ${recent}`}
            color={recent}
            aria-pressed={recent.toLowerCase() === color.toLowerCase()}
            onClick={() => onColorChange(recent)}
          />
        ))}
        <Swatch
          label="Custom colour"
          color="transparent"
          aria-expanded={isSquareShown}
          onClick={() => setIsSquareShown(!isSquareShown)}
        >
          <ColourWheelIcon width={26} height={26} />
        </Swatch>
      </div>
      {isSquareShown && (
        <ColorSquarePicker
          color={color}
          onChange={(picked) => {
            lastPicked.current = picked;
            onColorChange(picked);
          }}
          onCommit={() => onColorCommit(lastPicked.current)}
        />
      )}
    </>
  );
}

function ShapeChoices({
  shape,
  shapeFilled,
  color,
  onShapeChange,
  onShapeFilledChange,
}: DrawingToolbarProps) {
  // The fill button names the present state, not what a click brings: while it reads Filled, a
  // click reports false.
  return (
    <>
      <div className={styles.shapes}>
        {DRAWING_SHAPE_CHOICES.map(({ shape: choice, Glyph }) => (
          <IconButton
            key={choice}
            label={choice}
            aria-pressed={choice === shape}
            onClick={() => onShapeChange(choice)}
          >
            <Glyph size={22} />
          </IconButton>
        ))}
      </div>
      <button type="button" className={styles.fill} onClick={() => onShapeFilledChange(!shapeFilled)}>
        <span style={{ borderColor: color, background: shapeFilled ? color : "transparent" }} />
        {shapeFilled ? "Filled" : "Outline"}
      </button>
    </>
  );
}
