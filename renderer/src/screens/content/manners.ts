import { type ResizeCorner, type ResizeRule, resizeAlongDiagonal, resizeByLongerWay } from "./imageResize.js";

/** How the actions behave in one of the two editors. */
interface Manners {
  /** The user writes on after inserting something. */
  focusesAfterInsert: boolean;
  /** The attachment stays selected after it was copied, and its menu says so. */
  keepsSelectionAfterCopy: boolean;
  /** Delete and Backspace count wherever the focus is, with any modifier. */
  deletesFromAnywhere: boolean;
  resize: ResizeRule;
  nameCorner: (corner: ResizeCorner) => string;
}

export const MANNERS: Readonly<Record<"livePin" | "pinNote", Manners>> = {
  livePin: {
    focusesAfterInsert: true,
    keepsSelectionAfterCopy: false,
    deletesFromAnywhere: true,
    resize: resizeByLongerWay,
    nameCorner: () => "Resize image",
  },
  pinNote: {
    focusesAfterInsert: false,
    keepsSelectionAfterCopy: true,
    deletesFromAnywhere: false,
    resize: resizeAlongDiagonal,
    nameCorner: ({ horizontal, vertical }) => `Resize image from ${vertical} ${horizontal}`,
  },
};
