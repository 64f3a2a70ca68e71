import styles from "./SuccessSign.module.css";

/** Covers the window for the moment in which something has worked. */
export const SuccessSign = ({ label }: { label: string }) => (
  <div role="status" aria-label={label} className={styles.sign}>
    <svg width={87} height={87} viewBox="0 0 87 87" fill="none" aria-hidden>
      <circle cx={43.5} cy={43.5} r={43.5} fill="var(--live)" />
      <path
        d="M27 44.5 38.5 56 60 32"
        stroke="var(--on-accent)"
        strokeWidth={6}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  </div>
);
