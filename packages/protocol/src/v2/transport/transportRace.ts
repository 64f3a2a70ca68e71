import { isWholeNumber } from "../../values/primitives.js";
import { type SecureErrorCode, secureError } from "../errors.js";
import {
  planSecureTransportAttempts,
  type SecureTransportAttempt,
  type SecureTransportCandidate,
  type SecureTransportPlanInput,
} from "./transportPlanner.js";

/** What one route leads to. The caller may add fields of its own. */
export interface RacedSecureConnection {
  /** The candidate that it was opened for. */
  readonly candidate: SecureTransportCandidate;
  close(): Promise<void>;
}

type Connect<Connection> = (candidate: SecureTransportCandidate, signal: AbortSignal) => Promise<Connection>;

export interface SecureTransportRaceInput<Connection extends RacedSecureConnection>
  extends SecureTransportPlanInput {
  /** 0 to 30000: after this time the user is told that it takes a while. */
  readonly connectingIndicatorDelayMs?: number;
  readonly onConnectingChange?: (isConnecting: boolean) => void;
  /** Resolves once the route has proved itself. Cleans up after itself when it fails or `signal` fires. */
  readonly connect: Connect<Connection>;
}

export interface SecureTransportRaceResult<Connection> {
  readonly connection: Connection;
  readonly connectingWasShown: boolean;
}

export const DEFAULT_CONNECTING_INDICATOR_DELAY_MS = 500;
const MAX_CONNECTING_INDICATOR_DELAY_MS = 30_000;

type Timers = Set<ReturnType<typeof setTimeout>>;

/**
 * Tries the routes in their planned order and takes the first that connects; the others are cancelled, and
 * closed when they connect after all. Fails with an `AggregateError` once every route has failed.
 */
export async function raceSecureTransportCandidates<Connection extends RacedSecureConnection>(
  input: SecureTransportRaceInput<Connection>,
): Promise<SecureTransportRaceResult<Connection>> {
  const attempts = planSecureTransportAttempts(input);
  if (attempts.length === 0) throw secureError("secure_transport_unavailable");
  const indicatorDelayMs = input.connectingIndicatorDelayMs ?? DEFAULT_CONNECTING_INDICATOR_DELAY_MS;
  if (!isWholeNumber(indicatorDelayMs, MAX_CONNECTING_INDICATOR_DELAY_MS))
    throw new TypeError("Invalid connecting indicator delay.");

  return new Promise((resolve, reject) => {
    const cancellation = new AbortController();
    const timers: Timers = new Set();
    const errors: unknown[] = [];
    let isSettled = false;
    let wasShown = false;

    const after = (delayMs: number, run: () => void) => {
      const timer = setTimeout(() => {
        timers.delete(timer);
        run();
      }, delayMs);
      timers.add(timer);
    };
    const settle = () => {
      isSettled = true;
      clearTimers(timers);
      if (wasShown) input.onConnectingChange?.(false);
    };
    const run = async (attempt: SecureTransportAttempt) => {
      let connection: Connection;
      try {
        connection = await openAttempt(attempt, input.connect, cancellation.signal);
      } catch (error) {
        errors.push(error);
        if (isSettled || errors.length < attempts.length) return;
        reject(new AggregateError(errors, "secure_transport_all_routes_failed" satisfies SecureErrorCode));
        settle();
        return;
      }
      if (isSettled) {
        await connection.close();
        return;
      }
      resolve(Object.freeze({ connection, connectingWasShown: wasShown }));
      cancellation.abort();
      settle();
    };

    after(indicatorDelayMs, () => {
      wasShown = true;
      input.onConnectingChange?.(true);
    });
    for (const attempt of attempts) {
      // Nobody waits for a route that lost; its failure to close must not end the process.
      const start = () => void run(attempt).catch(() => {});
      // A timer of 0 ms takes a whole one, which is a third of a handshake in the local network.
      if (attempt.startAfterMs === 0) start();
      else after(attempt.startAfterMs, start);
    }
  });
}

/** Runs one attempt; whatever else than a connection for its own candidate comes back is closed again. */
export async function openAttempt<Connection extends RacedSecureConnection>(
  { candidate }: SecureTransportAttempt,
  connect: Connect<Connection>,
  signal: AbortSignal,
): Promise<Connection> {
  const connection: Partial<Connection> | undefined = await connect(candidate, signal);
  if (typeof connection?.close === "function") {
    if (connection.candidate?.id === candidate.id) return connection as Connection;
    try {
      await connection.close();
    } catch {
      // It is refused in any case.
    }
  }
  throw secureError("secure_transport_invalid_connection");
}

export function clearTimers(timers: Timers): void {
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
}
