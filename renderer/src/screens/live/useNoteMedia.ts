import {
  type Attachment,
  applyAttachmentUploadMarkers,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import { useEffect, useEffectEvent, useMemo } from "react";
import type { MediaStates } from "../../editors/index.js";
import { type MediaAccess, useAttachmentMedia } from "../../media/index.js";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import type { DocumentChange } from "../content/noteChanges.js";

export interface NoteMedia {
  code: string;
  access: MediaAccess;
  deviceId: string;
  /** The others of the group. */
  devices: readonly ConnectedDevice[];
  document: LiveDocument;
  setDocument: (change: DocumentChange) => unknown;
}

/** What the attachments of the open note look like, and what is still to be told of those that this device uploads. */
export function useNoteMedia({ code, access, deviceId, devices, document, ...host }: NoteMedia): MediaStates {
  const { active, live, pins } = document;
  const uploadingOnPins = useMemo(() => listUploads(pins, deviceId), [pins, deviceId]);
  const uploading = useMemo(
    () => [...listUploads([live], deviceId), ...uploadingOnPins],
    [live, uploadingOnPins, deviceId],
  );
  const shown = new Map(
    [...uploading, ...active.attachments].map((attachment) => [attachment.id, attachment]),
  );
  const states = useAttachmentMedia(code, access, [...shown.values()]);

  const tellEnd = useEffectEvent((ended: readonly Attachment[]) =>
    host.setDocument((current) => endUploads(current, deviceId, ended)),
  );
  // An upload may have ended when nobody was there to say so.
  useEffect(() => {
    const ended = uploading.filter(({ id }) => (states[id]?.status ?? "pending") !== "pending");
    if (ended.length > 0) tellEnd(ended);
  }, [uploading, states]);

  return useMemo(() => awaitUploads(states, active.attachments, devices), [states, active, devices]);
}

/** What can't be had yet because a device is still uploading it is on its way. */
export function awaitUploads(
  states: MediaStates,
  attachments: readonly Attachment[],
  devices: readonly Pick<ConnectedDevice, "deviceId" | "isLive">[],
): MediaStates {
  const isUploading = ({ uploadingDeviceId }: Attachment) =>
    devices.some(({ deviceId, isLive }) => isLive && deviceId === uploadingDeviceId);
  const awaited = attachments.filter(
    (attachment) => states[attachment.id]?.status === "error" && isUploading(attachment),
  );
  if (awaited.length === 0) return states;
  return { ...states, ...Object.fromEntries(awaited.map(({ id }) => [id, { status: "pending" }])) };
}

const listUploads = (notes: readonly NuvrelNote[], deviceId: string): Attachment[] =>
  notes.flatMap(({ attachments }) =>
    attachments.filter(({ uploadingDeviceId }) => uploadingDeviceId === deviceId),
  );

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
