/*
 * Shows the reset row of the settings, asks before anything is erased, and leaves the erasing to
 * the desktop bridge. The opener button and the question take turns in the same place, and the
 * focus moves with them. A failed reset leaves the question open with the reason below it, which
 * also goes into the session record to outlive a reload.
 */
import { HardDrive } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Button } from "../../controls/Button.js";
import { describeResetError } from "../notices/describeError.js";
import { useLastingError } from "./resetError.js";
import { SettingsDisclosure } from "./rows.js";
import styles from "./SettingsPanel.module.css";

/** What is kept on this computer, and how to get rid of all of it. */
export function ResetSection() {
  const [isAsking, setAsking] = useState(false);
  // Goes back to false only when a reset fails. After a successful call both buttons stay disabled
  // until the window restarts.
  const [isResetting, setResetting] = useState(false);
  const [error, setError] = useState<string | null>(null);
  useLastingError(error);
  const opener = useRef<HTMLButtonElement>(null);

  const cancel = () => {
    // The opener isn't mounted while the question shows. Without flushSync the new state would be
    // rendered only after this handler, and the ref would have no button to focus.
    flushSync(() => setAsking(false));
    opener.current!.focus();
  };
  const reset = async () => {
    setResetting(true);
    setError(null);
    try {
      // A missing bridge throws inside the try, so it ends as any failed reset does: with a
      // message and usable buttons.
      const desktop = globalThis.nuvrelDesktopSettings;
      if (!desktop) throw new Error("Update Vantorel to use Reset app.");
      // The application starts anew, and this window with it.
      await desktop.resetApp();
    } catch (failure) {
      setError(describeResetError(failure));
      setResetting(false);
    }
  };
  return (
    <SettingsDisclosure icon={HardDrive} title="Local data & reset">
      <div className={styles.reset}>
        <h3>Your Pins stay on your devices</h3>
        <p>
          No cloud backups. Pairing is not a backup. Uninstalling, clearing app data, or resetting can
          permanently delete Pins stored only on this device.
        </p>
        <p>
          Erase this device’s Pins, history, attachments and settings, and disconnect it. Other devices keep
          their Pins.
        </p>
        {isAsking ? (
          <ResetQuestion isResetting={isResetting} onCancel={cancel} onReset={reset} />
        ) : (
          <Button
            ref={opener}
            onClick={() => {
              // Clearing the error also makes useLastingError drop its stored copy.
              setError(null);
              setAsking(true);
            }}
          >
            Reset app
          </Button>
        )}
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
      </div>
    </SettingsDisclosure>
  );
}

interface ResetQuestionProps {
  isResetting: boolean;
  onCancel: () => void;
  onReset: () => void;
}

function ResetQuestion({ isResetting, onCancel, onReset }: ResetQuestionProps) {
  const cancel = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The focus lands on Cancel, so that Enter pressed right away erases nothing. Its own
    // scrolling is held back, as the next line brings the whole question into view and not just
    // the button.
    cancel.current!.focus({ preventScroll: true });
    cancel.current!.closest("[role=alertdialog]")!.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div
      role="alertdialog"
      aria-label="Reset Vantorel?"
      aria-busy={isResetting}
      className={styles.question}
      onKeyDown={(event) => {
        // A running reset can't be called off, so Escape is ignored here just as Cancel is
        // disabled.
        if (event.key !== "Escape" || isResetting) return;
        event.preventDefault(); // the settings stay
        onCancel();
      }}
    >
      <h3>Reset Vantorel?</h3>
      <p>Cannot be undone. Restarts at the pairing screen.</p>
      <div>
        <Button ref={cancel} disabled={isResetting} onClick={onCancel}>
          Cancel
        </Button>
        <Button className={styles.erase} disabled={isResetting} onClick={onReset}>
          {isResetting ? "Resetting…" : "Erase and reset"}
        </Button>
      </div>
    </div>
  );
}
