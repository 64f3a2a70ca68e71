// All that the rest of the window has to do with attachments.
//
// To show them: `useAttachmentMedia`, whose result is the editors' `mediaStates`.
// To insert one: describe it with `identifyMedia`, call `windowMedia.shareNewAttachment`,
// put it into the note right away, and take its upload marker off when the promise has settled.
export type { MediaAccess } from "./mediaAccess.js";
export type { MediaState } from "./mediaState.js";
export { chooseMediaMimeType, identifyMedia } from "./mediaTypes.js";
export { useAttachmentMedia } from "./useAttachmentMedia.js";
export { windowMedia } from "./windowMedia.js";
