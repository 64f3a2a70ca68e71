import { Minus, Square, TriangleAlert, X } from "lucide-react";
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent } from "react";
import { useOwnPresses } from "../../controls/useOwnPresses.js";
import { ApplicationIcon } from "./ApplicationIcon.js";
import styles from "./DesktopWindowFrame.module.css";

export interface DesktopWindowFrameProps {
  title?: string;
  /** The frame takes the board's dark ground. */
  pinBoard?: boolean;
  /** What the user has to know as long as it's there. */
  notice?: string | null;
  /** What is left to do when the user closes the window. */
  finish?: () => Promise<void>;
  children?: ReactNode;
}

/** The title bar of a window, and below it the screen. Where the platform draws window buttons, it has none. */
export function DesktopWindowFrame({
  title = "Vantorel",
  pinBoard = false,
  notice = null,
  finish,
  children,
}: DesktopWindowFrameProps) {
  const controls = globalThis.nuvrelWindowControls;
  const ownControls = !controls?.usesNativeOverlay;
  const run = (action: "minimize" | "toggleMaximize" | "close") => () => {
    controls?.[action]().catch(() => {}); // the window shows what came of it
  };
  const toggleMaximize = run("toggleMaximize");
  const close = async () => {
    await finish?.();
    run("close")();
  };
  useHeldClosing(finish !== undefined, close);
  const onDoubleClick = ({ target }: MouseEvent) => {
    if (ownControls && !(target as Element).closest("button")) toggleMaximize();
  };

  return (
    <div className={`${styles.frame} ${pinBoard ? styles.pinBoard : ""}`} {...useOwnPresses()}>
      {/* The first Tab leads into the screen, not to the window's buttons. */}
      <div className={styles.content}>{children}</div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a shortcut of the mouse; the button does the same */}
      <header
        className={`${styles.titleBar} ${controls?.platform === "darwin" ? styles.mac : ""}`}
        // Who moves or enlarges the window in the middle of a sentence writes on.
        onMouseDown={(event) => event.preventDefault()}
        onDoubleClick={onDoubleClick}
      >
        <ApplicationIcon className={styles.icon} />
        <span className={styles.title}>{title}</span>
        {notice !== null && (
          <p role="alert" className={styles.notice}>
            <TriangleAlert size={16} />
            {notice}
          </p>
        )}
        {ownControls && (
          <fieldset className={styles.controls} aria-label="Window controls">
            <button type="button" aria-label="Minimize window" onClick={run("minimize")}>
              <Minus size={14} />
            </button>
            <button type="button" aria-label="Expand window" onClick={toggleMaximize}>
              <Square size={12} />
            </button>
            <button type="button" aria-label="Close window" onClick={close}>
              <X size={15} />
            </button>
          </fieldset>
        )}
      </header>
    </div>
  );
}

/** The desktop can close a window past the title bar, as with Alt and F4. It stays all the same until it has finished. */
function useHeldClosing(isHeld: boolean, close: () => Promise<void>): void {
  const closeItself = useEffectEvent(close);
  useEffect(() => {
    if (!isHeld) return;
    const holding = new AbortController();
    const { signal } = holding;
    const holdBack = (event: Event) => {
      event.preventDefault();
      void closeItself();
    };
    addEventListener("beforeunload", holdBack, { signal });
    // The page is about to be loaded anew.
    navigation.addEventListener("navigate", () => holding.abort(), { signal });
    return () => holding.abort();
  }, [isHeld]);
}
