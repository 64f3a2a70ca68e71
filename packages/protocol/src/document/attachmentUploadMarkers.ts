import { hasPendingAttachmentUpload } from "../note/note.js";
import type { Attachment, NuvrelNote } from "../note/types.js";
import { computeAutoClearDeadline, getAutoClearSeconds } from "./autoClear.js";
import type { LiveDocument } from "./types.js";

/** By asset id, or by attachment id without one: whether this device is uploading the content or has finished. */
export type AttachmentUploadMarkers = ReadonlyMap<string, boolean>;

/**
 * The document with this device's uploads marked on their attachments; the same document where nothing changes.
 * The countdown of the active note stands still during an upload and starts afresh after it.
 */
export function applyAttachmentUploadMarkers(
  document: LiveDocument,
  deviceId: string,
  markers: AttachmentUploadMarkers,
  now: number = Date.now(),
): LiveDocument {
  const mark = (note: NuvrelNote): NuvrelNote => markNote(note, deviceId, markers);
  const active = mark(document.active);
  const isActiveMarked = active !== document.active;
  const others = [document.live, ...document.pins].filter((note) => note.id !== active.id);
  if (!isActiveMarked && others.every((note) => mark(note) === note)) return document;

  const live = document.live.id === active.id ? active : mark(document.live);
  const pins = document.pins.map((pin) => {
    if (pin.id === active.id) return active;
    return pin.id === live.id ? live : mark(pin);
  });
  let { autoClearDeadline } = document;
  if (hasPendingAttachmentUpload(active)) autoClearDeadline = null;
  else if (isActiveMarked && hasPendingAttachmentUpload(document.active))
    autoClearDeadline = computeAutoClearDeadline(getAutoClearSeconds(document), active, now);
  return { ...document, active, live, pins, autoClearDeadline };
}

function markNote(note: NuvrelNote, deviceId: string, markers: AttachmentUploadMarkers): NuvrelNote {
  const attachments = note.attachments.map((attachment) => markAttachment(attachment, deviceId, markers));
  const isChanged = attachments.some((attachment, index) => attachment !== note.attachments[index]);
  return isChanged ? { ...note, attachments } : note;
}

/** Leaves the uploads of other devices alone. */
function markAttachment(
  attachment: Attachment,
  deviceId: string,
  markers: AttachmentUploadMarkers,
): Attachment {
  const isUploading = markers.get(attachment.assetId ?? attachment.id);
  const { uploadingDeviceId, ...unmarked } = attachment;
  if (isUploading === undefined || (uploadingDeviceId && uploadingDeviceId !== deviceId)) return attachment;
  if (isUploading === Boolean(uploadingDeviceId)) return attachment;
  return (isUploading ? { ...unmarked, uploadingDeviceId: deviceId } : unmarked) as Attachment;
}
