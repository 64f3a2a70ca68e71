/*
 * Builds the answers that the HTTP routes and the upgrade path share. For a plain request, headers
 * are first gathered on the response; `json` or the content-free answer then sends them with its
 * own and ends it, so the setters must run earlier. A refused upgrade gets its answer as text
 * written straight to the socket.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { singleHeader } from "./origins.js";

export function json(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { "Content-Type": "application/json" });
  response.end(JSON.stringify(body));
}

/** On every answer, refusals included. */
export function setResponseSecurityHeaders(response: ServerResponse): void {
  response.setHeader("X-Content-Type-Options", "nosniff");
  response.setHeader("Referrer-Policy", "no-referrer");
  response.setHeader("X-Frame-Options", "DENY");
}

/** Only for requests whose origin has been allowed. */
export function setCors(request: IncomingMessage, response: ServerResponse): void {
  const origin = singleHeader(request, "origin");
  if (origin) {
    // The answer names one origin instead of "*", so `Vary` keeps caches from giving it to a page
    // of another origin.
    response.setHeader("Access-Control-Allow-Origin", origin);
    response.setHeader("Vary", "Origin");
  }
  response.setHeader(
    "Access-Control-Allow-Headers",
    "Content-Type, Content-Length, X-Nuvrel-Asset-Kind, X-Nuvrel-Asset-Size, X-Nuvrel-Asset-Name, " +
      "X-Nuvrel-Client-Id, X-Nuvrel-Asset-Token",
  );
  response.setHeader("Access-Control-Allow-Methods", "PUT, GET, HEAD, OPTIONS");
  // Without this list, a page's script couldn't read `ETag` or `Content-Disposition` from an
  // answer to another origin.
  response.setHeader(
    "Access-Control-Expose-Headers",
    "Content-Type, Content-Length, Content-Disposition, ETag",
  );
}

export function writeContentFreeHttpResponse(response: ServerResponse, status: number, reason: string): void {
  response.writeHead(status, reason, { "Cache-Control": "no-store", "Content-Length": "0" });
  response.end();
}

/** Refuses an upgrade on its raw socket and closes it once the answer has left, whatever the other side does. */
export function writeUpgradeRejection(
  socket: Duplex,
  status: number,
  reason: string,
  retryAfterSeconds?: number,
): void {
  // With 429, "Too Many Requests" and 60, the text is the status line, these two headers and
  // "Retry-After: 60".
  const lines = [`HTTP/1.1 ${status} ${reason}`, "Connection: close", "Content-Length: 0"];
  if (retryAfterSeconds !== undefined) lines.push(`Retry-After: ${retryAfterSeconds}`);
  // The empty line ends the head. Destroying waits for the callback, as doing it at once could
  // lose the answer.
  socket.end(`${lines.join("\r\n")}\r\n\r\n`, () => socket.destroy());
}

export const writeContentFreeUpgradeResponse = (socket: Duplex, status: number, reason: string): void =>
  writeUpgradeRejection(socket, status, reason);

/** Seconds for a Retry-After that outlasts a window of attempts. */
export const retryAfterSeconds = (windowMs: number): number => Math.max(1, Math.ceil(windowMs / 1000));
