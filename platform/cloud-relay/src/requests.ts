import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { type Admission, admissionOfHeaders, digest, isPeer, isSecret } from "./admission.js";
import type { Holdings, MinuteBudget } from "./budgets.js";
import type { Callers } from "./callers.js";
import type { Limits } from "./limits.js";
import type { Mailboxes } from "./mailboxes.js";
import type { Removals } from "./removals.js";
import type { Rendezvous } from "./rendezvous.js";
import type { Watches } from "./watches.js";

export interface Services {
  readonly limits: Limits;
  readonly callers: Callers;
  readonly requestBudget: MinuteBudget;
  readonly upgradeBudget: MinuteBudget;
  /** Bytes of records that are still arriving. */
  readonly uploads: Holdings;
  readonly rendezvous: Rendezvous;
  readonly watches: Watches;
  readonly mailboxes: Mailboxes;
  readonly removals: Removals;
}

/** A nonce and an authentication tag: what the shortest sealed record consists of. */
const SMALLEST_RECORD_BYTES = 40;
const LARGEST_SECRET_BODY_BYTES = 256;
/** Until some of the uploads under way are done. */
const SHORT_WAIT_SECONDS = 5;
/** For abuse that no minute's end will mend. */
const LONG_WAIT_SECONDS = 3600;

interface Answer {
  readonly status: number;
  readonly retryAfter?: number;
  /** Pieces of a JSON text. */
  readonly body?: Iterable<string>;
}

const answer = (status: number): Answer => ({ status });

/** The body, or null when it is longer than `limit` or a piece of it isn't taken. */
async function readBody(
  request: IncomingMessage,
  limit: number,
  take: (bytes: number) => boolean = () => true,
): Promise<Buffer | null> {
  if (Number(request.headers["content-length"] ?? 0) > limit) return null;
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    size += piece.length;
    if (size > limit || !take(piece.length)) return null;
    pieces.push(piece);
  }
  // A small buffer from the common pool would keep all of the pool for as long as the record lives.
  const body = Buffer.allocUnsafeSlow(size);
  let at = 0;
  for (const piece of pieces) at += piece.copy(body, at);
  return body;
}

async function readSecret(request: IncomingMessage): Promise<string | null> {
  const body = await readBody(request, LARGEST_SECRET_BODY_BYTES);
  try {
    const value = JSON.parse(body?.toString() ?? "");
    return Object.keys(value).length === 1 && isSecret(value.secret) ? value.secret : null;
  } catch {
    return null;
  }
}

/** Written piece by piece: a reader that stops reading holds one piece, not all its records. */
function* recordsAsJson(records: readonly { id: string; data: Buffer }[]): Generator<string> {
  const PIECE_BYTES = 49_152; // a multiple of three, so that the pieces join without padding
  let separator = "[";
  for (const { id, data } of records) {
    yield `${separator}{"id":"${id}","data":"`;
    for (let at = 0; at < data.length; at += PIECE_BYTES)
      yield data.toString("base64url", at, at + PIECE_BYTES);
    yield '"}';
    separator = ",";
  }
  yield "]";
}

type Handler = (
  services: Services,
  request: IncomingMessage,
  admission: Admission,
  caller: string,
) => Answer | Promise<Answer>;

const mailboxOf = (room: string, peer: string) => digest(room, peer);

const storeRecord: Handler = async (services, request, admission, caller) => {
  const { limits, uploads } = services;
  let held = 0;
  let isBusy = false;
  const take = (bytes: number) => {
    isBusy = !uploads.take(caller, bytes);
    if (!isBusy) held += bytes;
    return !isBusy;
  };
  try {
    const place = placeOf(request);
    if (!place) return answer(400);
    const data = await readBody(request, limits.recordBytes, take);
    if (isBusy) return { status: 429, retryAfter: SHORT_WAIT_SECONDS };
    return data ? await storeBody(services, place, data, admission, caller) : answer(413);
  } finally {
    uploads.give(caller, held);
  }
};

/** Where a record belongs, or null when the headers don't say so properly. */
function placeOf({ headers }: IncomingMessage) {
  const header = (name: string) => {
    const value = headers[`x-vantorel-mailbox-${name}`];
    return typeof value === "string" ? value : undefined;
  };
  const recipient = header("recipient");
  const id = header("id") ?? "";
  const slot = header("slot");
  const generation = header("generation");
  const hasValidSlot =
    slot === undefined
      ? generation === undefined
      : /^[\x21-\x7e]{1,64}$/.test(slot) && /^\d{1,15}$/.test(generation ?? "");
  const isSealed = headers["content-type"] === "application/octet-stream";
  if (!isPeer(recipient) || !/^[0-9a-f]{64}$/.test(id) || !hasValidSlot || !isSealed) return null;
  return { recipient, id, ...(slot === undefined ? {} : { slot, generation: Number(generation) }) };
}

async function storeBody(
  { mailboxes, watches }: Services,
  { recipient, ...place }: NonNullable<ReturnType<typeof placeOf>>,
  data: Buffer,
  { room, peer: sender }: Admission,
  caller: string,
): Promise<Answer> {
  if (data.length < SMALLEST_RECORD_BYTES) return answer(400);
  if (createHash("sha256").update(data).digest("hex") !== place.id) return answer(400);
  const isNew = await mailboxes.store(
    { mailbox: mailboxOf(room, recipient), sender, ...place, origin: digest(caller) },
    data,
  );
  if (isNew) watches.mailboxChanged(room, recipient);
  return answer(204);
}

const readRecords: Handler = ({ mailboxes }, _request, { room, peer }) => {
  const records = mailboxes.read(mailboxOf(room, peer));
  return records.length > 0 ? { status: 200, body: recordsAsJson(records) } : answer(404);
};

const registerRemoval: Handler = async ({ removals }, request, admission, caller) => {
  const secret = await readSecret(request);
  if (!secret) return answer(400);
  const result = await removals.register(admission, secret, digest(caller));
  if (result === "too-many") return { status: 429, retryAfter: LONG_WAIT_SECONDS };
  return answer(result === "conflict" ? 409 : 204);
};

const commitRemoval: Handler = async ({ removals, rendezvous }, request, { room }) => {
  const secret = await readSecret(request);
  if (!secret) return answer(400);
  const result = await removals.commit(room, secret);
  if (result === "unknown") return answer(404);
  if (result === "refused") return answer(403);
  rendezvous.remove(room, result.peer);
  return answer(204);
};

const ROUTES: Record<string, Handler> = {
  "PUT /v2/group-mailbox": storeRecord,
  "GET /v2/group-mailbox": readRecords,
  "PUT /v2/listener-removal": registerRemoval,
  "DELETE /v2/listener-removal": commitRemoval,
};

async function decide(services: Services, request: IncomingMessage): Promise<Answer> {
  const path = request.url?.split("?")[0];
  const route = `${request.method} ${path}`;
  if (route === "GET /health") return answer(200);
  const caller = await services.callers.of(request.socket);
  const retryAfter = services.requestBudget.secondsToWait(caller);
  if (retryAfter > 0) return { status: 429, retryAfter };
  const handler = Object.hasOwn(ROUTES, route) ? ROUTES[route] : undefined;
  if (!handler) return answer(404);
  const admission = admissionOfHeaders(request.headers);
  return admission ? handler(services, request, admission, caller) : answer(401);
}

/** Answers one HTTP request; never rejects. */
export async function handleRequest(
  services: Services,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  let result: Answer;
  try {
    result = await decide(services, request);
  } catch (error) {
    // A caller who has hung up waits for no answer.
    if (error === request.errored) return;
    console.error("The cloud relay could not store what it was sent:", error);
    result = answer(500);
  }
  const { status, retryAfter, body } = result;
  if (retryAfter !== undefined) response.setHeader("Retry-After", retryAfter);
  // The rest of a refused body is read and dropped: most clients look at the answer only then.
  request.resume();
  if (body) response.setHeader("Content-Type", "application/json");
  response.writeHead(status);
  if (body) await pipeline(Readable.from(body), response).catch(() => {});
  else response.end();
}
