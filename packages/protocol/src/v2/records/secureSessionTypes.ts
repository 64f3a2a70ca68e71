import type { RecordOpener, RecordSealer } from "./types.js";

/** What a session needs of its channel; `NativeSecureChannel` is one. */
export interface SecureSessionChannel extends RecordSealer, RecordOpener {
  close(): Promise<void>;
}

/** A whole message. `bytes` is what was sent: of a JSON message its text, for readers that pass it on. */
export type SecureSessionMessage = { readonly messageId: string; readonly bytes: Uint8Array } & (
  | { readonly kind: "application" | "control"; readonly value: unknown }
  | { readonly kind: "attachment" }
);

/** What one record brought to the session: nothing whole yet, or a message. */
export type SecureSessionResult =
  { readonly status: "incomplete" } | { readonly status: "complete"; readonly message: SecureSessionMessage };
