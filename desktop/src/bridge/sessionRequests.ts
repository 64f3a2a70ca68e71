import type { RelayServerHandle } from "@vantorel/relay";
import type { DesktopSavedSession } from "@vantorel/renderer/bridge/desktopBridge";
import type { ChannelHandlers } from "./register.js";

/** What start-up has provided so far; null before that, and for good where it failed. */
export interface SessionState {
  readonly relay: RelayServerHandle | null;
  readonly readSavedDesktopSession: (() => DesktopSavedSession | null) | null;
  /** Without a relay by design, a missing reader means that there is no session rather than that it is lost. */
  readonly runsWithoutRelay: boolean;
}

function requireRelay({ relay }: SessionState): RelayServerHandle {
  if (!relay) throw new Error("relay_unavailable");
  return relay;
}

/** The saved connection of this desktop, what passes beside it, and the end of it. */
export const createSessionRequests = (state: SessionState, resetApp: () => Promise<void>) =>
  ({
    "nuvrel:get-saved-session": () => {
      if (!state.readSavedDesktopSession && !state.runsWithoutRelay) return { ok: false };
      try {
        return { ok: true, session: state.readSavedDesktopSession?.() ?? null };
      } catch {
        return { ok: false };
      }
    },
    "nuvrel:sandbox-pairing-status": async () => {
      try {
        const session = state.readSavedDesktopSession?.();
        if (!session || !state.relay) return false;
        return await state.relay.sandboxPairingRequired(session.roomCode, session.deviceId);
      } catch {
        throw new Error("The saved local connection could not be checked. Existing data was kept.");
      }
    },
    "nuvrel:sandbox-pairing-prepare": async () => {
      try {
        const session = state.readSavedDesktopSession?.();
        if (!session || !state.relay) throw new Error("There is no saved connection.");
        await state.relay.prepareSandboxPairing(session.roomCode, session.deviceId);
      } catch {
        throw new Error("Connect could not finish. Existing data was kept. Try again.");
      }
    },
    "nuvrel:reset-app": resetApp,
    "vantorel:attachment-append": (_sender, ...piece) => requireRelay(state).attachments.append(...piece),
    "vantorel:attachment-read": (_sender, ...place) => requireRelay(state).attachments.read(...place),
  }) satisfies Partial<ChannelHandlers>;
