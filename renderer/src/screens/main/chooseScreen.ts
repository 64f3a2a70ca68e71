import type { PairingCourse } from "./pairingCourse.js";
import type { SessionFacts } from "./sessionFacts.js";

/** What the main window shows: the note, the way to other devices, or that one was let in. */
export function chooseScreen(
  course: PairingCourse,
  { request, error, pairingError }: SessionFacts,
  showPairing: boolean,
  isBusy: boolean,
): "approved" | "add-device" | "initial" | "editor" {
  const { approved, errorAtApproval, isManual, addDeviceBaseline, view } = course;
  // What others do waits for the end of a sentence: the letters and presses that follow are meant for the note.
  if (isBusy && !addDeviceBaseline) return "editor";
  const hasNewError = pairingError !== null || (error !== null && error !== errorAtApproval);
  if (approved !== null && !hasNewError && (!request || request.attemptId === approved)) return "approved";
  // There is no way back to a note that the user hasn't chosen yet.
  if (view === "pairing") return "initial";
  return isManual || (addDeviceBaseline && showPairing) ? "add-device" : "editor";
}
