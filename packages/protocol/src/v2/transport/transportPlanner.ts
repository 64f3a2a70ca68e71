import { isWholeNumber } from "../../values/primitives.js";
import { isSecureId } from "../identifiers.js";
import { isSecureTransportUrl } from "./addresses.js";

/** One route to a peer. */
export interface SecureTransportCandidate {
  readonly id: string;
  readonly kind: "lan" | "cloud";
  readonly url: string;
}

export interface SecureTransportAttempt {
  readonly candidate: SecureTransportCandidate;
  /** Milliseconds after the start of the race. */
  readonly startAfterMs: number;
}

export interface SecureTransportPlanInput {
  /** False plans nothing. */
  readonly secureV2Available: boolean;
  /** In the caller's order of preference. */
  readonly candidates: readonly SecureTransportCandidate[];
  /** Goes first among the routes of its kind. */
  readonly lastSuccessfulCandidateId?: string;
  /** 0 to 10000. */
  readonly cloudFallbackDelayMs?: number;
}

/** A device in the same network answers well within this time; then the cloud relay is never asked. */
export const DEFAULT_CLOUD_RELAY_FALLBACK_DELAY_MS = 350;
const MAX_CLOUD_RELAY_FALLBACK_DELAY_MS = 10_000;
/** Between two routes of one kind, so that the preferred one has a start. */
const STAGGER_MS = 75;

/** Frozen copies of the usable candidates, each id and each address once. */
export function deduplicateCandidates(
  candidates: readonly SecureTransportCandidate[],
): SecureTransportCandidate[] {
  const accepted: SecureTransportCandidate[] = [];
  for (const { id, kind, url } of candidates) {
    const isUsable =
      isSecureId(id) && (kind === "lan" || kind === "cloud") && isSecureTransportUrl(url, kind);
    if (isUsable && !accepted.some((other) => other.id === id || other.url === url))
      accepted.push(Object.freeze({ id, kind, url }));
  }
  return accepted;
}

/** When to try which route: those of the local network first, the cloud relay as their fallback. */
export function planSecureTransportAttempts({
  secureV2Available,
  candidates,
  lastSuccessfulCandidateId,
  cloudFallbackDelayMs = DEFAULT_CLOUD_RELAY_FALLBACK_DELAY_MS,
}: SecureTransportPlanInput): SecureTransportAttempt[] {
  if (!secureV2Available) return [];
  if (!isWholeNumber(cloudFallbackDelayMs, MAX_CLOUD_RELAY_FALLBACK_DELAY_MS))
    throw new TypeError("Invalid secure transport fallback delay.");
  const usable = deduplicateCandidates(candidates);
  const attemptsOf = (kind: SecureTransportCandidate["kind"], start: number) => {
    const isLast = ({ id }: SecureTransportCandidate) => id === lastSuccessfulCandidateId;
    const ofKind = usable.filter((candidate) => candidate.kind === kind);
    const ordered = [...ofKind.filter(isLast), ...ofKind.filter((candidate) => !isLast(candidate))];
    return ordered.map((candidate, index) => ({ candidate, startAfterMs: start + index * STAGGER_MS }));
  };
  const lan = attemptsOf("lan", 0);
  return [...lan, ...attemptsOf("cloud", lan.length > 0 ? cloudFallbackDelayMs : 0)];
}
