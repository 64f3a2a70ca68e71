import { createWindowMedia } from "./createWindowMedia.js";

/** The attachments of this window, which its session and its screens share. */
export const windowMedia = createWindowMedia();
