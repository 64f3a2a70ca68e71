import {
  VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST,
  VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE,
} from "../../v2/protocolNames.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";
import { relayAdmissionProtocols } from "../../v2/transport/relayAdmission.js";
import { closeRawSocket, guardRawSocketErrors, type RawSocket } from "../../v2/wire/rawSocket.js";
import type { GroupMailboxRecord } from "../records.js";
import { type MailboxClient, readGroupMailbox } from "./mailboxRequests.js";

const WATCH_PATH = "/v2/group-mailbox-watch";
const CHANGED = "vantorel.mailbox.changed.v1";
const PEER_PRESENT = "vantorel.mailbox.peer-present.v1";

const OPENING_MS = 15_000;
const SILENCE_MS = 45_000;
/** A socket that has lived for so long was no failure. */
const STABLE_MS = 60_000;
const READ_INTERVAL_MS = 15_000;
const PEER_HINT_INTERVAL_MS = 30_000;
const LONGEST_DELAY_MS = 300_000;

const reconnectDelay = (failures: number) => Math.min(LONGEST_DELAY_MS, 5000 * 2 ** Math.min(failures, 6));
const readDelay = (failures: number) =>
  Math.min(LONGEST_DELAY_MS, READ_INTERVAL_MS * 2 ** Math.min(failures, 5));

type Address = Pick<SecureReconnectProfile, "relayUrl" | "relayAdmission">;

export interface GroupMailboxWatchOptions {
  readonly profile: Address;
  readonly client: MailboxClient;
  readonly createRawSocket: (url: string, protocols: string[]) => RawSocket;
  /** There may be something to read. */
  readonly onChange: () => void;
  /** The other end of the route is at the relay. */
  readonly onPeerAvailable?: () => void;
}

/** Tells mailboxes apart: one watch serves all who read the same. */
export const mailboxWatchKey = ({ relayUrl, relayAdmission }: Address): string => {
  const { session, access, peer } = relayAdmission;
  return JSON.stringify([relayUrl, { session, access, peer }]);
};

/**
 * Watches one mailbox at the cloud relay, so that it is read only when there is something in it. It has no timer:
 * its owner calls `tick` now and then.
 */
export class GroupMailboxWatch {
  readonly #options: GroupMailboxWatchOptions;
  #isClosed = false;

  #socket: RawSocket | null = null;
  /** The relay has answered on this socket, and will tell of every change. */
  #isReady = false;
  #openedAt = 0;
  #receivedAt = 0;
  #retryAt = 0;
  #failures = 0;
  #nextPeerHintAt = 0;

  /** Goes up whenever the mailbox may have changed. */
  #revision = 1;
  #readRevision = 0;
  #nextReadAt = 0;
  #readFailures = 0;
  #reading: Promise<GroupMailboxRecord[]> | null = null;
  /** What was read and nobody has taken in yet, by id. */
  #unapplied = new Map<string, GroupMailboxRecord>();

  constructor(options: GroupMailboxWatchOptions) {
    this.#options = options;
  }

  /** Opens the socket when it is time to, and finds out whether it still lives. Never throws. */
  tick(): void {
    if (this.#isClosed) return;
    const now = this.#now();
    const socket = this.#socket;
    if (!socket) {
      if (now >= this.#retryAt) this.#open(now);
      return;
    }
    const isDead = this.#isReady ? now - this.#receivedAt > SILENCE_MS : now - this.#openedAt > OPENING_MS;
    if (isDead) this.#fail(socket);
    else if (this.#isReady) this.#sendHeartbeat(socket);
  }

  /** What the mailbox holds, or nothing while that was read already or is asked for too often. */
  read(): Promise<GroupMailboxRecord[]> {
    if (this.#isClosed) return Promise.resolve([]);
    if (this.#reading !== null) return this.#reading;
    const isKnown = this.#isReady && this.#readRevision === this.#revision;
    if (isKnown || this.#now() < this.#nextReadAt) return Promise.resolve([]);
    this.#reading = this.#readNow().finally(() => {
      this.#reading = null;
    });
    return this.#reading;
  }

  /**
   * Offers each record until `apply` resolves to true for it, here or in a later call. A failure is passed on when all
   * have been offered.
   */
  async consume(apply: (record: GroupMailboxRecord) => Promise<boolean>): Promise<void> {
    const failures: unknown[] = [];
    await this.read().catch((error) => failures.push(error));
    for (const [id, record] of [...this.#unapplied]) {
      if (this.#isClosed) return;
      try {
        if (await apply(record)) this.#unapplied.delete(id);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  /** Begins anew without any delay. */
  networkChanged(): void {
    if (this.#isClosed) return;
    this.#dropSocket();
    this.#retryAt = 0;
    this.#nextReadAt = 0;
    this.#failures = 0;
    this.#readFailures = 0;
    this.#revision++;
    this.tick();
  }

  close(): void {
    this.#isClosed = true;
    this.#unapplied.clear();
    this.#dropSocket();
  }

  #now(): number {
    return this.#options.client.now();
  }

  #open(now: number): void {
    const { profile, createRawSocket } = this.#options;
    this.#openedAt = now;
    try {
      const { protocol, host } = new URL(profile.relayUrl);
      const url = `${protocol}//${host}${WATCH_PATH}`;
      const socket = createRawSocket(url, relayAdmissionProtocols(profile.relayAdmission));
      this.#socket = socket;
      guardRawSocketErrors(socket);
      socket.addEventListener("message", ({ data }) => this.#receive(socket, data));
      socket.addEventListener("close", () => this.#fail(socket));
      socket.addEventListener("error", () => this.#fail(socket));
    } catch {
      this.#fail(this.#socket);
    }
  }

  #receive(socket: RawSocket, data: unknown): void {
    if (this.#isClosed || socket !== this.#socket) return;
    const now = this.#now();
    if (data === PEER_PRESENT && now >= this.#nextPeerHintAt) {
      this.#nextPeerHintAt = now + PEER_HINT_INTERVAL_MS;
      this.#options.onPeerAvailable?.();
    }
    if (data !== CHANGED && data !== VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE) return;
    this.#receivedAt = now;
    if (now - this.#openedAt >= STABLE_MS) this.#failures = 0;
    if (data !== CHANGED) return;
    this.#isReady = true;
    this.#reportChange();
  }

  #sendHeartbeat(socket: RawSocket): void {
    try {
      // Every WebSocket takes texts; only heartbeats are any.
      const { send }: { send(data: string | Uint8Array<ArrayBuffer>): void } = socket;
      send.call(socket, VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST);
    } catch {
      this.#fail(socket);
    }
  }

  #fail(socket: RawSocket | null): void {
    if (this.#isClosed || socket !== this.#socket) return;
    this.#retryAt = this.#now() + reconnectDelay(this.#failures);
    this.#failures++;
    this.#dropSocket();
    // Until there is a socket again, only reading tells what has come.
    this.#reportChange();
  }

  #dropSocket(): void {
    const socket = this.#socket;
    this.#socket = null;
    this.#isReady = false;
    if (socket) closeRawSocket(socket, 1000, "");
  }

  #reportChange(): void {
    this.#revision++;
    this.#nextReadAt = 0;
    this.#options.onChange();
  }

  async #readNow(): Promise<GroupMailboxRecord[]> {
    const revision = this.#revision;
    const { profile, client } = this.#options;
    try {
      const records = await readGroupMailbox(profile, client);
      if (this.#isClosed) return [];
      this.#unapplied = new Map(records.map((record) => [record.id, record]));
      this.#readRevision = revision;
      this.#readFailures = 0;
      this.#nextReadAt = revision === this.#revision ? this.#now() + READ_INTERVAL_MS : 0;
      return records;
    } catch (error) {
      this.#nextReadAt = this.#now() + readDelay(this.#readFailures);
      this.#readFailures++;
      throw error;
    }
  }
}
