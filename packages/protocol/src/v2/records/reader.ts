import { timeStage } from "../../syncTiming.js";
import { type SecureErrorCode, secureError } from "../errors.js";
import { decodeUtf8 } from "../strictText.js";
import { decodeSecureRecordFrame, type SecureRecordFrame, type SecureRecordKind } from "./frame.js";

export interface RecordOpener {
  open(record: Uint8Array): Promise<Uint8Array>;
}

/** Gives the value of a JSON text, or throws. */
export type JsonReader = (text: Uint8Array) => unknown;

export const readJson: JsonReader = (text) => JSON.parse(decodeUtf8(text));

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

/** 24 MiB: declared size of all unfinished messages together; room for the largest one and a few others. */
export const MAX_SECURE_REASSEMBLY_BYTES = 25_165_824;

export const MAX_CONCURRENT_SECURE_REASSEMBLIES = 16;

/** An unfinished message is given up this long after its latest chunk. */
export const DEFAULT_SECURE_REASSEMBLY_TTL_MS = 30_000;

const MIN_LIFETIME_MS = 1_000;
const MAX_LIFETIME_MS = 300_000;

interface Assembly {
  readonly kind: SecureRecordKind;
  readonly chunkCount: number;
  readonly totalBytes: number;
  readonly chunks: Map<number, Uint8Array>;
  expiresAt: number;
}

/** Opens records and puts messages together again, within fixed limits of count, memory and time. */
export class SecureRecordReader {
  private readonly assemblies = new Map<string, Assembly>();
  private reservedBytes = 0;

  constructor(
    private readonly channel: RecordOpener,
    private readonly now: () => number = Date.now,
    private readonly lifetimeMs = DEFAULT_SECURE_REASSEMBLY_TTL_MS,
  ) {
    if (!Number.isSafeInteger(lifetimeMs) || lifetimeMs < MIN_LIFETIME_MS || lifetimeMs > MAX_LIFETIME_MS)
      throw new TypeError("Invalid secure reassembly lifetime.");
  }

  /** Takes one record. Its chunks may come in any order; the one that brings the last gives the message. */
  async open(record: Uint8Array): Promise<SecureRecordResult> {
    this.dropExpired();
    const plaintext = await timeStage("native.openRecord", () => this.channel.open(record));
    const frame = decodeSecureRecordFrame(plaintext);
    if (!frame) throw secureError("invalid_secure_record");
    const { messageId, kind } = frame;
    const assembly = this.assemblies.get(messageId) ?? this.begin(frame);
    if (
      assembly.kind !== kind ||
      assembly.chunkCount !== frame.chunkCount ||
      assembly.totalBytes !== frame.totalBytes
    )
      throw this.refuse(messageId, "secure_reassembly_conflict");

    if (assembly.chunks.has(frame.chunkIndex)) throw this.refuse(messageId, "secure_record_duplicate");
    assembly.chunks.set(frame.chunkIndex, frame.payload);
    assembly.expiresAt = this.now() + this.lifetimeMs;
    if (assembly.chunks.size < assembly.chunkCount) return { status: "incomplete", messageId, kind };

    // Every frame holds exactly the bytes that its index calls for, so all distinct indexes are the message.
    this.drop(messageId);
    return { status: "complete", messageId, kind, payload: join(assembly) };
  }

  /** The JSON value of a complete message other than an attachment. */
  decodeJson(result: SecureRecordResult, read: JsonReader = readJson): unknown {
    if (result.status !== "complete" || result.kind === "attachment")
      throw new TypeError("Secure application message is incomplete.");
    try {
      return read(result.payload);
    } catch {
      throw secureError("invalid_secure_application_json");
    }
  }

  /** Forgets every unfinished message. */
  clear(): void {
    this.assemblies.clear();
    this.reservedBytes = 0;
  }

  private begin({ messageId, kind, chunkCount, totalBytes }: SecureRecordFrame): Assembly {
    if (this.assemblies.size >= MAX_CONCURRENT_SECURE_REASSEMBLIES)
      throw secureError("secure_reassembly_limit");
    if (this.reservedBytes + totalBytes > MAX_SECURE_REASSEMBLY_BYTES)
      throw secureError("secure_reassembly_memory_limit");
    const assembly = {
      kind,
      chunkCount,
      totalBytes,
      chunks: new Map(),
      expiresAt: this.now() + this.lifetimeMs,
    };
    this.assemblies.set(messageId, assembly);
    this.reservedBytes += totalBytes;
    return assembly;
  }

  private refuse(messageId: string, code: SecureErrorCode): Error {
    this.drop(messageId);
    return secureError(code);
  }

  private drop(messageId: string): void {
    const assembly = this.assemblies.get(messageId);
    if (!assembly) return;
    this.assemblies.delete(messageId);
    this.reservedBytes -= assembly.totalBytes;
  }

  private dropExpired(): void {
    const now = this.now();
    for (const [messageId, { expiresAt }] of this.assemblies) if (expiresAt <= now) this.drop(messageId);
  }
}

function join({ chunks, chunkCount, totalBytes }: Assembly): Uint8Array {
  if (chunkCount === 1) return chunks.get(0)!;
  const message = new Uint8Array(totalBytes);
  let at = 0;
  for (let index = 0; index < chunkCount; index++) {
    const chunk = chunks.get(index)!;
    message.set(chunk, at);
    at += chunk.length;
  }
  return message;
}
