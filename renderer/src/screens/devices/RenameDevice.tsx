/*
 * Lets the user edit a device's name in a form and hands the trimmed result to the caller. The
 * text typed so far is kept here until it is submitted or the form goes away.
 */
import { MAX_DEVICE_NAME_LENGTH } from "@vantorel/protocol";
import { useEffect, useId, useRef, useState } from "react";
import { Button } from "../../controls/Button.js";
import styles from "./ConnectedDevicesDialog.module.css";

export interface RenameDeviceProps {
  name: string;
  onCancel: () => void;
  onSave: (name: string) => void;
}

export function RenameDevice({ name, onCancel, onSave }: RenameDeviceProps) {
  const fieldId = useId();
  const field = useRef<HTMLInputElement>(null);
  // The name is only the starting value. If it changes while the form is open, the typed text
  // stays.
  const [text, setText] = useState(name);
  // Selects the whole name once, on mounting, so that typing replaces it.
  useEffect(() => field.current?.select(), []);
  const trimmed = text.trim();
  return (
    <form
      className={styles.step}
      onSubmit={(event) => {
        event.preventDefault();
        // "  Phone " is saved as "Phone", while blanks alone trim to nothing and aren't saved.
        if (trimmed) onSave(trimmed);
      }}
    >
      <label htmlFor={fieldId}>Device name</label>
      <input
        ref={field}
        id={fieldId}
        value={text}
        maxLength={MAX_DEVICE_NAME_LENGTH}
        autoComplete="off"
        spellCheck={false}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
      />
      <div className={styles.answers}>
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" look="primary" disabled={!trimmed}>
          Save name
        </Button>
      </div>
    </form>
  );
}
