import { useState } from "react";
import { useIsLate } from "../../controls/useIsLate.js";
import styles from "./PairingScreen.module.css";

/** Who shows the digits answers within a second or two. One whose connection has just broken needs up to 12. */
const ANSWER_MS = 4_000;

/**
 * Tells the user early that the digits may be wrong, for as long as they are waited for. An answer counts for good: after
 * the other device's yes there is nothing more to show of it.
 */
export function AnswerHint({ hasAnswer }: { hasAnswer: boolean }) {
  const [wasAnswered, setAnswered] = useState(hasAnswer);
  const isLate = useIsLate(ANSWER_MS);
  if (hasAnswer && !wasAnswered) setAnswered(true);
  return (
    <p role="status" className={styles.answerHint}>
      {isLate && !wasAnswered && "No device has answered yet. Check the code."}
    </p>
  );
}
