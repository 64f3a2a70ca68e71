/*
 * Lays out the settings in a panel that keeps none of them itself: values come in as props,
 * changes go out through callbacks, and a row shows a new value once the owner passes it down.
 * Name, spelling and layout travel as patches of a single preference, while auto-delete has a
 * value and a callback of its own. Hidden, the panel is inert; when it becomes visible, it takes
 * the focus.
 */
import { AUTO_CLEAR_OPTIONS, type PairingGroupState } from "@vantorel/protocol";
import { ChevronLeft, LayoutList, LifeBuoy, MonitorSmartphone, SpellCheck, Timer } from "lucide-react";
import { useEffect, useRef } from "react";
import { Button } from "../../controls/Button.js";
import { IconButton } from "../../controls/IconButton.js";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import { DeviceNameField } from "./DeviceNameField.js";
import { openLegalLink } from "./openLegalLink.js";
import type { DesktopPreferences } from "./preferences.js";
import { ResetSection } from "./ResetSection.js";
import {
  type Choice,
  Choices,
  SettingsDisclosure,
  SettingsGroup,
  SettingsLink,
  SettingsSwitch,
} from "./rows.js";
import styles from "./SettingsPanel.module.css";

export interface SettingsPanelProps {
  /** It slides in and out; whoever shows it takes it away 360 ms after it was hidden. */
  visible: boolean;
  preferences: DesktopPreferences;
  /**
   * Only counted, for the live figure in the label of the devices row.
   */
  devices: readonly Pick<ConnectedDevice, "isLive">[];
  group: Pick<PairingGroupState, "members">;
  /**
   * Zero means off, as in the presets below.
   */
  autoClearSeconds: number;
  /**
   * Called by the back button, and by Escape in the name field.
   */
  onBack: () => void;
  onOpenDevices: () => void;
  onAutoClearChange: (seconds: number) => void;
  /**
   * Gets only the field that changed. Don't fill in the rest from the current preferences:
   * applyDesktopPreferencesPatch takes any deviceName in a patch for one that the user chose, even
   * the same one.
   */
  onPreferencesChange: (patch: Partial<DesktopPreferences>) => void;
}

/**
 * Built once, in the order of AUTO_CLEAR_OPTIONS. An option of 30 would read "30s" and be
 * announced as "Set auto-delete to 30 seconds"; 0 and 60 have wordings of their own.
 */
const AUTO_DELETE_PRESETS: readonly Choice<number>[] = AUTO_CLEAR_OPTIONS.map((seconds) => {
  if (seconds === 0) return { value: seconds, label: "Off", name: "Set auto-delete to off" };
  if (seconds === 60) return { value: seconds, label: "1min", name: "Set auto-delete to 1 minute" };
  return { value: seconds, label: `${seconds}s`, name: `Set auto-delete to ${seconds} seconds` };
});

/**
 * The values have to be ones that viewOr in preferences.ts accepts, since it replaces any other
 * with its fallback.
 */
const LAYOUTS: readonly Choice<DesktopPreferences["pinBoardView"]>[] = [
  { value: "list", label: "List" },
  { value: "grid", label: "Grid" },
];

/**
 * A value that isn't listed gets the label of the first choice, so the list must not be empty. The
 * row then names that first choice while Choices shows no button as pressed.
 */
const labelOf = <Value,>(choices: readonly Choice<Value>[], value: Value): string =>
  (choices.find((choice) => choice.value === value) ?? choices[0]!).label;

/** Everything that can be set, over the live note. */
export function SettingsPanel({ visible, preferences, devices, group, ...props }: SettingsPanelProps) {
  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    // The effect runs after the render that took inert away; an inert panel couldn't be focused.
    // The tabIndex of -1 allows this focus without adding a tab stop, and preventScroll keeps the
    // browser from scrolling to a panel that is still sliding in.
    if (visible) panel.current!.focus({ preventScroll: true });
  }, [visible]);
  const memberCount = group.members.length;
  // Comes from another list than the member count, so the two may differ: three members and one
  // live device give "Connected devices: 3 in group, 1 live".
  const liveCount = devices.filter(({ isLive }) => isLive).length;
  const { autoClearSeconds, onPreferencesChange } = props;

  return (
    <section
      ref={panel}
      aria-label="Settings"
      tabIndex={-1}
      inert={!visible}
      className={`${styles.panel} ${visible ? styles.visible : ""}`}
    >
      <header className={styles.header}>
        <IconButton label="Back to live pin" className={styles.back} onClick={props.onBack}>
          <ChevronLeft />
        </IconButton>
        <h1>Settings</h1>
      </header>
      <div className={styles.content}>
        <SettingsGroup title="Devices">
          <DeviceNameField
            name={preferences.deviceName}
            onChange={(deviceName) => onPreferencesChange({ deviceName })}
            onEscape={props.onBack}
          />
          <SettingsLink
            icon={MonitorSmartphone}
            title="Connected devices"
            value={`${memberCount} ${memberCount === 1 ? "device" : "devices"}`}
            label={`Connected devices: ${memberCount} in group, ${liveCount} live`}
            onClick={props.onOpenDevices}
          />
        </SettingsGroup>
        <SettingsGroup title="Your Pins">
          <SettingsDisclosure
            icon={Timer}
            title="Auto-delete"
            value={labelOf(AUTO_DELETE_PRESETS, autoClearSeconds)}
          >
            <p className={styles.hint}>Starts 5 seconds after editing stops</p>
            <Choices
              label="Auto-delete timer"
              choices={AUTO_DELETE_PRESETS}
              value={autoClearSeconds}
              onChange={props.onAutoClearChange}
            />
          </SettingsDisclosure>
          <SettingsSwitch
            icon={SpellCheck}
            title="Spelling & autocorrect"
            isOn={preferences.spellCheck}
            onChange={(spellCheck) => onPreferencesChange({ spellCheck })}
          />
          <SettingsDisclosure
            icon={LayoutList}
            title="Saved Pins layout"
            value={labelOf(LAYOUTS, preferences.pinBoardView)}
          >
            <Choices
              label="Saved pin layout"
              choices={LAYOUTS}
              value={preferences.pinBoardView}
              onChange={(pinBoardView) => onPreferencesChange({ pinBoardView })}
            />
          </SettingsDisclosure>
        </SettingsGroup>
        <SettingsGroup title="Help & data">
          <SettingsLink icon={LifeBuoy} title="Support" onClick={() => openLegalLink("support")} />
          <ResetSection />
        </SettingsGroup>
        <footer className={styles.footer}>
          Vantorel 1.0.0
          <nav aria-label="Legal">
            <Button look="quiet" onClick={() => openLegalLink("privacy")}>
              Privacy
            </Button>
            <Button look="quiet" onClick={() => openLegalLink("terms")}>
              Terms
            </Button>
          </nav>
        </footer>
      </div>
    </section>
  );
}
