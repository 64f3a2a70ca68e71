/*
 * Shows the settings panel in a window frame, with fixed devices and with preferences kept in
 * localStorage. A step counter decides what is seen: the panel's callbacks for back and devices
 * move on to the device limit dialog, and closing that moves on again.
 */
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { DesktopWindowFrame } from "../../src/screens/frame/DesktopWindowFrame.js";
import { DeviceLimitDialog } from "../../src/screens/notices/DeviceLimitDialog.js";
import {
  applyDesktopPreferencesPatch,
  loadDesktopPreferences,
  saveDesktopPreferences,
} from "../../src/screens/settings/preferences.js";
import { SettingsPanel } from "../../src/screens/settings/SettingsPanel.js";
import "../../src/styles/base.css";

declare global {
  interface Window {
    showTrouble(text: string | null): void;
  }
}

const MEMBERS = ["desk", "phone", "tablet"].map((deviceId) => ({
  deviceId,
  deviceKind: "desktop" as const,
  deviceName: deviceId,
  pairedAt: 1,
}));

/** The settings as in the window of the live note; back brings a message. */
function SettingsPage() {
  // The function form reads the storage on the first render only; later changes live in the state.
  const [preferences, setPreferences] = useState(() => loadDesktopPreferences(localStorage, "Study desk"));
  const [autoClearSeconds, setAutoClearSeconds] = useState(30);
  // At 0 the panel is visible, at 1 the dialog is open, and from 2 on neither is; nothing leads
  // back but a new load of the page.
  const [step, setStep] = useState(0);
  const [trouble, setTrouble] = useState<string | null>(null);
  window.showTrouble = setTrouble;
  const next = () => setStep(step + 1);
  return (
    <DesktopWindowFrame notice={trouble}>
      {step === 1 && <DeviceLimitDialog deviceCount={5} deviceLimit={5} onClose={next} />}
      <SettingsPanel
        visible={step === 0}
        preferences={preferences}
        devices={[{ isLive: true }, { isLive: false }]}
        group={{ members: MEMBERS }}
        autoClearSeconds={autoClearSeconds}
        onBack={next}
        onOpenDevices={next}
        onAutoClearChange={setAutoClearSeconds}
        onPreferencesChange={(patch) => {
          // The same result goes to the state and to the storage, so a reload starts from what was
          // last shown.
          const changed = applyDesktopPreferencesPatch(preferences, patch);
          setPreferences(changed);
          saveDesktopPreferences(localStorage, changed);
        }}
      />
    </DesktopWindowFrame>
  );
}

createRoot(document.getElementById("root")!).render(<SettingsPage />);
