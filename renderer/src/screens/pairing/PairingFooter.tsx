/*
 * Names the website that has the application, with one button to open it and one to copy its
 * address, and can add the legal notice with its two links. The caller decides about the notice
 * and supplies what stands last. Copying falls back to opening the site.
 */
import type { ReactNode } from "react";
import { WEBSITE_ADDRESS } from "../../buildSettings.js";
import { Button } from "../../controls/Button.js";
import { useBriefly } from "../../controls/useBriefly.js";
import { copyText } from "../content/copyNote.js";
import { openLegalLink } from "../settings/openLegalLink.js";
import { COPIED_SHOWN_FOR } from "./Invitation.js";
import styles from "./PairingScreen.module.css";

/**
 * `noopener` keeps the opened page from reaching this window.
 */
const openWebsite = () => void window.open(WEBSITE_ADDRESS, "_blank", "noopener,noreferrer");

/** No link of the page: the browser would show its address in a bubble of its own. */
const LegalLink = ({ kind, children }: { kind: "terms" | "privacy"; children: ReactNode }) => (
  <button type="button" className={styles.link} onClick={() => openLegalLink(kind)}>
    {children}
  </button>
);

/** Where the other devices get the application from. */
export function PairingFooter({
  hasLegalNotice,
  children,
}: {
  hasLegalNotice: boolean;
  /**
   * `PairingScreen` passes its exit button here when adding a device, and false for a new user,
   * which renders nothing.
   */
  children: ReactNode;
}) {
  // Separate from the state in `Invitation`, so copying the address doesn't announce a copied
  // code.
  const [isCopied, setCopied] = useBriefly<true>(COPIED_SHOWN_FOR);
  return (
    <footer className={styles.footer}>
      <h2>Get Vantorel for your other devices</h2>
      <div className={styles.website}>
        <button type="button" className={styles.link} onClick={openWebsite}>
          {new URL(WEBSITE_ADDRESS).host}
        </button>
        <Button
          className={styles.copy}
          onClick={async () => {
            // The catch turns a rejection into false; without it, a copy that throws would skip
            // the `else` and the press would do nothing.
            if (await copyText(WEBSITE_ADDRESS).catch(() => false)) setCopied(true);
            else openWebsite();
          }}
        >
          {isCopied ? "Copied" : "Copy"}
        </Button>
      </div>
      {hasLegalNotice && (
        <p className={styles.legal}>
          By pairing or continuing, you agree to our <LegalLink kind="terms">Terms of Use</LegalLink>. See our{" "}
          <LegalLink kind="privacy">Privacy Policy</LegalLink>.
        </p>
      )}
      {children}
    </footer>
  );
}
