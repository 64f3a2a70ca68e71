import type { RecordOpener, RecordSealer } from "./secureRecords/types.js";

/** What a session needs of its channel; `NativeSecureChannel` is one. */
export interface SecureSessionChannel extends RecordSealer, RecordOpener {
  close(): Promise<void>;
}

export type SecureSessionMessage =
  | { readonly kind: "application" | "control"; readonly messageId: string; readonly value: unknown }
  | { readonly kind: "attachment"; readonly messageId: string; readonly bytes: Uint8Array };

/** What one record brought to the session: nothing whole yet, or a message. */
export type SecureSessionResult =
  { readonly status: "incomplete" } | { readonly status: "complete"; readonly message: SecureSessionMessage };
