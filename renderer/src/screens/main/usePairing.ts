/*
 * Joins the sync session with the course of pairing and gives the main window its screen, the
 * props of the pairing screen and a few flags. Callbacks of the session, its facts and what the
 * user does all become events for reducePairing, and the screen follows from the course and the
 * facts together. Effects store the course, end the feedback and the wait after an approval, and
 * reload the page once this device was removed. Preparing a sandbox runs beside this and reports
 * through the same dispatch.
 */
import { isSixDigits } from "@vantorel/protocol";
import { useCallback, useEffect, useReducer, useRef } from "react";
import type { DesktopSyncSession } from "../../sync/session/desktopSyncSession.js";
import { useSyncSession } from "../../sync/session/useSyncSession.js";
import type { PairingScreenProps } from "../pairing/PairingScreen.js";
import { canDecide, isAlone, reducePairing } from "./pairingCourse.js";
import { resolvePairingVisibility } from "./pairingFeedback.js";
import {
  hasNewMember,
  hasRemoteMember,
  hasSameFacts,
  isPeerConnected,
  readSessionFacts,
} from "./sessionFacts.js";
import { forgetPairing, readStoredCourse, storeCourse } from "./storedCourse.js";
import { useScreen } from "./useScreen.js";

/** Milliseconds. */
const FEEDBACK_SHOWN_FOR = 350;
/** Much longer than two devices need once the user has agreed. */
const APPROVAL_LEADS_WITHIN = 30_000;

const NOT_CONNECTED = "The devices could not connect. Try the code again.";
const REMOVED = "This device was removed from the group.";
const NOT_CREATED = "Couldn’t create a pairing code. Try again.";

/** The session of the main window, and which screen is right for it. */
export function usePairing(deviceName: string, onCanonicalDeviceName: (name: string) => void) {
  const [course, dispatch] = useReducer(reducePairing, undefined, readStoredCourse);
  const isAddDeviceOpen = course.addDeviceBaseline !== null;
  // The session is enabled only while the course isn't alone, so an event that changes this also
  // turns the session on or off.
  const session = useSyncSession({
    deviceName,
    enabled: !isAlone(course),
    onCanonicalDeviceName(name) {
      if (name !== deviceName) onCanonicalDeviceName(name);
    },
    onPairingCommitted: () => dispatch({ type: "committed" }),
    onPairingAccepted: () => dispatch({ type: "accepted" }),
    onPairingStarted: (attemptId) => dispatch({ type: "joinStarted", attemptId: attemptId ?? null }),
    onPairingEnded: (attemptId) => dispatch({ type: "joinEnded", attemptId }),
  });
  const facts = readSessionFacts(session);
  // Dispatched while rendering, so React renders again with the new facts before any child sees
  // the old ones. This comes to an end only because the reducer's facts then equal those just
  // read; a fact that is a new object in each render would make it loop.
  if (!hasSameFacts(facts, course.facts)) dispatch({ type: "session", facts });

  const { isLocalOnly, isRemembered, isRemoved, view, feedback, approved } = course;
  useEffect(
    () => storeCourse({ isLocalOnly, isRemembered, isRemoved, view }),
    [isLocalOnly, isRemembered, isRemoved, view],
  );

  const { generation, visible } = feedback;
  // The generation is a dependency too: if a newer one comes while the sign is visible, the old
  // timer is cleared and the full 350 ms begin again.
  useEffect(() => {
    if (!visible) return;
    const timer = window.setTimeout(
      () => dispatch({ type: "feedbackEnded", generation }),
      FEEDBACK_SHOWN_FOR,
    );
    return () => window.clearTimeout(timer);
  }, [visible, generation]);

  // Fails only when the same approval has stood for the whole 30 seconds. Any change of it, also
  // back to null, clears the timer.
  useEffect(() => {
    if (approved === null) return;
    const fail = () => dispatch({ type: "approvalFailed", error: NOT_CONNECTED });
    const timer = window.setTimeout(fail, APPROVAL_LEADS_WITHIN);
    return () => window.clearTimeout(timer);
  }, [approved]);

  const { selfRemoved, code } = session;
  // Forgetting has to come before the reload, since the new page reads its course from storage.
  // This effect also stands after the one that stores the course: when both run in one commit, the
  // flags removed here aren't written again.
  useEffect(() => {
    if (!selfRemoved) return;
    forgetPairing(code);
    location.reload();
  }, [selfRemoved, code]);

  const preparation = usePreparation(session, dispatch);
  const { showPairing, connecting } = resolvePairingVisibility({
    localOnly: isLocalOnly,
    remembered: isRemembered,
    addDeviceOpen: isAddDeviceOpen,
    newMember: hasNewMember(facts, course.addDeviceBaseline),
    hasRemoteMember: hasRemoteMember(facts),
    joining: facts.isJoining || course.isJoining,
    acceptedAwaitingPeer: course.awaitsPeer,
    peerConnected: isPeerConnected(facts),
    started: course.hasStarted,
    admissionFailed: facts.pairingError !== null,
    relayConnecting: facts.status === "connecting",
  });
  const screen = useScreen(course, facts, showPairing, session.isWriting);

  const screenProps: PairingScreenProps = {
    code: session.pairingInviteCode,
    pairingUrl: session.pairingUrl,
    ready: session.pairingInviteReady && !session.sandboxPairingRequired,
    error: course.screenError ?? session.pairingError ?? session.pairingInviteError,
    joining: facts.isJoining || preparation.isRunning,
    preparingPairing: preparation.isRunning,
    manualRequest: facts.request,
    manualWaiting: facts.waiting,
    manualPreparing: course.isPreparing,
    exitLabel: screen === "add-device" ? "Back to Vantorel" : "Use without pairing",
    onPreparePairing: session.sandboxPairingRequired
      ? () => preparation.run(screen === "add-device")
      : undefined,
    onJoin(input) {
      // Spaces are taken out only for telling a code from a link, so "123 456" counts as a code.
      // The session gets the input as it was typed.
      dispatch({ type: isSixDigits(input.replace(/\s/g, "")) ? "codeEntered" : "linkEntered" });
      session.joinGroup(input);
    },
    onManualDecision(attemptId, approve) {
      // One moment serves both the check and the event, so the reducer can't judge the decision by
      // a later time than canDecide did. An answer that fails the check reaches neither the
      // reducer nor the session.
      const now = Date.now();
      if (!canDecide(facts.request, attemptId, now)) return;
      dispatch({ type: "decided", attemptId, approve, now });
      session.decideManualPairing(attemptId, approve);
    },
    onManualCancel() {
      dispatch({ type: "manualCancelled" });
      session.cancelManualPairing();
    },
    onUseWithoutConnecting() {
      // Comes first so that a preparation still under way can't report its end, or an error, to
      // the screen that follows.
      preparation.forget();
      session.clearError();
      dispatch({ type: screen === "add-device" ? "addDeviceLeft" : "firstScreenLeft" });
    },
  };
  return {
    session,
    screen,
    screenProps,
    notice: session.error ?? (isRemoved ? REMOVED : null),
    isLocalOnly,
    isConnecting: connecting,
    isComplete:
      visible &&
      feedback.committed &&
      !facts.isJoining &&
      !facts.request &&
      !facts.waiting &&
      !course.isJoining &&
      !facts.pairingError,
    openAddDevice() {
      session.clearError();
      dispatch({ type: "addDeviceOpened" });
      // Also runs again when a preparation is already under way, because that one may have been
      // started for the first screen. The new wish replaces it and ends as one for adding a
      // device.
      if (session.sandboxPairingRequired || preparation.isRunning) preparation.run(true);
    },
  };
}

/** What a sandbox has to do before it may pair. Only the answer to the latest wish counts. */
function usePreparation(
  { prepareSandboxPairing }: DesktopSyncSession,
  dispatch: (event: Parameters<typeof reducePairing>[1]) => void,
) {
  const [isRunning, setRunning] = useReducer((_: boolean, next: boolean) => next, false);
  // A ref, so that answers arriving later read the newest number and not the one of the render
  // they began in.
  const wish = useRef(0);
  const run = useCallback(
    (isAddDevice: boolean) => {
      // With two runs in a row the wishes are 1 and 2. The answer to 1 finds 2 in the ref and does
      // nothing, so the state stays running until the answer to 2.
      const current = ++wish.current;
      setRunning(true);
      dispatch({ type: "preparationStarted" });
      // A failure becomes a text and a success null, so the last step handles both and the promise
      // doesn't reject for a failed preparation.
      void prepareSandboxPairing()
        .then(
          () => null,
          () => NOT_CREATED,
        )
        .then((error) => {
          if (current !== wish.current) return;
          setRunning(false);
          dispatch({ type: "preparationEnded", error, isAddDevice });
        });
    },
    [prepareSandboxPairing, dispatch],
  );
  const forget = () => {
    // The call itself goes on, but its answer no longer matches and is dropped. That is why the
    // running state has to be reset here.
    wish.current++;
    setRunning(false);
  };
  return { isRunning, run, forget };
}
