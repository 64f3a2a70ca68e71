import { isAutoClearFinalSeconds, nextAutoClearOption } from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import { IconButton, KEEPS_FOCUS } from "../../../controls/IconButton.js";
import { TimerIcon } from "../../../editors/icons/icons.js";
import styles from "./AutoClearButton.module.css";

export interface AutoClearButtonProps {
  /** The interval of the document; 0 is off. */
  seconds: number;
  /** When the note will be cleared, on this window's clock, or null while nothing counts down. */
  deadline: number | null;
  disabled?: boolean;
  onChange: (seconds: number) => void;
}

/** How long the label stays unfolded after a change. */
const EXPANDED_MS = 2000;
const WARNING_MS = 5000;

const labelOf = (seconds: number): string => {
  if (seconds === 0) return "Off";
  return seconds === 60 ? "1min" : `${seconds}s`;
};

/** Each press chooses the next interval for clearing the live pin; the last seconds before that show as a warning. */
export function AutoClearButton({ seconds, deadline, disabled = false, onChange }: AutoClearButtonProps) {
  const { shown, expanded, choose } = useChosenInterval(seconds, onChange);
  const warning = useFinalSeconds(seconds, deadline);
  const label = labelOf(shown);
  const classes = [
    styles.button,
    shown !== 0 && styles.active,
    expanded && styles.expanded,
    shown === 60 && styles.oneMinute,
    warning && styles.warning,
  ];
  return (
    <IconButton
      label={shown === 0 ? "Auto-delete off" : `Auto-delete ${label}`}
      title={shown === 0 ? "Auto-delete off" : `Auto-delete after ${label}`}
      className={classes.filter(Boolean).join(" ")}
      {...KEEPS_FOCUS}
      disabled={disabled}
      onClick={choose}
    >
      <TimerIcon stroke="currentColor" />
      <span className={styles.label}>{label}</span>
    </IconButton>
  );
}

/**
 * The interval on the button. It shows a choice at once, sends the last one of several quick presses, and keeps
 * it while older values still arrive from the document.
 */
function useChosenInterval(seconds: number, onChange: (seconds: number) => void) {
  const [shown, setShown] = useState(seconds);
  const [expanded, setExpanded] = useState(false);
  const timers = useRef<{ expand?: number; commit?: number }>({});
  const choice = useRef({ current: seconds, input: seconds, awaited: null as number | null });
  const latestOnChange = useRef(onChange);
  latestOnChange.current = onChange;

  const show = (next: number) => {
    choice.current.current = next;
    setShown(next);
    setExpanded(true);
    window.clearTimeout(timers.current.expand);
    timers.current.expand = window.setTimeout(() => setExpanded(false), EXPANDED_MS);
  };

  const choose = () => {
    show(nextAutoClearOption(choice.current.current));
    timers.current.commit ??= window.setTimeout(() => {
      timers.current.commit = undefined;
      const { current, input } = choice.current;
      choice.current.awaited = current === input ? null : current;
      latestOnChange.current(current);
    }, 0);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new value of the document counts.
  useEffect(() => {
    const state = choice.current;
    if (seconds === state.input) return;
    state.input = seconds;
    const isOlder = state.awaited !== null && state.awaited !== seconds;
    if (isOlder || timers.current.commit !== undefined) return;
    state.awaited = null;
    show(seconds);
  }, [seconds]);

  useEffect(() => {
    const running = timers.current;
    return () => {
      window.clearTimeout(running.expand);
      window.clearTimeout(running.commit);
      running.commit = undefined;
    };
  }, []);

  return { shown, expanded, choose };
}

/** Whether the note is about to be cleared, kept up to date by two timers and no polling. */
function useFinalSeconds(seconds: number, deadline: number | null): boolean {
  const [, refresh] = useState(0);
  useEffect(() => {
    if (seconds === 0 || deadline === null) return;
    const left = deadline - Date.now();
    const delays = [left - WARNING_MS, left].filter((delay) => delay > 0);
    const timers = delays.map((delay) => window.setTimeout(() => refresh((count) => count + 1), delay + 1));
    return () => timers.forEach(window.clearTimeout);
  }, [seconds, deadline]);
  return isAutoClearFinalSeconds(seconds, deadline);
}
