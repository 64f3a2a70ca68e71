/*
 * Shows deleted pins as a list, or one of them with its details. The entries come from the
 * session's host, while `shownEntry` in the board's state picks the one to show. Presses only
 * change that id or call the host and the restore action; the view follows from the next render.
 * `EntryPaper` draws the pin in both views, and the list stays mounted but hidden behind the
 * details.
 */
import {
  type AutoDeletedNote,
  compareHistoryEntries,
  MAX_AUTO_DELETED_NOTES,
  NOTE_COLORS,
} from "@vantorel/protocol";
import { X } from "lucide-react";
import { useRef } from "react";
import { Button } from "../../../controls/Button.js";
import { IconButton } from "../../../controls/IconButton.js";
import { useMenuKeys } from "../../../controls/useMenuKeys.js";
import { BackIcon, RestoreIcon, TrashIcon } from "../../../editors/icons/icons.js";
import { describeDeletion } from "../../notices/describeDeletion.js";
import { useBoardScreen } from "../BoardContext.js";
import { measurePinDrawingHeight, scalePinLayoutToWidth } from "../geometry/cardSize.js";
import { trimPinForDisplay } from "../geometry/contentKey.js";
import { PinDrawingPreview } from "../preview/PinDrawingPreview.js";
import { PinNotePreview } from "../preview/PinNotePreview.js";
import type { BoardState } from "../state/boardState.js";
import { restoreHistoryPinToBoard } from "../state/pinActions.js";
import styles from "./panels.module.css";

/** Pixels. */
const LISTED_WIDTH = 298;

/** The pins that were deleted last, by hand or by the timer. */
export function HistoryPanel({ shownEntry }: BoardState) {
  const { board } = useBoardScreen();
  // `toSorted` makes a copy, so the host's own array keeps its order. Sorting has to come before
  // the cut: otherwise the limit would keep whichever entries happen to stand first in the host's
  // array.
  const entries = board.host.autoDeletedNotes
    .toSorted(compareHistoryEntries)
    .slice(0, MAX_AUTO_DELETED_NOTES);
  // Looks for the id of the history entry, not that of the note in it. The result is undefined
  // when nothing is chosen, and also when the chosen entry has since left the list; both bring the
  // list back, so a stale `shownEntry` does no harm.
  const shown = entries.find(({ id }) => id === shownEntry);
  const element = useRef<HTMLElement>(null);
  useMenuKeys(element, shownEntry);
  return (
    <aside ref={element} className={styles.history} aria-label="Deleted pin history">
      <header className={styles.historyHeading}>
        <div>
          <h2>{shown ? "History Pin" : "History"}</h2>
          <small>Last 10 deleted pins</small>
        </div>
        <IconButton label="Close history" onClick={() => board.change({ panel: null, shownEntry: null })}>
          <X size={20} />
        </IconButton>
      </header>
      {shown && (
        <div key={shown.id} className={styles.entries}>
          <HistoryPin entry={shown} />
        </div>
      )}
      {/* Whoever comes back finds the list where they left it. */}
      <div className={styles.entries} hidden={shown !== undefined}>
        {entries.map((entry) => (
          <EntryPaper key={entry.id} entry={entry} className={styles.entry!}>
            <button
              type="button"
              className={styles.restore}
              aria-label="Restore history pin"
              onClick={() => restoreHistoryPinToBoard(board, entry)}
            >
              <RestoreIcon width={17} height={17} />
              Restore
            </button>
          </EntryPaper>
        ))}
        {entries.length === 0 && (
          <p className={styles.none}>
            <strong>No deleted pins yet.</strong>
            Individually deleted and timer-removed pins will appear here.
          </p>
        )}
      </div>
    </aside>
  );
}

interface EntryPaperProps {
  entry: AutoDeletedNote;
  className: string;
  /**
   * Decides between the two uses: with children the paper also gets the button that opens the
   * entry, without them it is only shown.
   */
  children?: React.ReactNode;
}

/** A deleted pin in its own colour. In the list it opens with a press. */
function EntryPaper({ entry: { id, note }, className, children }: EntryPaperProps) {
  const { board, code, mediaAuth } = useBoardScreen();
  // A note may have no colour of its own; "default" is then the key for the background and the
  // value in `data-color`.
  const color = note.color ?? "default";
  // The minimum height, the text and the drawings all use `LISTED_WIDTH`. If one of them had
  // another width, the strokes would no longer lie over the words they were drawn on. The height
  // is a minimum, so longer text can still make the paper grow.
  return (
    <div className={className} style={{ background: NOTE_COLORS[color] }} data-color={color}>
      {children && (
        <button
          type="button"
          aria-label="Open history pin"
          onClick={() => board.change({ shownEntry: id })}
        />
      )}
      <div className={styles.entryText} style={{ minHeight: measurePinDrawingHeight(note, LISTED_WIDTH) }}>
        <PinNotePreview
          code={code}
          mediaAuth={mediaAuth}
          note={trimPinForDisplay(note)}
          surfaceWidth={LISTED_WIDTH}
        />
        {note.drawings.length > 0 && (
          <PinDrawingPreview
            drawings={note.drawings}
            layout={scalePinLayoutToWidth(note, LISTED_WIDTH)}
            width={LISTED_WIDTH}
          />
        )}
      </div>
      {children}
    </div>
  );
}

/**
 * The details of one entry, with ways back, to restore and to delete. `EntryPaper` gets no
 * children here, so the paper has no button that would open what is already open.
 */
function HistoryPin({ entry }: { entry: AutoDeletedNote }) {
  const { board } = useBoardScreen();
  return (
    <>
      <button type="button" className={styles.back} onClick={() => board.change({ shownEntry: null })}>
        <BackIcon width={18} height={18} />
        Back to history
      </button>
      <EntryPaper entry={entry} className={styles.detail!} />
      <small className={styles.origin}>{describeDeletion(entry)}</small>
      <div className={styles.detailActions}>
        <Button onClick={() => restoreHistoryPinToBoard(board, entry)}>
          <RestoreIcon width={18} height={18} />
          Restore as pin
        </Button>
        <Button
          aria-label="Delete history pin"
          title="Delete history pin"
          className={styles.delete}
          onClick={() => {
            // `board.host` is read at the press, so the call goes to the host the board has by
            // then. Clearing `shownEntry` returns to the list at once, without waiting until the
            // host's entries come back without this one.
            board.host.deleteAutoDeletedNote(entry.id);
            board.change({ shownEntry: null });
          }}
        >
          <TrashIcon width={19} height={19} />
        </Button>
      </div>
    </>
  );
}
