import {
  computeAutoClearDeadline,
  getAutoClearSeconds,
  type LiveDocument,
  normalizeAutoClearSeconds,
} from "@vantorel/protocol";

// What the live note alone has: the colour of what is written next, and the time after which it is cleared.

export const setAutoDeleteSeconds =
  (seconds: number) =>
  (document: LiveDocument): LiveDocument => ({
    ...document,
    autoClearSeconds: normalizeAutoClearSeconds(seconds),
    autoClearDeadline: computeAutoClearDeadline(seconds, document.active),
  });

/** The time stands still while someone draws, and begins anew after it. */
export const suspendAutoClear =
  (isSuspended: boolean) =>
  (document: LiveDocument): LiveDocument => ({
    ...document,
    autoClearDeadline: isSuspended
      ? null
      : computeAutoClearDeadline(getAutoClearSeconds(document), document.active),
  });

/** Begins the time anew where it stands still although nobody draws. */
export const resumeAutoClear = (document: LiveDocument): LiveDocument => {
  if (document.autoClearDeadline !== null) return document;
  const resumed = suspendAutoClear(false)(document);
  return resumed.autoClearDeadline === null ? document : resumed;
};

/** What is written next gets the colour that was chosen for this note. */
export const keepColor = (document: LiveDocument): LiveDocument => {
  const defaultColor = document.active.color ?? document.defaultColor;
  return defaultColor === document.defaultColor ? document : { ...document, defaultColor };
};
