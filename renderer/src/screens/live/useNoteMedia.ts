import { type Attachment, applyAttachmentUploadMarkers, type LiveDocument } from "@vantorel/protocol";
import { useEffect, useMemo } from "react";
import type { MediaStates } from "../../editors/index.js";
import { type MediaAccess, useAttachmentMedia } from "../../media/index.js";
import { placeAttachments } from "../content/placeAttachments.js";
import type { NoteEditing } from "./note/NoteEditing.js";
import { replaceNote } from "./note/updateActiveNote.js";

export interface NoteMedia {
  code: string;
  access: MediaAccess;
  deviceId: string;
  document: LiveDocument;
  editing: NoteEditing;
}

/** What the attachments of the open note look like, and what is still to be told of those that this device uploads. */
export function useNoteMedia({ code, access, deviceId, document, editing }: NoteMedia): MediaStates {
  const { active, live, pins } = document;
  const uploading = useMemo(
    () => [live, ...pins].flatMap((note) => note.attachments.filter(isUploadedBy(deviceId))),
    [live, pins, deviceId],
  );
  const shown = new Map(
    [...uploading, ...active.attachments].map((attachment) => [attachment.id, attachment]),
  );
  const states = useAttachmentMedia(code, access, [...shown.values()]);

  // An upload may have ended when nobody was there to say so.
  useEffect(() => {
    const ended = uploading.filter(({ id }) => (states[id]?.status ?? "pending") !== "pending");
    if (ended.length === 0) return;
    editing.setDocument((current) => endUploads(current, deviceId, ended));
  }, [uploading, states, deviceId, editing]);

  useEffect(() => {
    if (placeAttachments(active) === active) return;
    editing.setDocument((current) => {
      const placed = placeAttachments(current.active);
      return placed === current.active ? current : replaceNote(current, { ...placed, updatedAt: Date.now() });
    });
  }, [active, editing]);
  return states;
}

const isUploadedBy =
  (deviceId: string) =>
  ({ uploadingDeviceId }: Attachment): boolean =>
    uploadingDeviceId === deviceId;

/** The others no longer wait for these. */
export const endUploads = (
  document: LiveDocument,
  deviceId: string,
  attachments: readonly Attachment[],
): LiveDocument =>
  applyAttachmentUploadMarkers(
    document,
    deviceId,
    new Map(attachments.map(({ id, assetId }) => [assetId ?? id, false])),
  );
