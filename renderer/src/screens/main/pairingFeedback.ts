/** How the window shows that a pairing is under way, and for a moment that it has worked. */
export interface PairingFeedback {
  /** Grows with each pairing, so that a late timer doesn't hide the sign of a newer one. */
  readonly generation: number;
  readonly visible: boolean;
  readonly active: boolean;
  readonly committed: boolean;
}

export const NO_FEEDBACK: PairingFeedback = {
  generation: 0,
  visible: false,
  active: false,
  committed: false,
};

export type PairingFeedbackAction =
  { type: "cancel" | "observe" | "begin" | "committed" } | { type: "hide"; generation: number };

export function pairingFeedbackReducer(
  feedback: PairingFeedback,
  action: PairingFeedbackAction,
): PairingFeedback {
  const { generation, visible, active, committed } = feedback;
  switch (action.type) {
    case "cancel":
      return visible || active ? { ...NO_FEEDBACK, generation } : feedback;
    case "observe":
      return active ? feedback : { ...NO_FEEDBACK, generation: generation + 1, active: true };
    case "begin":
      return { ...NO_FEEDBACK, generation: generation + 1, active: true };
    case "committed":
      return committed
        ? feedback
        : { generation: generation + 1, visible: true, active: true, committed: true };
    case "hide":
      return visible && action.generation === generation ? { ...feedback, visible: false } : feedback;
  }
}

/** What the user knows and does, and what the session tells. */
export interface PairingVisibility {
  localOnly: boolean;
  /** This desktop was paired before. */
  remembered: boolean;
  addDeviceOpen: boolean;
  /** A device has come since the screen for adding one was opened. */
  newMember: boolean;
  hasRemoteMember: boolean;
  joining: boolean;
  acceptedAwaitingPeer: boolean;
  peerConnected: boolean;
  started: boolean;
  admissionFailed: boolean;
  relayConnecting: boolean;
}

export function resolvePairingVisibility(inputs: PairingVisibility): {
  showPairing: boolean;
  connecting: boolean;
} {
  const { localOnly, remembered, addDeviceOpen, admissionFailed } = inputs;
  const isPlain = !remembered && !localOnly;
  const hasNewMember = addDeviceOpen ? inputs.newMember : isPlain && inputs.hasRemoteMember;
  const isJoining = !admissionFailed && (inputs.joining || hasNewMember);
  const isAwaited = !inputs.peerConnected && (inputs.acceptedAwaitingPeer || inputs.relayConnecting);
  return {
    showPairing: (addDeviceOpen || isPlain) && !inputs.started && !isJoining,
    connecting: !admissionFailed && (!localOnly || addDeviceOpen) && (isJoining || isAwaited),
  };
}
