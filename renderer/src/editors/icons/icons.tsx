import type { SVGProps } from "react";

/** Attributes of the icon's root; they win over what the icon sets itself. */
export type IconProps = Omit<SVGProps<SVGSVGElement>, "ref">;
/** An icon whose strokes take a colour. */
export type ColoredIconProps = IconProps & { color?: string };

const WHITE = "#FFFFFF";
const INK = "#131216";
/** The one red that means "this deletes"; it never follows the text beside it. */
const DANGER = "#BA3333";

/** A line drawing in a square of 24 units; without a label of its own it only decorates its button. */
function Icon(props: IconProps) {
  return (
    <svg
      width={24}
      height={24}
      viewBox="0 0 24 24"
      overflow="visible"
      fill="none"
      stroke={WHITE}
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden={props["aria-label"] === undefined ? true : undefined}
      {...props}
    />
  );
}

/** A paper clip. */
export const AttachmentIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="m16 6-8.414 8.586a2 2 0 0 0 2.829 2.829l8.414-8.586a4 4 0 1 0-5.657-5.657l-8.379 8.551a6 6 0 1 0 8.485 8.485l8.379-8.551" />
  </Icon>
);

/** A chevron pointing left. */
export const BackIcon = ({ color = WHITE, ...props }: ColoredIconProps) => (
  <Icon stroke={color} {...props}>
    <path d="m15 18-6-6 6-6" />
  </Icon>
);

/** A broom. */
export const ClearIcon = ({ color = INK, ...props }: ColoredIconProps) => (
  <Icon stroke={color} {...props}>
    <path d="M13.5 10.5 22 2" />
    <path d="M14.734 13.841a2 2 0 0 0-.314-2.42L12.58 9.58a2 2 0 0 0-2.421-.314l-7.657 4.461A1 1 0 0 0 2.3 15.3l6.403 6.403a1 1 0 0 0 1.571-.204z" />
    <path d="m5 18 2-2" strokeWidth={1.7} />
    <path d="m7.699 10.7 5.602 5.601" strokeWidth={1.7} />
  </Icon>
);

/** Clockwise from twelve o'clock. */
const WHEEL_COLORS = [
  "#FFE566",
  "#FFD93D",
  "#FFA842",
  "#FF7043",
  "#FF5370",
  "#FF4D94",
  "#D070FF",
  "#7C83FF",
  "#5BC8FF",
  "#4ECDC4",
  "#7BE66C",
  "#C8F560",
];
const SEGMENT_DEGREES = 360 / WHEEL_COLORS.length;
/** From the centre straight up and 30 degrees clockwise along the rim. */
const SEGMENT = "M12 12V0A12 12 0 0 1 18 1.608Z";

/** A disc of twelve colours. */
export const ColourWheelIcon = (props: IconProps) => (
  <Icon stroke="none" overflow="hidden" {...props}>
    {WHEEL_COLORS.map((color, index) => (
      <path key={color} d={SEGMENT} fill={color} transform={`rotate(${index * SEGMENT_DEGREES} 12 12)`} />
    ))}
  </Icon>
);

export const CloseIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M18 6 6 18" />
    <path d="m6 6 12 12" />
  </Icon>
);

export const PencilIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z" />
    <path d="m15 5 4 4" />
  </Icon>
);

/** Three bars of decreasing length. */
export const FilterIcon = ({ color = WHITE, ...props }: ColoredIconProps) => (
  <Icon stroke={color} {...props}>
    <path d="M3 6h18" />
    <path d="M7 12h10" />
    <path d="M10 18h4" />
  </Icon>
);

/** Four squares. */
export const PinBoardIcon = (props: IconProps) => (
  <Icon {...props}>
    <rect width={7} height={7} x={3} y={3} rx={1} />
    <rect width={7} height={7} x={14} y={3} rx={1} />
    <rect width={7} height={7} x={14} y={14} rx={1} />
    <rect width={7} height={7} x={3} y={14} rx={1} />
  </Icon>
);

export const HomeIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M3 10.2a2 2 0 0 1 .7-1.5l7-6a2 2 0 0 1 2.6 0l7 6a2 2 0 0 1 .7 1.5V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z" />
    <path d="M9 21v-6a3 3 0 0 1 6 0v6" />
  </Icon>
);

const ClockRunningBack = (props: IconProps) => (
  <Icon {...props}>
    <path d="M3 12a9 9 0 1 0 9-9 9.75 9.75 0 0 0-6.74 2.74L3 8" />
    <path d="M3 3v5h5" />
    <path d="M12 7v5l4 2" />
  </Icon>
);

export const HistoryIcon = ({ color = WHITE, ...props }: ColoredIconProps) => (
  <ClockRunningBack stroke={color} {...props} />
);

export const RestoreIcon = ({ color = WHITE, ...props }: ColoredIconProps) => (
  <ClockRunningBack stroke={color} {...props} />
);

export const InfoIcon = ({ color = WHITE, ...props }: ColoredIconProps) => (
  <Icon stroke={color} {...props}>
    <circle cx={12} cy={12} r={10} />
    <path d="M12 16v-4" />
    <path d="M12 8h.01" />
  </Icon>
);

/** Three dots. */
export const MoreIcon = (props: IconProps) => (
  <Icon {...props}>
    <circle cx={12} cy={12} r={1} />
    <circle cx={19} cy={12} r={1} />
    <circle cx={5} cy={12} r={1} />
  </Icon>
);

/** A clipboard with two lines of text. */
export const PasteIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M9 2h6a1 1 0 0 1 1 1v2a1 1 0 0 1-1 1H9a1 1 0 0 1-1-1V3a1 1 0 0 1 1-1z" />
    <path d="M16 4h2a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2h2" />
    <path d="M8 12h8" />
    <path d="M8 17h5" />
  </Icon>
);

/** In a box of 14 by 22. */
export const PIN_OUTLINE =
  "M3.35.35h7.34a1.02 1.02 0 0 1 0 2.04h-.52v5.9c2.05.93 3.45 2.75 3.5 4.86a.7.7 0 0 1-.7.72H8.12v6.02l-1.1 1.86-1.1-1.86v-6.02H1.07a.7.7 0 0 1-.7-.72c.05-2.11 1.45-3.93 3.5-4.86v-5.9h-.52a1.02 1.02 0 0 1 0-2.04z";

/** A push pin, the only filled glyph; it leans like a pin stuck into paper. */
export const PinIcon = ({ style, ...props }: IconProps) => (
  <Icon
    viewBox="0 0 14.035 22.096"
    preserveAspectRatio="xMidYMid meet"
    fill={WHITE}
    strokeWidth={0.3}
    style={{ transform: "rotate(45deg)", ...style }}
    {...props}
  >
    <path d={PIN_OUTLINE} />
  </Icon>
);

export const UndoIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M9 14 4 9l5-5" />
    <path d="M4 9h10.5a5.5 5.5 0 0 1 5.5 5.5 5.5 5.5 0 0 1-5.5 5.5H11" />
  </Icon>
);

/** A letter among lines of text, in the text colour of its button. */
export const TextFormatIcon = (props: IconProps) => (
  <Icon stroke="currentColor" strokeWidth={2.4} {...props}>
    <path
      d="M6.1 2.6h2.3l4.1 10.9h-2.6l-.8-2.3H5.3l-.8 2.3H2L6.1 2.6zm-.1 6.5h2.4L7.2 5.5 6 9.1z"
      fill="currentColor"
      stroke="none"
    />
    <path d="M15.5 11.5H21M3.2 16.7H21M3.2 21.4H21" />
  </Icon>
);

export const SearchIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="m21 21-4.34-4.34" />
    <circle cx={11} cy={11} r={8} />
  </Icon>
);

/** A stopwatch. */
export const TimerIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M10 2h4" />
    <path d="m12 14 3-3" />
    <circle cx={12} cy={14} r={8} />
  </Icon>
);

export const TrashIcon = (props: IconProps) => (
  <Icon {...props} stroke={DANGER}>
    <path d="M10 11v6" />
    <path d="M14 11v6" />
    <path d="M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6" />
    <path d="M3 6h18" />
    <path d="M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2" />
  </Icon>
);
