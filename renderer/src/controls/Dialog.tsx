import { ArrowLeft, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from "react";
import styles from "./Dialog.module.css";
import { IconButton } from "./IconButton.js";

export interface DialogProps {
  title: string;
  /** The name of the button with the cross. */
  closeLabel: string;
  className?: string | undefined;
  /** Where the dialog has come a step further, an arrow before the title leads back instead of the cross. */
  back?: { label: string; onBack: () => void } | undefined;
  /** Above the title. */
  heading?: ReactNode;
  children: ReactNode;
  /** Asked for by the cross and by a press beside the dialog. Escape is the screen's, which may have more to close. */
  onClose: () => void;
}

const REACHABLE = "button:not(:disabled), input:not(:disabled), [href], [tabindex='0']";

/**
 * A message or question over everything but the title bar, whose buttons go on working. It has the focus as long as it
 * is there, and gives it back afterwards.
 */
export function Dialog({ title, closeLabel, className = "", back, heading, children, onClose }: DialogProps) {
  const titleId = useId();
  const card = useRef<HTMLElement>(null);
  useEffect(() => {
    const before = document.activeElement;
    card.current!.focus({ preventScroll: true });
    return () => {
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    };
  }, []);

  // Another step has taken away what had the focus.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step has its title.
  useEffect(() => {
    if (!card.current!.contains(document.activeElement)) card.current!.focus({ preventScroll: true });
  }, [title]);

  const keepFocus = (event: KeyboardEvent) => {
    if (event.key !== "Tab") return;
    const reachable = Array.from(card.current!.querySelectorAll<HTMLElement>(REACHABLE));
    const [first, last] = [reachable[0], reachable.at(-1)];
    const isAtStart = document.activeElement === first || document.activeElement === card.current;
    if (event.shiftKey ? !isAtStart : document.activeElement !== last) return;
    event.preventDefault();
    (event.shiftKey ? last : first)?.focus();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut of the mouse; the button does the same
    <div
      className={styles.veil}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose();
      }}
    >
      <section
        ref={card}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        className={`${styles.dialog} ${className}`}
        onKeyDown={keepFocus}
      >
        {heading}
        {back && (
          <IconButton label={back.label} className={styles.back} onClick={back.onBack}>
            <ArrowLeft size={20} />
          </IconButton>
        )}
        <h2 id={titleId}>{title}</h2>
        {children}
        {!back && (
          <IconButton label={closeLabel} className={styles.close} onClick={onClose}>
            <X size={20} />
          </IconButton>
        )}
      </section>
    </div>
  );
}
