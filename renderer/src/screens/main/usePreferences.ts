import { useCallback, useEffect, useRef, useState } from "react";
import { openWindowStorage } from "../../storage/keptStorage.js";
import {
  applyDesktopPreferencesPatch,
  type DesktopPreferences,
  loadDesktopPreferences,
  saveDesktopPreferences,
} from "../settings/preferences.js";

/** What the user prefers on this desktop. Changes are stored at once, also two in a row. */
export function usePreferences(): [DesktopPreferences, (patch: Partial<DesktopPreferences>) => void] {
  const [preferences, setPreferences] = useState(() =>
    loadDesktopPreferences(openWindowStorage(), globalThis.nuvrelDesktopSettings?.deviceName),
  );
  const latest = useRef(preferences);
  const change = useCallback((patch: Partial<DesktopPreferences>) => {
    latest.current = applyDesktopPreferencesPatch(latest.current, patch);
    saveDesktopPreferences(openWindowStorage(), latest.current);
    setPreferences(latest.current);
  }, []);

  const { alwaysOnTop } = preferences;
  useEffect(() => {
    globalThis.nuvrelDesktopSettings?.setAlwaysOnTop(alwaysOnTop).catch(() => {}); // it stays as it is
  }, [alwaysOnTop]);
  return [preferences, change];
}
