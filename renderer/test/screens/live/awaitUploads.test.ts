/*
 * Checks that a picture that failed to load counts as pending only while the device named as its
 * uploader is live; if that one is away, or none is named, the error stays.
 */
import { expect, it } from "vitest";
import { awaitUploads } from "../../../src/screens/live/useNoteMedia.js";
import { attachmentsIn } from "../../editors/text/attachmentsIn.js";

it.each([
  ["desk", true, "pending"],
  ["desk", false, "error"],
  [undefined, true, "error"],
])(
  "a picture that can't be had is on its way while %s uploads it (there: %s)",
  (uploadingDeviceId, isLive, shown) => {
    const [attachment] = attachmentsIn("\uFFFC", "image");
    const { id } = attachment!;
    const note = [{ ...attachment!, ...(uploadingDeviceId && { uploadingDeviceId }) }];
    const states = awaitUploads({ [id]: { status: "error" } }, note, [{ deviceId: "desk", isLive }]);
    expect(states[id]!.status).toBe(shown);
  },
);
