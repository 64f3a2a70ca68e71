/*
 * Offers this desktop's pairing code as a QR image and as a button that copies it. While there is
 * no link, it shows a button to create a code or a line saying that the connection is being
 * prepared. The caller owns the code, the link and the preparation; the only state here is the
 * short-lived notice after copying.
 */
import { LoaderCircle } from "lucide-react";
import { QRCodeSVG } from "qrcode.react";
import { Button } from "../../controls/Button.js";
import { useBriefly } from "../../controls/useBriefly.js";
import { copyText } from "../content/copyNote.js";
import styles from "./PairingScreen.module.css";

/** Milliseconds. */
export const COPIED_SHOWN_FOR = 1200;

export interface InvitationProps {
  code: string;
  /** Empty until others can come by it. */
  pairingUrl: string;
  /** Edge of the QR code in pixels. */
  size: number;
  /**
   * Without it, an empty link shows the waiting line instead of a button.
   */
  onPrepare: (() => void) | undefined;
  isPreparing: boolean;
}

/** This desktop's own code: to scan, or to type. */
export function Invitation({ code, pairingUrl, size, onPrepare, isPreparing }: InvitationProps) {
  // Stays above the early return: the link may arrive between two renders, and React needs the
  // same hooks in each.
  const [isCopied, setCopied] = useBriefly<true>(COPIED_SHOWN_FOR);
  if (!pairingUrl)
    return (
      <div className={styles.preparing} style={{ minHeight: size }}>
        {onPrepare ? (
          <Button look="primary" disabled={isPreparing} onClick={onPrepare}>
            {isPreparing ? "Creating pairing code…" : "Create pairing code"}
          </Button>
        ) : (
          <p role="status">
            <LoaderCircle size={20} className={styles.spinner} />
            Preparing connection…
          </p>
        )}
      </div>
    );
  // The colours are fixed, so the code stays dark on white in any theme. The lowest correction
  // level, not boosted, keeps the squares few and therefore large at a given `size`.
  return (
    <>
      <div role="img" aria-label={`Pairing QR code for ${code}`} className={styles.qr}>
        <QRCodeSVG
          value={pairingUrl}
          size={size}
          bgColor="#FFFFFF"
          fgColor="#131216"
          level="L"
          boostLevel={false}
          marginSize={4}
          shapeRendering="crispEdges"
        />
      </div>
      <div className={styles.or}>OR ENTER PAIRING CODE</div>
      <button
        type="button"
        aria-label={`Copy pairing code ${code}`}
        title="Copy pairing code"
        className={styles.code}
        onClick={async () => {
          // A rejected copy counts like one that returns false: no notice appears. The space is
          // only for display: "123456" is shown as "123 456" but copied without it.
          if (await copyText(code).catch(() => false)) setCopied(true); // otherwise it can be read
        }}
      >
        {code.slice(0, 3)} {code.slice(3)}
      </button>
      <p role="status" className={styles.copied}>
        {isCopied && "Pairing code copied"}
      </p>
    </>
  );
}
