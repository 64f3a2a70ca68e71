/*
 * Lists when a pin was created and, if its update time is later than that, when it was last
 * edited.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { Dialog } from "../../../controls/Dialog.js";
import styles from "./SavedPinHeader.module.css";

/**
 * Takes milliseconds. Zero, negative, NaN and infinite times give "Unavailable" instead of a date
 * around 1970 or "Invalid Date". The undefined locale stands for the user's own.
 */
export const formatPinTimestamp = (time: number): string =>
  Number.isFinite(time) && time > 0
    ? new Date(time).toLocaleString(undefined, {
        year: "numeric",
        month: "short",
        day: "numeric",
        hour: "numeric",
        minute: "2-digit",
      })
    : "Unavailable";

export const PinInfoDialog = ({ note, onClose }: { note: NuvrelNote; onClose: () => void }) => (
  <Dialog title="Pin Info" closeLabel="Close pin info" onClose={onClose}>
    <dl className={styles.times}>
      <dt>Created</dt>
      <dd>{formatPinTimestamp(note.createdAt)}</dd>
      {note.updatedAt > note.createdAt && (
        <>
          <dt>Last edited</dt>
          <dd>{formatPinTimestamp(note.updatedAt)}</dd>
        </>
      )}
    </dl>
  </Dialog>
);
