import { createId } from "@vantorel/protocol";
import {
  createSandboxRelaySocketFactory,
  localWindowProtocol,
  SecureClientSocket,
  type SecureRouteDiagnostic,
} from "@vantorel/protocol/v2";
import type { LocalSecureProfile } from "../../bridge/localSecureProfile.js";
import { createWindowNativeCrypto } from "../../bridge/windowNativeCrypto.js";
import { DEPLOYMENT_ENVIRONMENT } from "../../buildSettings.js";

export const RELAY_SOCKET_OPEN = 1;

interface RelaySocketEvents {
  open: unknown;
  /** The JSON text of one message, and its value where the socket has read it already. */
  message: { readonly data: string; readonly value?: unknown };
  close: { readonly code: number; readonly reason: string };
  error: { readonly error?: unknown };
}

/** A connection to the relay, as much of it as a session uses. */
export interface RelaySocket {
  readonly readyState: number;
  /** Sends a JSON text, with the value that was written as such, if there is one. Throws when the socket isn't open. */
  send(text: string, written?: object): void;
  close(code?: number, reason?: string): void;
  addEventListener<Type extends keyof RelaySocketEvents>(
    type: Type,
    listener: (event: RelaySocketEvents[Type]) => void,
  ): void;
}

/** Null: this window has no way to connect, now or later. */
export type OpenRelaySocket = (profile: LocalSecureProfile) => RelaySocket | null;

const logRoute = ({ phase, elapsedMs, errorCode }: SecureRouteDiagnostic) =>
  console.debug(`Vantorel local route ${JSON.stringify({ phase, elapsedMs, errorCode })}`);

/** The windows' one door to the relay of this desktop. */
export const openRelaySocket: OpenRelaySocket = (profile) => {
  const native = createWindowNativeCrypto();
  return (
    native &&
    new SecureClientSocket({
      native,
      target: { mode: "reconnect", profile },
      createRawSocket: createSandboxRelaySocketFactory(
        DEPLOYMENT_ENVIRONMENT,
        (url) => new WebSocket(url, localWindowProtocol(profile.sessionId)),
      ),
      createMessageId: () => createId("secure-record"),
      onRouteDiagnostic: logRoute,
    })
  );
};
