import type { PendingManualPairing } from "@vantorel/protocol";
import { Monitor, Smartphone } from "lucide-react";
import { useState } from "react";
import { Button } from "../../controls/Button.js";
import { useEscape } from "../../controls/useEscape.js";
import { AnswerHint } from "./AnswerHint.js";
import { Invitation } from "./Invitation.js";
import { JoinForm } from "./JoinForm.js";
import { PairingFooter } from "./PairingFooter.js";
import styles from "./PairingScreen.module.css";
import { useCountdown } from "./useCountdown.js";

export interface PairingScreenProps {
  /** "initial" is the first thing that a new user sees. */
  variant?: "initial" | "add-device";
  /** The six digits that others type. */
  code: string;
  /** The link in the QR code. */
  pairingUrl: string;
  ready: boolean;
  error?: string | null | undefined;
  onJoin?: ((input: string) => void) | undefined;
  joining?: boolean;
  /** Only where a code has to be created first. */
  onPreparePairing?: (() => void) | undefined;
  preparingPairing?: boolean;
  onUseWithoutConnecting: () => void;
  exitLabel?: string;
  /** A device that asks to come here. */
  manualRequest?: PendingManualPairing | null;
  /** This desktop has asked another device. */
  manualWaiting?: Pick<PendingManualPairing, "attemptId" | "expiresAt"> | null;
  /** Another device's digits were sent, and nobody has answered yet. */
  manualPreparing?: boolean;
  onManualDecision: (attemptId: string, approve: boolean) => void;
  onManualCancel: () => void;
}

/** Brings devices together: this one shows its code, takes another one's, or asks whether a device may come. */
export function PairingScreen(props: PairingScreenProps) {
  const { variant = "initial", exitLabel = "Use without pairing", joining = false, onJoin } = props;
  const { manualRequest: request = null, manualWaiting = null, manualPreparing = false } = props;
  const item = request ?? manualWaiting;
  const seconds = useCountdown(item?.attemptId, item?.expiresAt, manualPreparing);
  const [isEntering, setEntering] = useState(false);
  const [text, setText] = useState("");
  /** What was wrong with another device's code means nothing beside one's own, nor for the next one that is typed. */
  const [known, setKnown] = useState({ error: props.error, isOfOther: false, isOver: false });
  if (known.error !== props.error) setKnown({ error: props.error, isOfOther: isEntering, isOver: false });
  const isInitial = variant === "initial";
  const isAnswering = item !== null || manualPreparing;
  // Escape goes back as the buttons do. It never decides for a new user, nor about a pairing that has begun.
  const canGoBack = !isAnswering && !joining;
  useEscape([
    { isOpen: canGoBack && isEntering, close: () => setEntering(false) },
    { isOpen: canGoBack && !isInitial, close: props.onUseWithoutConnecting },
  ]);

  const alert = props.error && !known.isOver && (isEntering || !known.isOfOther) && (
    <p role="alert" className={styles.error}>
      {props.error}
    </p>
  );
  if (isAnswering)
    return (
      <main className={`${styles.screen} ${styles.approval}`}>
        <div className={styles.devices} aria-hidden>
          <Smartphone size={30} />
          <i />
          <i />
          <i />
          <Monitor size={30} />
        </div>
        <h1>{request ? "Connection request" : "Approve on your other device"}</h1>
        {request ? (
          <>
            <p className={styles.who}>{request.deviceName} wants to connect</p>
            <p className={styles.advice}>Approve only if you’re connecting this device.</p>
            <div className={styles.answers}>
              <Button
                look="primary"
                disabled={seconds === 0}
                onClick={() => props.onManualDecision(request.attemptId, true)}
              >
                Approve
              </Button>
              <Button onClick={() => props.onManualDecision(request.attemptId, false)}>Decline</Button>
            </div>
          </>
        ) : (
          <>
            <p role="timer" aria-label={`${seconds} seconds remaining`} className={styles.seconds}>
              {seconds}s
            </p>
            <div className={styles.answers}>
              <Button onClick={props.onManualCancel}>Cancel</Button>
            </div>
            {manualPreparing && <AnswerHint hasAnswer={manualWaiting !== null} />}
          </>
        )}
        {alert}
      </main>
    );

  const exit = (
    <Button look="quiet" className={styles.exit} onClick={props.onUseWithoutConnecting}>
      {exitLabel}
    </Button>
  );
  return (
    <main className={styles.screen}>
      <h1>Connect a device</h1>
      <p className={styles.hint}>
        {isEntering ? "Enter your other device’s Vantorel code" : "Scan or enter this code on another device"}
      </p>
      {isEntering && onJoin ? (
        <JoinForm
          text={text}
          joining={joining}
          onTextChange={(next) => {
            setText(next);
            setKnown({ ...known, isOver: known.isOfOther });
          }}
          onJoin={(input) => {
            setKnown({ ...known, isOver: false }); // the same may be wrong once more
            onJoin(input);
          }}
        />
      ) : (
        <Invitation
          code={props.code}
          pairingUrl={props.ready ? props.pairingUrl.trim() : ""}
          size={isInitial ? 175 : 195}
          onPrepare={props.onPreparePairing}
          isPreparing={props.preparingPairing ?? false}
        />
      )}
      <div className={styles.ways}>
        {onJoin && (
          <Button disabled={joining} onClick={() => setEntering(!isEntering)}>
            {isEntering ? "Show my QR code" : "Enter another device’s code"}
          </Button>
        )}
        {isInitial && exit}
      </div>
      {alert}
      <PairingFooter hasLegalNotice={isInitial}>{!isInitial && exit}</PairingFooter>
    </main>
  );
}
