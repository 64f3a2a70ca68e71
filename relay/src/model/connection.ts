import type { ApplicationSocket } from "./applicationSocket.js";
import type { RelayRoom } from "./room.js";

/** What the relay knows of one connection, admitted or not; dropped when it ends. */
export interface ApplicationConnection {
  readonly socket: ApplicationSocket;
  /** As the upgrade request reported it; sockets through the cloud have a fixed text. */
  readonly remoteAddress: string | undefined;
  readonly pairingAttemptKey: string;
  /** Closes the connection when no hello is admitted in time. */
  readonly helloTimer: NodeJS.Timeout;
  /** The room of the last hello, a refused one included; a relocation changes it. */
  room?: RelayRoom;
  /** Present exactly when the connection is admitted. */
  clientId?: string;
  /** The code that later messages must carry. */
  acceptedCode?: string;
  /** The code of a desktop's hello that led to another room; `pairing:invite` may carry it too. */
  acceptedPairingInviteCodeAlias?: string;
}
