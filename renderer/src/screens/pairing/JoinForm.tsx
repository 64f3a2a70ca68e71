import { useEffect, useId, useRef } from "react";
import { Button } from "../../controls/Button.js";
import styles from "./PairingScreen.module.css";

export interface JoinFormProps {
  text: string;
  joining: boolean;
  onTextChange: (text: string) => void;
  onJoin: (text: string) => void;
}

/** Takes another device's code. */
export function JoinForm({ text, joining, onTextChange, onJoin }: JoinFormProps) {
  const fieldId = useId();
  const field = useRef<HTMLInputElement>(null);
  // A code that is still there has been refused or has run out: the next one is written over it.
  useEffect(() => {
    if (!joining) field.current?.select();
  }, [joining]);
  return (
    <form
      className={styles.join}
      onSubmit={(event) => {
        event.preventDefault();
        // Input methods for Chinese and Japanese write digits as wide as their letters.
        if (!joining && text.trim()) onJoin(text.normalize("NFKC"));
      }}
    >
      <label htmlFor={fieldId}>Pairing code or QR link</label>
      <input
        ref={field}
        id={fieldId}
        value={text}
        maxLength={4096}
        autoComplete="off"
        spellCheck={false}
        placeholder="Enter six-digit code"
        disabled={joining}
        onChange={({ currentTarget }) => onTextChange(currentTarget.value)}
      />
      <Button type="submit" look="primary" disabled={joining || !text.trim()}>
        {joining ? "Connecting…" : "Connect devices"}
      </Button>
      <p>Existing groups combine if all devices fit.</p>
    </form>
  );
}
