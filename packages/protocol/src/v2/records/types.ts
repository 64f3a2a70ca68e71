/** The program's own JSON, raw bytes, or the JSON of the secure transport itself. */
export type SecureRecordKind = "application" | "attachment" | "control";

/** The plaintext of one sealed record: one chunk of a message. */
export interface SecureRecordFrame {
  readonly version: 2;
  readonly kind: SecureRecordKind;
  readonly messageId: string;
  readonly chunkIndex: number;
  readonly chunkCount: number;
  readonly totalBytes: number;
  readonly payloadBase64: string;
}

export interface RecordSealer {
  seal(plaintext: Uint8Array): Promise<Uint8Array>;
}

export interface RecordOpener {
  open(record: Uint8Array): Promise<Uint8Array>;
}

export interface CompleteSecureMessage {
  readonly status: "complete";
  readonly messageId: string;
  readonly kind: SecureRecordKind;
  readonly payload: Uint8Array;
}

/** What one record brought: a part of a message, or the last missing part and with it the message. */
export type SecureRecordResult =
  | { readonly status: "incomplete"; readonly messageId: string; readonly kind: SecureRecordKind }
  | CompleteSecureMessage;
