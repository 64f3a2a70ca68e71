/** The sliders of the drawing tools are those of all toolbars. */
export { RangeSlider as DrawingRangeSlider } from "../../../controls/RangeSlider.js";
