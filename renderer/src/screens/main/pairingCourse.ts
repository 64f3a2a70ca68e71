import type { PendingManualPairing } from "@vantorel/protocol";
import {
  NO_FEEDBACK,
  type PairingFeedback,
  type PairingFeedbackAction,
  pairingFeedbackReducer,
} from "./pairingFeedback.js";
import {
  hasNewMember,
  hasNewPrimaryPeerJoined,
  hasRemoteMember,
  isMember,
  isPeerConnected,
  memberIdsOf,
  type SessionFacts,
} from "./sessionFacts.js";

/** "unresolved" until the session has told whether there is anything to see but the pairing. */
export type MainWindowView = "unresolved" | "pairing" | "editor";

/** What the main window remembers of how this desktop came to its devices. Never changed in place. */
export interface PairingCourse {
  readonly view: MainWindowView;
  /** The user goes on without other devices. */
  readonly isLocalOnly: boolean;
  /** This desktop was paired before. */
  readonly isRemembered: boolean;
  /** Others have removed this desktop from the group, and its user hasn't turned to pairing since. */
  readonly isRemoved: boolean;
  /** The members when the screen for adding a device was opened; null while it is closed. */
  readonly addDeviceBaseline: readonly string[] | null;
  /** A pairing by six digits has the window. */
  readonly isManual: boolean;
  /** Another device's digits were sent, and nobody has answered yet. */
  readonly isPreparing: boolean;
  readonly isJoining: boolean;
  readonly joinAttempt: string | null;
  readonly hasStarted: boolean;
  /** A device was let in and isn't there yet. */
  readonly awaitsPeer: boolean;
  /** The request that the user has approved, as long as nothing has come of it. */
  readonly approved: string | null;
  /** That it worked is known already, while the request is still shown. */
  readonly isCommitted: boolean;
  /** The members when the user approved a device or asked to join one. */
  readonly pairingBaseline: readonly string[] | null;
  readonly errorAtApproval: string | null;
  readonly feedback: PairingFeedback;
  /** What the pairing screen says before anything that the session has to say. */
  readonly screenError: string | null;
  readonly facts: SessionFacts | null;
}

export type PairingEvent =
  /** The session shows something else. */
  | { type: "session"; facts: SessionFacts }
  | { type: "joinStarted"; attemptId: string | null }
  | { type: "joinEnded"; attemptId: string }
  | { type: "committed" | "accepted" }
  | { type: "decided"; attemptId: string; approve: boolean; now: number }
  /** Nothing has come of what the user approved. */
  | { type: "approvalFailed"; error: string }
  | { type: "codeEntered" | "linkEntered" | "manualCancelled" }
  | { type: "addDeviceOpened" | "addDeviceLeft" | "firstScreenLeft" }
  | { type: "preparationStarted" }
  | { type: "preparationEnded"; error: string | null; isAddDevice: boolean }
  | { type: "feedbackEnded"; generation: number };

export const openPairingCourse = (stored: {
  isEditorEntered: boolean;
  isLocalOnly: boolean;
  isRemembered: boolean;
  isRemoved: boolean;
}): PairingCourse => ({
  view: stored.isEditorEntered ? "editor" : "unresolved",
  isLocalOnly: stored.isLocalOnly,
  isRemembered: stored.isRemembered,
  isRemoved: stored.isRemoved,
  addDeviceBaseline: null,
  isManual: false,
  isPreparing: false,
  isJoining: false,
  joinAttempt: null,
  hasStarted: false,
  awaitsPeer: false,
  approved: null,
  isCommitted: false,
  pairingBaseline: null,
  errorAtApproval: null,
  feedback: NO_FEEDBACK,
  screenError: null,
  facts: null,
});

const IDLE = { isJoining: false, awaitsPeer: false, hasStarted: false } as const;

export const isPaired = ({ facts, isRemembered }: PairingCourse): boolean =>
  facts !== null && !facts.isSelfRemoved && (isRemembered || isInGroup(facts));

const isInGroup = (facts: SessionFacts): boolean => isMember(facts, facts.deviceId) && hasRemoteMember(facts);

/** Whether the window goes without its session: its user wants no other devices, and isn't about to connect one. */
export const isAlone = ({ view, isLocalOnly, addDeviceBaseline, isJoining }: PairingCourse): boolean =>
  view === "editor" && isLocalOnly && addDeviceBaseline === null && !isJoining;

/** The user's answer counts only for the request that is shown, and in time. */
export const canDecide = (
  request: PendingManualPairing | null | undefined,
  attemptId: string,
  now: number,
): boolean => request?.attemptId === attemptId && request.expiresAt > now;

export const reducePairing = (course: PairingCourse, event: PairingEvent): PairingCourse =>
  followFacts(take(course, event));

function take(course: PairingCourse, event: PairingEvent): PairingCourse {
  const { facts } = course;
  const memberIds = memberIdsOf(facts);
  switch (event.type) {
    case "session":
      return takeFacts(course, event.facts);
    case "joinStarted":
      return {
        ...withFeedback(course, { type: "begin" }),
        view: "editor",
        joinAttempt: event.attemptId,
        hasStarted: true,
        isJoining: true,
        awaitsPeer: true,
      };
    case "joinEnded":
      if (event.attemptId !== course.joinAttempt) return course;
      return { ...course, joinAttempt: null, isJoining: false, awaitsPeer: false };
    case "committed":
      return commit(course);
    case "accepted":
      return accept(course);
    case "decided":
      if (!canDecide(facts?.request, event.attemptId, event.now)) return course;
      if (!event.approve) return { ...course, pairingBaseline: null, approved: null };
      return {
        ...withFeedback(course, { type: "cancel" }),
        approved: event.attemptId,
        isCommitted: false,
        pairingBaseline: memberIds,
        errorAtApproval: facts?.error ?? null,
        isManual: true,
        screenError: null,
      };
    case "approvalFailed":
      return failApproval(course, event.error);
    case "codeEntered":
    case "linkEntered": {
      // The same error once more is a new one.
      const next = { ...course, screenError: null, facts: facts && { ...facts, pairingError: null } };
      if (event.type === "linkEntered" || facts?.isJoining) return next;
      return { ...next, pairingBaseline: memberIds, isPreparing: true, isManual: true };
    }
    case "manualCancelled":
      return { ...giveUp(course), pairingBaseline: null, isPreparing: false };
    case "addDeviceOpened":
      return {
        ...withFeedback(course, { type: "cancel" }),
        ...IDLE,
        isRemoved: false,
        screenError: null,
        addDeviceBaseline: memberIds,
      };
    case "addDeviceLeft":
      return {
        ...withFeedback(course, { type: "cancel" }),
        isManual: false,
        isJoining: false,
        screenError: null,
        addDeviceBaseline: null,
      };
    case "firstScreenLeft": {
      const next: PairingCourse = {
        ...withFeedback(course, { type: "cancel" }),
        ...IDLE,
        isManual: false,
        screenError: null,
        addDeviceBaseline: null,
        view: "editor",
      };
      return facts && isInGroup(facts) ? commit(next) : { ...next, isLocalOnly: true, isRemembered: false };
    }
    case "preparationStarted":
      return { ...course, screenError: null };
    case "preparationEnded": {
      if (event.error) return { ...course, screenError: event.error };
      if (!event.isAddDevice) return course;
      const isOpen = course.addDeviceBaseline !== null;
      return {
        ...withFeedback(course, { type: "cancel" }),
        hasStarted: false,
        addDeviceBaseline: isOpen && facts ? [facts.deviceId] : course.addDeviceBaseline,
      };
    }
    case "feedbackEnded":
      return withFeedback(course, { type: "hide", generation: event.generation });
  }
}

const withFeedback = (course: PairingCourse, action: PairingFeedbackAction): PairingCourse => ({
  ...course,
  feedback: pairingFeedbackReducer(course.feedback, action),
});

/** Nothing has come of a pairing: the window is where it began. */
const giveUp = (course: PairingCourse): PairingCourse => ({
  ...withFeedback(course, { type: "cancel" }),
  ...IDLE,
  view: course.addDeviceBaseline ? course.view : chooseFirstView(course),
});

const chooseFirstView = (course: PairingCourse): MainWindowView =>
  isPaired(course) || course.facts?.hasPins ? "editor" : "pairing";

const settle = (course: PairingCourse): PairingCourse => ({ ...course, approved: null, isCommitted: false });

const commit = (course: PairingCourse): PairingCourse => ({
  ...course,
  isLocalOnly: false,
  isRemembered: true,
  isRemoved: false,
});

const isManualActive = ({ facts }: PairingCourse): boolean => !!(facts?.request || facts?.waiting);

/** A pairing has worked. While its request is still shown, the sign of that waits. */
function accept(course: PairingCourse): PairingCourse {
  const isActive = isManualActive(course);
  let next: PairingCourse = {
    ...course,
    ...(!isActive && { isManual: false, pairingBaseline: null }),
    screenError: null,
    view: "editor",
    isRemembered: true,
    addDeviceBaseline: null,
    awaitsPeer: true,
  };
  if (course.joinAttempt !== null) return next;
  next = { ...next, isJoining: false, isPreparing: false };
  return isActive
    ? { ...next, isCommitted: course.approved !== null }
    : withFeedback(settle(next), { type: "committed" });
}

const failApproval = (course: PairingCourse, error: string): PairingCourse =>
  course.approved === null
    ? course
    : {
        ...withFeedback(settle(course), { type: "cancel" }),
        screenError: error,
        isJoining: false,
        awaitsPeer: false,
      };

/** What follows from a change of the session itself. */
function takeFacts(course: PairingCourse, facts: SessionFacts): PairingCourse {
  const { facts: before } = course;
  let next: PairingCourse = { ...course, facts };
  const { deviceId } = facts;
  if (before && isMember(before, deviceId) && !isMember(facts, deviceId)) next = { ...next, isRemoved: true };
  if (facts.request !== (before?.request ?? null) || facts.waiting !== (before?.waiting ?? null))
    next = takeManualPairing(next, facts, before?.request != null);
  if (facts.error !== (before?.error ?? null) || facts.pairingError !== (before?.pairingError ?? null))
    next = takeErrors(next, facts);
  if (before && facts.removalRevision !== before.removalRevision && !facts.hasDevices)
    next = {
      ...withFeedback(next, { type: "cancel" }),
      ...IDLE,
      isLocalOnly: false,
      isRemembered: false,
      view: "pairing",
      addDeviceBaseline: null,
    };
  return next;
}

function takeManualPairing(
  course: PairingCourse,
  { request, waiting }: SessionFacts,
  wasAsked: boolean,
): PairingCourse {
  const isOther = request !== null && request.attemptId !== course.approved;
  const next = isOther ? { ...settle(course), pairingBaseline: null, screenError: null } : course;
  if (request || waiting) return { ...next, isManual: true };
  if (next.isCommitted)
    return withFeedback({ ...settle(next), isManual: false, pairingBaseline: null }, { type: "committed" });
  // Whom the user hasn't let in has only interrupted him.
  const isOver = wasAsked && next.approved === null && next.screenError === null && !next.isPreparing;
  return isOver ? { ...next, isManual: false } : next;
}

function takeErrors(course: PairingCourse, { error, pairingError }: SessionFacts): PairingCourse {
  let next = course;
  if (pairingError) next = { ...next, pairingBaseline: null, isPreparing: false };
  const newError = pairingError ?? (error === course.errorAtApproval ? null : error);
  if (newError) next = failApproval(next, newError);
  return pairingError && course.hasStarted ? giveUp(next) : next;
}

/** What holds whenever the session and the user's way so far come together like this. */
function followFacts(course: PairingCourse): PairingCourse {
  const { facts, addDeviceBaseline, isRemembered, isLocalOnly } = course;
  if (!facts) return course;
  let next = course;
  if (next.view === "unresolved") {
    if (isPaired(next) && isLocalOnly) next = commit(next);
    next = { ...next, view: chooseFirstView(next) };
  }

  const hasOther = addDeviceBaseline
    ? hasNewMember(facts, addDeviceBaseline)
    : !isRemembered && !isLocalOnly && hasRemoteMember(facts);
  if (facts.isJoining || hasOther) next = { ...withFeedback(next, { type: "observe" }), hasStarted: true };

  if (hasCome(next, facts)) next = accept(commit(next));
  if (next.awaitsPeer && isPeerConnected(facts)) next = { ...next, awaitsPeer: false };
  return next;
}

/** Whether a device is there that the user was waiting for. */
function hasCome(course: PairingCourse, facts: SessionFacts): boolean {
  const { isLocalOnly, isRemembered, addDeviceBaseline, pairingBaseline } = course;
  if (facts.isJoining || (isLocalOnly && !addDeviceBaseline)) return false;
  if ((!isRemembered || addDeviceBaseline) && hasNewPrimaryPeerJoined(facts, addDeviceBaseline)) return true;
  const isFree = !isManualActive(course) && !course.isJoining && !facts.pairingError;
  return (
    course.isManual && pairingBaseline !== null && isFree && hasNewPrimaryPeerJoined(facts, pairingBaseline)
  );
}
