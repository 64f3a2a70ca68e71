import type { AutoDeletedNote } from "@vantorel/protocol";

/** How a note came into the history. */
export const describeDeletion = ({ autoClearSeconds }: Pick<AutoDeletedNote, "autoClearSeconds">): string =>
  autoClearSeconds === 0 ? "Deleted manually" : `Deleted by the ${autoClearSeconds}s timer`;
