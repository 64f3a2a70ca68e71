import { X } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { IconButton, KEEPS_FOCUS } from "../../controls/IconButton.js";
import styles from "./notices.module.css";

/**
 * Says in one sentence what went wrong. It comes by itself, also while somebody writes: so it takes neither his keys nor
 * the place where he does. A press beside it closes it, and does what it does elsewhere.
 */
export function ErrorMessage({ message, onClose }: { message: string; onClose: () => void }) {
  const card = useRef<HTMLElement>(null);
  const closeFromBeside = useEffectEvent((event: Event) => {
    if (!card.current!.contains(event.target as Node)) onClose();
  });
  useEffect(() => {
    const press = (event: Event) => closeFromBeside(event);
    window.addEventListener("pointerdown", press, { capture: true });
    return () => window.removeEventListener("pointerdown", press, { capture: true });
  }, []);
  return (
    <section ref={card} role="alert" className={styles.message}>
      <h2>Couldn’t complete that</h2>
      <p>{message}</p>
      <IconButton label="Close message" className={styles.close} {...KEEPS_FOCUS} onClick={onClose}>
        <X size={20} />
      </IconButton>
    </section>
  );
}
