import type { ClientMessage, WithoutEnvelope } from "@vantorel/protocol";
import type { DesktopIdentity } from "../../bridge/desktopIdentity.js";
import type { LocalSecureProfile } from "../../bridge/localSecureProfile.js";
import type { SyncConnection } from "../connection/syncConnection.js";
import type { DeviceRecords } from "../devices/deviceRecords.js";
import type { PairingState } from "../devices/pairingState.js";
import type { DocumentState, InFlightUpdate } from "../document/documentState.js";
import type { HistoryState } from "../history/historyState.js";
import type { Playback } from "../playback/remotePlayback.js";
import type { SyncSessionOptions, SyncSessionState } from "./desktopSyncSession.js";
import type { SessionEnvironment, WindowChannel } from "./environment.js";
import type { AutoClearPresentation } from "./presentation.js";
import type { WindowIdentity } from "./windowIdentity.js";

/** A message to the relay without the fields that say who sends it. */
export type OutgoingMessage = WithoutEnvelope<ClientMessage>;

/** What the user has to know until it's over. */
export type Trouble = "disk" | "storage" | "sharing" | "refusal" | "connection" | "message";

/**
 * One window's session, on which all its operations work: what it knows, and the ways out of it. The operations
 * replace whole values here and never change one in place.
 */
export interface SessionContext {
  readonly environment: SessionEnvironment;
  readonly window: WindowIdentity;
  options: SyncSessionOptions;
  documents: DocumentState;
  history: HistoryState;
  devices: DeviceRecords;
  readonly pairing: PairingState;
  presentation: AutoClearPresentation;
  playback: Playback;
  /** With what the window connects, once the main process has given it. */
  identity: DesktopIdentity | null;
  profile: LocalSecureProfile | null;
  /** Null while the session doesn't try to connect. */
  connection: SyncConnection | null;
  /** Ends the transfers over the present connection. */
  releaseAttachments(): void;
  /** How long a refused document waits before it is sent again. */
  retryDelayMs: number;
  /** The document whose way to the relay tells how long that takes now. */
  followed: { update: InFlightUpdate; sentAt: number; stopTimer(): void } | null;
  /** The window stays only for what it still has to do. */
  isClosing: boolean;
  /** Another page has taken this window's place. */
  isDisplaced: boolean;
  /** To the other window, while the session is open. */
  channel: WindowChannel | null;
  /** The other window is about to be told of the newest journal. */
  isAnnouncing: boolean;
  /** Until the relay has sent its first snapshot. */
  isNew: boolean;
  /** The user has given the live note another colour since the window opened: that one stays. */
  hasChosenColor: boolean;
  /** The page is about to be loaded anew, in another room: what the relay says means nothing here any more. */
  isMoving: boolean;
  /** Begins with a new connection. */
  reconnect(): void;
  troubles: Readonly<Partial<Record<Trouble, string | null>>>;
  /** Ends the message that the user is just shown, if there is one. */
  forgetMessage(): void;
  /** The user goes on with the sentence: ends the wait for that. */
  endPause(): void;
  /** What the screens see. */
  view: SyncSessionState;
  /** Changes what the screens see, at once. */
  show(change: Partial<SyncSessionState>): void;
}

/** Whether the message left. Nothing waits here: what must arrive lies in the journal or in a queue. */
export const send = ({ connection, window }: SessionContext, message: OutgoingMessage): boolean =>
  connection?.send({ code: window.code, clientId: window.clientId, ...message }) ?? false;

/** Whether a lost connection comes back: not for who wants no other devices, nor for a device that was removed. */
export const willReconnect = ({ options, pairing }: SessionContext): boolean =>
  options.enabled !== false && !pairing.isRemoved;
