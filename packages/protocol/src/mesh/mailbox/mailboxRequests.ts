import { decodeBase64Url } from "../../v2/base64.js";
import type { SecureReconnectProfile } from "../../v2/transport/reconnectProfile.js";
import { relayAdmissionHeaders } from "../../v2/transport/relayAdmission.js";
import { isRecord, isSha256Hex } from "../../values/primitives.js";
import type { MeshFetch, MeshHttpRequest, MeshHttpResponse } from "../options.js";
import type { GroupMailboxRecord } from "../records.js";
import { MAX_GROUP_MAILBOX_BYTES } from "./mailboxRecord.js";

export const GROUP_MAILBOX_PATH = "/v2/group-mailbox";
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_RECORDS = 18;
const MAX_DATA_LENGTH = Math.ceil((MAX_GROUP_MAILBOX_BYTES * 4) / 3);
/** All records at their longest, with what JSON puts around them. */
const MAX_ANSWER_BYTES = MAX_RECORDS * (MAX_DATA_LENGTH + 1024);
const RETRY_AFTER_SECONDS = { least: 1, most: 300, unknown: 60 };
/** Computers that were turned away together come back over so much more of the time that they had to wait. */
const RETRY_SPREAD = 0.25;

/** The HTTP client of one mesh, and what the relays have told it. */
export interface MailboxClient {
  readonly fetch: MeshFetch;
  readonly now: () => number;
  /** From 0 up to 1. */
  readonly random: () => number;
  /** When a relay that was asked too often may be asked again, by its origin. */
  readonly retryAt: Map<string, number>;
}

export const createMailboxClient = (
  fetch: MeshFetch,
  now: () => number = Date.now,
  random: () => number = Math.random,
): MailboxClient => ({ fetch, now, random, retryAt: new Map() });

const INVALID_ANSWER = "Invalid group introduction response.";

type Mailbox = Pick<SecureReconnectProfile, "relayUrl" | "relayAdmission">;

/** Where a notice takes the place of the one before it. */
export interface MailboxSlot {
  readonly slot: string;
  readonly generation: number;
}

/** Stores a record for the device with this peer token. Resolves when the relay has it. */
export async function publishGroupMailbox(
  mailbox: Mailbox,
  recipient: string,
  { id, data }: GroupMailboxRecord,
  client: MailboxClient,
  slot?: MailboxSlot,
): Promise<void> {
  const sealed = decodeBase64Url(data);
  if (!sealed || sealed.length > MAX_GROUP_MAILBOX_BYTES)
    throw new Error("Invalid encrypted introduction size.");
  const headers = {
    ...relayAdmissionHeaders(mailbox.relayAdmission),
    "content-type": "application/octet-stream",
    "x-vantorel-mailbox-recipient": recipient,
    "x-vantorel-mailbox-id": id,
    ...(slot && {
      "x-vantorel-mailbox-slot": slot.slot,
      "x-vantorel-mailbox-generation": String(slot.generation),
    }),
  };
  const request = { method: "PUT", headers, body: Uint8Array.from(sealed) } as const;
  await boundedRequest(client, endpoint(mailbox), request, async (response) => {
    if (!isSuccess(response)) throw new Error("Could not finish connecting. Retrying automatically.");
  });
}

/** What waits in the mailbox of this device, still sealed. */
export const readGroupMailbox = (mailbox: Mailbox, client: MailboxClient): Promise<GroupMailboxRecord[]> =>
  boundedRequest(
    client,
    endpoint(mailbox),
    { method: "GET", headers: relayAdmissionHeaders(mailbox.relayAdmission) },
    async (response) => {
      if (response.status === 404) return [];
      if (!isSuccess(response)) throw new Error("Sync is temporarily unavailable.");
      const records: unknown = JSON.parse(await readText(response));
      if (!Array.isArray(records) || records.length > MAX_RECORDS || !records.every(isMailboxRecord))
        throw new Error(INVALID_ANSWER);
      return records;
    },
  );

/** Throws, and reads no further, when a relay sends more than any mailbox holds. */
async function readText({ body }: MeshHttpResponse): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  let byteLength = 0;
  for await (const piece of body ?? []) {
    byteLength += piece.length;
    if (byteLength > MAX_ANSWER_BYTES) throw new Error(INVALID_ANSWER);
    text += decoder.decode(piece, { stream: true });
  }
  return text + decoder.decode();
}

const isMailboxRecord = (value: unknown): value is GroupMailboxRecord =>
  isRecord(value) &&
  isSha256Hex(value.id) &&
  typeof value.data === "string" &&
  value.data.length <= MAX_DATA_LENGTH;

const isSuccess = ({ status }: MeshHttpResponse): boolean => status >= 200 && status < 300;

function endpoint({ relayUrl }: Mailbox): string {
  const { protocol, host } = new URL(relayUrl);
  if (protocol !== "wss:" && protocol !== "ws:") throw new Error("Invalid group introduction relay.");
  return `${protocol === "wss:" ? "https:" : "http:"}//${host}${GROUP_MAILBOX_PATH}`;
}

/** One request with its answer, all within the time-out; none while the relay wants to be left alone. */
async function boundedRequest<Result>(
  client: MailboxClient,
  url: string,
  request: MeshHttpRequest,
  handle: (response: MeshHttpResponse) => Promise<Result>,
): Promise<Result> {
  const { origin } = new URL(url);
  if (client.now() < (client.retryAt.get(origin) ?? 0))
    throw new Error("Sync is delayed. Retrying automatically.");
  const abort = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => {
      reject(new Error("Connection timed out. Try again."));
      abort.abort();
    }, REQUEST_TIMEOUT_MS);
  });
  const exchange = async () => {
    const response = await client.fetch(url, { ...request, signal: abort.signal });
    if (response.status === 429) {
      const delay = retryDelay(response.headers.get("retry-after"), client.now());
      client.retryAt.set(origin, client.now() + delay * (1 + RETRY_SPREAD * client.random()));
    }
    return handle(response);
  };
  try {
    return await Promise.race([exchange(), timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** Milliseconds, from a number of seconds or a date. */
function retryDelay(header: string | null, now: number): number {
  const { least, most, unknown } = RETRY_AFTER_SECONDS;
  const text = header?.trim() ?? "";
  const seconds = /^\d+$/.test(text) ? Number(text) : (Date.parse(text) - now) / 1000;
  return 1000 * (Number.isFinite(seconds) ? Math.min(Math.max(seconds, least), most) : unknown);
}
