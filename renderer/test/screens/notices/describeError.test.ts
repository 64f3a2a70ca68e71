/*
 * Pins the sentence a user reads after a failed reset or a failed media action. The error's
 * message decides where it is recognised; otherwise a reset gets one general sentence, and a media
 * error gets one that depends on the action.
 */
import { expect, it } from "vitest";
import {
  describeMediaError,
  describeResetError,
  type MediaAction,
} from "../../../src/screens/notices/describeError.js";

// A message can pass through as it is, as the first row shows. "OTHER DEVICES" is recognised even
// in capitals, while "FINISH OPENING" on its own gets the same general sentence as an empty
// message.
it.each([
  ["Update Vantorel to use Reset app.", "Update Vantorel to use Reset app."],
  ["Wait for Vantorel to finish opening, then try again.", "Vantorel is still loading. Try again shortly."],
  ["FINISH OPENING", "Couldn’t reset Vantorel. Restart the app and try again."],
  [
    "OTHER DEVICES",
    "Connect to the internet and open Vantorel on your other devices, then retry. Local data hasn’t been erased.",
  ],
  ["", "Couldn’t reset Vantorel. Restart the app and try again."],
])("a reset that fails with “%s”", (message, sentence) => {
  expect(describeResetError(new Error(message))).toBe(sentence);
});

// "Unavailable: permission" is reported as an unavailable file and not as one without access, so
// the order of the checks matters. The last row is a bare string: although it says "network", it
// gets the general sentence for a download, as something that isn't an Error.
it.each<[unknown, MediaAction, string]>([
  [new Error("The request timed out"), "copy", "Connection lost. Reconnect and try again."],
  [new Error("connect ETIMEDOUT 1.2.3.4"), "upload", "Connection lost. Reconnect and try again."],
  [
    new Error("Unavailable: permission"),
    "copy",
    "File unavailable. Open Vantorel on the sending device, then retry.",
  ],
  [new Error("EACCES"), "download", "Can’t access this file. Check its permissions and try again."],
  [
    new Error("There is not enough local disk space to store this asset safely."),
    "upload",
    "Storage is full. Free some space and try again.",
  ],
  [new Error("Disk Quota exceeded"), "upload", "Storage is full. Free some space and try again."],
  [
    new Error("Copying images is not supported here. Download the original instead."),
    "copy",
    "Can’t copy this image. Download it instead.",
  ],
  [new Error(""), "upload", "Couldn’t attach this file. Try again."],
  [undefined, "copy", "Couldn’t copy this image. Try downloading it."],
  ["network", "download", "Couldn’t save this file. Try again."],
])("%s during %s", (error, action, sentence) => {
  expect(describeMediaError(error, action)).toBe(sentence);
});
