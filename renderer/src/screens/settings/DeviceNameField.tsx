import { MAX_DEVICE_NAME_LENGTH } from "@vantorel/protocol";
import { Monitor } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { resolveDeviceNameCommit } from "./preferences.js";
import { SettingsDisclosure } from "./rows.js";
import styles from "./SettingsPanel.module.css";

export interface DeviceNameFieldProps {
  name: string;
  onChange: (name: string) => void;
  /** Escape leaves the settings too. */
  onEscape: () => void;
}

/** The name of this desktop. It counts when the field is left, so that nobody sees half a name. */
export function DeviceNameField({ name, onChange, onEscape }: DeviceNameFieldProps) {
  const id = useId();
  /** What the user is typing; a name that arrives from the group meanwhile doesn't overwrite it. */
  const [draft, setDraft] = useState<string | null>(null);
  const isEdited = useRef(false);
  const text = draft ?? name;

  const leave = () => {
    const { deviceName, shouldCommit } = resolveDeviceNameCommit(text, name, isEdited.current);
    setDraft(null);
    isEdited.current = false;
    if (shouldCommit) onChange(deviceName);
  };
  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") event.currentTarget.blur();
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    isEdited.current = false;
    event.currentTarget.blur();
    onEscape();
  };
  return (
    <SettingsDisclosure icon={Monitor} title="This device" value={text}>
      <label htmlFor={id} className={styles.fieldName}>
        Device name
      </label>
      <input
        id={id}
        value={text}
        maxLength={MAX_DEVICE_NAME_LENGTH}
        spellCheck={false}
        autoComplete="off"
        className={styles.field}
        onFocus={() => setDraft(name)}
        onChange={(event) => {
          isEdited.current = true;
          setDraft(event.currentTarget.value);
        }}
        onBlur={leave}
        onKeyDown={press}
      />
      <p className={styles.hint}>The name your paired devices see.</p>
    </SettingsDisclosure>
  );
}
