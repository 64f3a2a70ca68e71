import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { isMissing } from "@vantorel/files";
import { isSixDigits } from "@vantorel/protocol";
import type { DesktopSavedSession } from "@vantorel/renderer/bridge/desktopBridge";

interface Enrollment {
  deviceId: string;
  enrollmentId: string;
}
interface Member extends Enrollment {
  fingerprintBase64: string;
}
interface GroupState {
  control: { members: readonly Member[]; removals: readonly Enrollment[] };
}

export interface SavedSessionOptions<State extends GroupState> {
  /** The group checkpoint. */
  stateFile: string;
  /** This desktop's own. */
  fingerprintBase64: string;
  validateState: (value: unknown) => value is State;
  /** The members that were not removed. */
  activeMembers: (control: State["control"]) => readonly Member[];
  fileSystem?: { readFileSync(path: string, encoding: "utf8"): string };
}

/** What was read last. */
export interface KnownSession {
  digest?: string;
  session?: DesktopSavedSession;
}

const MAX_DEVICE_ID_LENGTH = 256;

/**
 * The saved session, or null when this desktop never had a group. Throws when the checkpoint can't be read, is
 * damaged, or belongs to another device. Synchronous: the window waits for it. All notes are in there too, so who asks again
 * hands over what is `known`: while the file says the same, they aren't tested once more.
 */
export function readDesktopSavedSession<State extends GroupState>(
  options: SavedSessionOptions<State>,
  known: KnownSession = {},
): DesktopSavedSession | null {
  const { stateFile, fileSystem = { readFileSync } } = options;
  let text: string;
  try {
    text = fileSystem.readFileSync(stateFile, "utf8");
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
  const digest = createHash("sha256").update(text).digest("hex");
  if (!known.session || known.digest !== digest)
    Object.assign(known, { session: findSession(text, options), digest });
  return known.session!;
}

function findSession<State extends GroupState>(
  text: string,
  { fingerprintBase64, validateState, activeMembers }: SavedSessionOptions<State>,
): DesktopSavedSession {
  const { version, localDeviceId, roomCode, state } = Object(JSON.parse(text)) as Record<string, unknown>;
  if (
    version !== 1 ||
    typeof localDeviceId !== "string" ||
    !localDeviceId ||
    localDeviceId.length > MAX_DEVICE_ID_LENGTH ||
    !isSixDigits(roomCode) ||
    !validateState(state)
  )
    throw new Error("The saved connection could not be validated.");

  const { members, removals } = state.control;
  const isThisDesktop = (member: Member) =>
    member.deviceId === localDeviceId && member.fingerprintBase64 === fingerprintBase64;
  const session = (paired: boolean) => ({ version: 1, deviceId: localDeviceId, roomCode, paired }) as const;

  const active = activeMembers(state.control);
  if (active.some(isThisDesktop)) return session(active.some((member) => member.deviceId !== localDeviceId));

  // Removed from its group, the desktop keeps id and room until it has moved to a group of its own.
  const former = members.find(isThisDesktop);
  const wasRemoved = removals.some(
    (removal) => removal.deviceId === former?.deviceId && removal.enrollmentId === former.enrollmentId,
  );
  if (wasRemoved) return session(false);
  throw new Error("The saved connection does not match this device.");
}
