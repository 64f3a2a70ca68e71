import type { SecureReconnectProfile } from "./reconnectProfile.js";

/**
 * An open link to another computer of the group, whatever carries it. Each family of messages on it has a consumer of
 * its own, who picks out what is his.
 */
export interface GroupPeerConnection {
  readonly profile: SecureReconnectProfile;
  readonly transport: "lan" | "cloud";
  readonly remoteDeviceId: string;
  /** Proven by the handshake. */
  readonly remoteFingerprintBase64: string;
  readonly isOpen: boolean;
  /** Sends one JSON value; resolves when the link has it, in order, and fails when that isn't open. */
  send(value: unknown): Promise<void>;
  /** Resolves when the link has everything sent so far. */
  flush(): Promise<void>;
  /** The handler gets every JSON value in the order of arrival, until the returned function is called. */
  onMessage(handler: (value: unknown) => void): () => void;
  /** The handler runs once, when the link ends. */
  onClose(handler: () => void): () => void;
  close(): void;
}

/** Adds a handler to those of a connection; the result removes it. Two subscribers may pass the same function. */
export function addHandler<Handler extends (...values: never[]) => unknown>(
  handlers: Set<Handler>,
  handler: Handler,
): () => void {
  const own = ((...values) => handler(...values)) as Handler;
  handlers.add(own);
  return () => void handlers.delete(own);
}
