import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
} from "react";
import styles from "./ToolbarPopup.module.css";

/** Where a popup stands within its toolbar, in pixels. */
export interface PopupPlace {
  left: number;
  width: number;
}

export interface ToolbarPopupProps {
  title: string;
  /** What is set now, at the end of the heading. */
  value?: string | undefined;
  place: PopupPlace;
  children: ReactNode;
}

/** Who just misses a slider still sees which text it is about. */
function keepSelection(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}

/** A panel over a toolbar, which must be positioned. */
export const ToolbarPopup = ({ title, value, place, children }: ToolbarPopupProps) => (
  <div role="dialog" aria-label={title} className={styles.popup} style={place} onMouseDown={keepSelection}>
    <div className={styles.heading}>
      {title}
      {value && <span>{value}</span>}
    </div>
    {children}
  </div>
);

export interface ToolbarPopupOptions {
  toolbar: RefObject<HTMLElement | null>;
  width: number;
  /** Another value closes the popup. */
  closeSignal: number;
  onOpenChange: ((isOpen: boolean) => void) | undefined;
}

/**
 * The one open popup of a toolbar, until its button or a press elsewhere closes it. It stands centred over its button,
 * but never beside the toolbar.
 */
export function useToolbarPopup<Kind extends string>(options: ToolbarPopupOptions) {
  const { toolbar, width, closeSignal } = options;
  const [popup, setPopup] = useState<{ kind: Kind; place: PopupPlace } | null>(null);
  const isOpen = popup !== null;

  const reportOpen = useEffectEvent((open: boolean) => options.onOpenChange?.(open));
  useEffect(() => () => reportOpen(false), []);
  // Before it is on the screen: else a quick Escape closes the whole toolbar.
  useLayoutEffect(() => {
    if (!isOpen) return;
    reportOpen(true);
    const closeFromOutside = (event: Event) => {
      if (!toolbar.current?.contains(event.target as Node)) setPopup(null);
    };
    document.addEventListener("pointerdown", closeFromOutside, { capture: true });
    return () => {
      document.removeEventListener("pointerdown", closeFromOutside, { capture: true });
      reportOpen(false);
    };
  }, [isOpen, toolbar]);

  const [seenSignal, setSeenSignal] = useState(closeSignal);
  if (seenSignal !== closeSignal) {
    setSeenSignal(closeSignal);
    setPopup(null);
  }

  const togglePopup = (kind: Kind, button: Element) => {
    const bar = toolbar.current!.getBoundingClientRect();
    const pressed = button.getBoundingClientRect();
    const centred = pressed.left + pressed.width / 2 - bar.left - width / 2;
    const left = Math.max(0, Math.min(centred, bar.width - width));
    setPopup(popup?.kind === kind ? null : { kind, place: { left, width } });
  };
  return { popup, togglePopup, closePopup: () => setPopup(null) };
}
