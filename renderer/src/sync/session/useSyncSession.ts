import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { createSyncSession } from "./createSyncSession.js";
import type { DesktopSyncSession, SyncSessionOptions } from "./desktopSyncSession.js";
import { createWindowEnvironment, type SessionEnvironment } from "./environment.js";

/** The window's session, open as long as the component is there. Which room and window it is for can't change. */
export function useSyncSession(
  options: SyncSessionOptions,
  createEnvironment: () => SessionEnvironment = createWindowEnvironment,
): DesktopSyncSession {
  const [session] = useState(() => createSyncSession(options, createEnvironment()));
  // Before the effect below opens it, and whenever the window renders with others.
  useEffect(() => session.setOptions(options));
  useEffect(() => session.open(), [session]);
  const state = useSyncExternalStore(session.subscribe, session.getState);
  return useMemo(() => ({ ...state, ...session.operations }), [state, session]);
}
