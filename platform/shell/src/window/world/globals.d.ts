import type { PageReport, PageSettings } from "../../pageReports.js";

/**
 * The scripts of this folder run in every frame of every window before its page, in a scope of their own: they
 * share the document with the page, but no variable. So they are plain scripts, taken as text.
 */
declare global {
  const report: (message: PageReport) => void;
  const settings: PageSettings;
  /** Called by the main process. */
  var showEdges: (isShown: boolean) => void;
}
