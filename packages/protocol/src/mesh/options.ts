import type { CausalClock } from "../group/document/registers.js";
import type { GroupControlMember, GroupSyncCarrier, GroupSyncState } from "../group/records.js";
import type { VantorelNativeCrypto } from "../v2/crypto/nativeCryptoTypes.js";
import type { ManualPairingApproval, ManualPairingRequest } from "../v2/invitation/manualApproval.js";
import type { GroupPeerConnection } from "../v2/transport/peerConnection.js";
import type { RawSocket } from "../v2/wire/rawSocket.js";
import type { GroupControlState, GroupMeshJournal } from "./records.js";

/** What the mesh needs of the node that holds the group's state. */
export interface MeshNode {
  /** The last stored state, for reading only. */
  readonly shared: GroupSyncState;
  /** What others may have of it. */
  readonly safe: GroupSyncState;
  /** The handler is awaited before each new state is stored; when it fails, the old state stays. */
  setControlCommitHandler(handler: (next: GroupSyncState) => Promise<void>): void;
  /** Keeps the state equal over a link until that closes or the returned function is called. */
  attach(connection: GroupPeerConnection): () => void;
  refresh(): void;
  /** Resolves when the changes under way are done. */
  drain(): Promise<void>;
  /** Resolves when all linked members have the state, or the signal aborts. */
  waitForOutbound(signal: AbortSignal): Promise<void>;
  commitPairing(
    proposal: GroupSyncState,
    remote: GroupControlMember,
    remoteClock?: CausalClock,
  ): Promise<void>;
  acceptControlNotice(notice: GroupControlState, sender: GroupSyncCarrier): Promise<void>;
}

export interface MeshHttpRequest {
  readonly method: "GET" | "PUT";
  readonly headers: Record<string, string>;
  readonly body?: Uint8Array<ArrayBuffer>;
  readonly signal?: AbortSignal;
}

export interface MeshHttpResponse {
  readonly status: number;
  readonly headers: { get(name: string): string | null };
  readonly body: AsyncIterable<Uint8Array> | null;
}

/** The part of an HTTP client that mailboxes use. */
export type MeshFetch = (url: string, request: MeshHttpRequest) => Promise<MeshHttpResponse>;

/** How many links of each kind there are. */
export interface GroupTransportSummary {
  readonly lan: number;
  readonly cloud: number;
}

/** One attempt whose steps belong together. */
export interface GroupLanTrace {
  readonly attempt: number;
  readonly startedAt: number;
}

/** Takes down the life of links and pairings, as numbers; see `diagnostics/groupLanDiagnostics.ts`. */
export interface GroupLanDiagnostics {
  record(trace: GroupLanTrace | undefined, stage: number, reason?: number, delayMs?: number): void;
  begin(stage: number): GroupLanTrace | undefined;
}

export interface GroupMeshOptions {
  readonly node: MeshNode;
  readonly native: VantorelNativeCrypto;
  readonly localDeviceId: string;
  readonly roomCode: string;
  /** The cloud relay. */
  readonly relayUrl: string;
  /** Where this computer is reached in the local network, at most 8; without any it only calls. */
  readonly lanUrls?: readonly string[];
  /** Names the network that this computer is in: another name for another one, and for none. */
  readonly findNetwork?: () => string;
  readonly createRawSocket: (url: string, protocols?: string[]) => RawSocket;
  readonly fetch: MeshFetch;
  /** Secure ones. */
  readonly randomBytes: (count: number) => Uint8Array;
  /** Gives 16 to 128 characters of A-Z, a-z, 0-9, "_" and "-" that nobody can guess. */
  readonly createId: () => string;
  /** As it was stored last; an empty one when absent. */
  readonly journal?: GroupMeshJournal;
  /** Resolves when the journal outlives a crash. */
  readonly persist: (journal: GroupMeshJournal) => Promise<void>;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
  /** Milliseconds from one look at all links and mailboxes to the next; 15,000 when absent. */
  readonly tickMs?: number;
  /** Shared with whoever else asks the user; made by the mesh when absent. */
  readonly manualApproval?: ManualPairingApproval;
  /** Whether others may count on this computer; yes when absent. */
  readonly isApplicationActive?: () => boolean;
  /** Failures that the mesh survives. */
  readonly onError: (error: Error) => void;
  /** Two groups have become one. */
  readonly onPaired?: () => void;
  readonly onPairingStarted?: (attemptId: string) => void;
  readonly onPairingEnded?: (attemptId: string) => void;
  /** Somebody who came by the six digits waits for the user's yes; null when that ends. */
  readonly onManualPairingRequest?: (request: ManualPairingRequest | null) => void;
  /** This computer waits for the yes of another one's user; null when that ends. */
  readonly onManualPairingWaiting?: (request: ManualPairingRequest | null) => void;
  readonly onManualPairingCodeChanged?: (code: string) => void;
  readonly onTransportChange?: (summary: GroupTransportSummary) => void;
  readonly lanDiagnostics?: GroupLanDiagnostics;
  /** A link has come into use, or has gone out of it. */
  readonly onConnection?: (connection: GroupPeerConnection, isOnline: boolean) => void;
  /** The other end of a link in use doesn't answer, or does so again. */
  readonly onSilence?: (connection: GroupPeerConnection, isSilent: boolean) => void;
}
