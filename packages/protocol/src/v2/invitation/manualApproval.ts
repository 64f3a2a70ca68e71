import { isBoundedText } from "../../values/primitives.js";
import { secureError } from "../errors.js";

/** One minute to look at the other device and decide. */
export const MANUAL_PAIRING_APPROVAL_MS = 60_000;

/** A device that asks to be paired by a six-digit code, as the user is shown it. */
export interface ManualPairingRequest {
  readonly attemptId: string;
  readonly deviceName: string;
  /** Milliseconds since the Unix epoch. */
  readonly expiresAt: number;
}

export type ManualPairingResult = "approved" | "declined" | "cancelled" | "expired";

interface Attempt {
  readonly request: ManualPairingRequest;
  readonly startedAt: number;
  readonly wallStartedAt: number;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly settle: (result: ManualPairingResult) => void;
}

/** The one request at a time that waits for the user's yes, whichever kind of device asks. */
export class ManualPairingApproval {
  private active: Attempt | null = null;

  /** `changed` gets the request when one begins and null when it ends. */
  constructor(
    private readonly changed: (request: ManualPairingRequest | null) => void,
    private readonly now: () => number = () => performance.now(),
    private readonly wallNow: () => number = Date.now,
  ) {}

  pending(): ManualPairingRequest | null {
    return this.active?.request ?? null;
  }

  /** Shows a request. Throws while another one waits; the result never rejects. */
  begin(
    attemptId: string,
    deviceName: string,
  ): { readonly request: ManualPairingRequest; readonly result: Promise<ManualPairingResult> } {
    if (this.active) throw secureError("manual_pairing_busy");
    const wallStartedAt = this.wallNow();
    const request = Object.freeze({
      attemptId,
      deviceName: manualPairingDeviceName(deviceName),
      expiresAt: wallStartedAt + MANUAL_PAIRING_APPROVAL_MS,
    });
    const result = new Promise<ManualPairingResult>((settle) => {
      const timer = setTimeout(() => this.finish(attemptId, "expired"), MANUAL_PAIRING_APPROVAL_MS);
      this.active = { request, startedAt: this.now(), wallStartedAt, timer, settle };
    });
    try {
      this.changed(request);
    } catch {
      this.finish(attemptId, "cancelled");
    }
    return { request, result };
  }

  /** The user's answer; true only when it came in time for the request that waits. */
  decide(attemptId: string, approve: boolean): boolean {
    return this.finish(attemptId, approve ? "approved" : "declined");
  }

  /** Ends the request that waits, or that one only when it has the given id. */
  cancel(attemptId?: string): void {
    if (this.active) this.finish(attemptId || this.active.request.attemptId, "cancelled");
  }

  /** The one place where a request ends; true when the result took effect. */
  finish(attemptId: string, result: ManualPairingResult): boolean {
    const attempt = this.active;
    if (attempt?.request.attemptId !== attemptId) return false;
    // Either clock can have missed time: one sleeps with the machine, the other may be set.
    const hasRunOut =
      this.now() - attempt.startedAt >= MANUAL_PAIRING_APPROVAL_MS ||
      this.wallNow() - attempt.wallStartedAt >= MANUAL_PAIRING_APPROVAL_MS;
    this.active = null;
    clearTimeout(attempt.timer);
    attempt.settle(hasRunOut ? "expired" : result);
    try {
      this.changed(null);
    } catch {
      // The request has ended, whoever fails to show it.
    }
    return !hasRunOut;
  }
}

const MAX_DEVICE_NAME_LENGTH = 40;

/** What a device without a name of its own is called. */
export const UNNAMED_DEVICE = "Vantorel device";

/** The name as it is shown, without blanks at its ends. Throws for one that is empty, too long or unprintable. */
export function manualPairingDeviceName(value: unknown): string {
  const name = typeof value === "string" ? value.trim() : "";
  // The untrimmed text is tested too: a tab at either end is no blank.
  if (!isBoundedText(name, MAX_DEVICE_NAME_LENGTH) || !isBoundedText(value, Number.POSITIVE_INFINITY))
    throw secureError("invalid_manual_pairing_device_name");
  return name;
}
