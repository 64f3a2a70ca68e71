/*
 * Draws the header over the live note: the button of the pin board, the state of the connection in
 * the middle, and the settings. The state is worked out anew from the props on each render, so the
 * header keeps nothing itself. The title is a button only when there is a list of devices to open,
 * else a plain heading.
 */
import { Settings } from "lucide-react";
import type { Ref } from "react";
import { IconButton, KEEPS_FOCUS } from "../../controls/IconButton.js";
import { PinBoardIcon } from "../../editors/icons/icons.js";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import styles from "./LiveHeader.module.css";

export interface LiveHeaderProps {
  devices: readonly ConnectedDevice[];
  /** A device is on its way. */
  isConnecting: boolean;
  /** What was written a moment ago is still on its way there. */
  isBehind: boolean;
  /** Saved pins fly to this button. */
  boardButton: Ref<HTMLButtonElement>;
  onOpenPinBoard: () => void;
  onOpenSettings: () => void;
  /** Without a list of devices the title only says how things are. */
  onOpenDevices: (() => void) | undefined;
}

/**
 * The order decides, as several states can hold at once: a live device with text still on its way
 * reads "Sending...", not "Live Pin". Without a live device, a list of two reads "Offline" and an
 * empty one "Connect".
 */
function describeConnection({ devices, isConnecting, isBehind }: LiveHeaderProps) {
  if (isConnecting) return { text: "Connecting...", dot: styles.waiting };
  if (isBehind) return { text: "Sending...", dot: styles.waiting };
  if (devices.some(({ isLive }) => isLive)) return { text: "Live Pin", dot: styles.live };
  return { text: devices.length > 0 ? "Offline" : "Connect", dot: "" };
}

export function LiveHeader(props: LiveHeaderProps) {
  const { text, dot } = describeConnection(props);
  const title = (
    <>
      <i className={`${styles.dot} ${dot}`} />
      {text}
    </>
  );
  // The board's button and the title spread KEEPS_FOCUS, the settings button doesn't.
  return (
    <header className={styles.header}>
      <IconButton
        ref={props.boardButton}
        label="Open pin board"
        className={styles.tool}
        onClick={props.onOpenPinBoard}
        {...KEEPS_FOCUS}
      >
        <PinBoardIcon />
      </IconButton>
      {props.onOpenDevices ? (
        <button
          type="button"
          aria-label="Open connected devices"
          className={styles.title}
          onClick={props.onOpenDevices}
          {...KEEPS_FOCUS}
        >
          {title}
        </button>
      ) : (
        <h1 className={styles.title}>{title}</h1>
      )}
      <IconButton label="Settings" className={styles.tool} onClick={props.onOpenSettings}>
        <Settings />
      </IconButton>
    </header>
  );
}
