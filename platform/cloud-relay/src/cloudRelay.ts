import { createServer as createHttpServer, type IncomingMessage, type ServerOptions } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { type Admission, admissionOfProtocols, digest } from "./admission.js";
import { Holdings, MinuteBudget } from "./budgets.js";
import { Callers } from "./callers.js";
import { LIMITS, type Limits } from "./limits.js";
import { Link } from "./link.js";
import { Mailboxes } from "./mailboxes.js";
import { Removals } from "./removals.js";
import { Rendezvous } from "./rendezvous.js";
import { handleRequest, type Services } from "./requests.js";
import { noShelf, openShelf } from "./shelf.js";
import { Watches } from "./watches.js";

export interface CloudRelayOptions {
  /** 0 takes any free port. */
  readonly port: number;
  /** "127.0.0.1" when absent. */
  readonly host?: string;
  /** PEM texts. Without them the service speaks plain ws: and http:. */
  readonly tls?: { readonly key: string; readonly cert: string };
  /** Where mailboxes and removals survive a restart. Without it they live in memory. */
  readonly dataFolder?: string;
  readonly now?: () => number;
  readonly limits?: Partial<Limits>;
  /** For one user's devices on a computer that others use, too: what their programs take comes out of a budget of its own. */
  readonly isPersonal?: boolean;
}

export interface CloudRelay {
  /** The address that devices connect to; ends in /v2/connect. */
  readonly url: string;
  /** Closes every socket of a session with 4001, so that its devices start anew. */
  resetRoom(session: string): void;
  close(): Promise<void>;
}

const CONNECT_PATH = "/v2/connect";
const WATCH_PATH = "/v2/group-mailbox-watch";

/** Devices send small requests at once; whoever takes longer only holds a connection. */
const TIMEOUTS: ServerOptions = {
  headersTimeout: 10_000,
  requestTimeout: 30_000,
  keepAliveTimeout: 5_000,
  connectionsCheckingInterval: 5_000,
};
const IDLE_REQUEST_MS = 30_000;
const CLOSE_TIMEOUT_MS = 5_000;

/** Starts the service; resolves once it accepts connections. */
export async function createCloudRelay(options: CloudRelayOptions): Promise<CloudRelay> {
  const { port, host = "127.0.0.1", tls, dataFolder, now = Date.now, isPersonal } = options;
  const limits = { ...LIMITS, ...options.limits };
  const shelf = (name: string) => (dataFolder ? openShelf(join(dataFolder, name)) : noShelf);
  const services: Services = {
    limits,
    callers: new Callers(isPersonal),
    requestBudget: new MinuteBudget(limits.requestsPerMinute, now),
    upgradeBudget: new MinuteBudget(limits.upgradesPerMinute, now),
    uploads: new Holdings(limits.uploadBytesPerAddress, limits.uploadBytes),
    rendezvous: new Rendezvous(limits),
    watches: new Watches(limits),
    mailboxes: new Mailboxes(limits, await shelf("mailboxes"), now),
    removals: new Removals(limits, await shelf("removals")),
  };
  await Promise.all([services.mailboxes.load(), services.removals.load()]);

  const server = tls
    ? createHttpsServer({ ...TIMEOUTS, ...tls, handshakeTimeout: 10_000 })
    : createHttpServer(TIMEOUTS);
  server.timeout = IDLE_REQUEST_MS;
  const held = new Holdings(limits.connectionsPerAddress);
  /** Whatever became of them: the server itself forgets those that turned into sockets or never spoke. */
  const connections = new Set<Socket>();
  server.on("connection", async (socket: Socket) => {
    connections.add(socket);
    socket.once("close", () => connections.delete(socket));
    const caller = await services.callers.meet(socket);
    if (socket.destroyed) return;
    if (held.take(caller)) socket.once("close", () => held.give(caller));
    else socket.destroy();
  });
  server.on("request", (request, response) => void handleRequest(services, request, response));

  const links = new Set<Link>();
  const upgrade = acceptSockets(services, links);
  server.on("upgrade", upgrade);

  const pings = setInterval(() => {
    for (const link of links) link.checkLife();
    services.mailboxes.sweep();
  }, limits.pingIntervalMs);

  await new Promise<void>((listening, failed) => {
    // It stays: later connections that can't be accepted must not end the process.
    server.on("error", failed);
    server.listen(port, host, listening);
  }).catch((error) => {
    clearInterval(pings);
    throw error;
  });
  const { port: boundPort } = server.address() as AddressInfo;

  let closed: Promise<void> | null = null;
  return {
    url: `${tls ? "wss" : "ws"}://${host.includes(":") ? `[${host}]` : host}:${boundPort}${CONNECT_PATH}`,
    resetRoom: (session) => services.rendezvous.resetRoom(digest(session)),
    close: () => {
      closed ??= new Promise((done) => {
        clearInterval(pings);
        server.close(() => done());
        for (const connection of connections) connection.destroy();
      });
      return closed;
    },
  };
}

/**
 * The HTTP answer in place of an accepted socket. Devices take any such answer as final, so it is for
 * lasting refusals only; passing trouble closes the accepted socket with 1013.
 */
function refusalOf(path: string | undefined, admission: Admission | null, removals: Removals): string | null {
  if (path !== CONNECT_PATH && path !== WATCH_PATH) return "404 Not Found";
  if (!admission) return "401 Unauthorized";
  return path === CONNECT_PATH && removals.isCommitted(admission) ? "410 Gone" : null;
}

/** The handler of upgrades: admits a socket to its room or mailbox and keeps its link in `links`. */
function acceptSockets(services: Services, links: Set<Link>) {
  const { limits, callers, upgradeBudget, rendezvous, watches, removals } = services;
  const settings = {
    noServer: true,
    clientTracking: false,
    perMessageDeflate: false,
    maxPayload: limits.frameBytes,
    closeTimeout: CLOSE_TIMEOUT_MS,
  };
  const sockets = new WebSocketServer(settings);
  const held = new Holdings(limits.socketsPerAddress);

  const admit = (socket: WebSocket, admission: Admission, path: string | undefined): Link => {
    if (path === WATCH_PATH)
      return watches.join(socket, admission, rendezvous.hasOther(admission.room, admission.peer));
    const link = rendezvous.join(socket, admission);
    watches.peerArrived(admission);
    return link;
  };

  return async (request: IncomingMessage, connection: Duplex, head: Buffer): Promise<void> => {
    connection.on("error", () => connection.destroy());
    // Waited for first: a device that is removed meanwhile has to be refused below.
    const caller = await callers.of(request.socket);
    const path = request.url?.split("?")[0];
    const admission = admissionOfProtocols(request.headers);
    const refusal = refusalOf(path, admission, removals);
    if (refusal || !admission) {
      const answer = `HTTP/1.1 ${refusal}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`;
      // Nobody else watches this connection any more, and its other end may never close it.
      connection.end(answer, () => connection.destroy());
      return;
    }
    sockets.handleUpgrade(request, connection, head, (socket) => {
      const isWelcome = upgradeBudget.secondsToWait(caller) === 0 && held.take(caller);
      if (isWelcome) socket.on("close", () => held.give(caller));
      const link = isWelcome ? admit(socket, admission, path) : new Link(socket, limits);
      if (!isWelcome) link.finish(1013, "Try again later");
      links.add(link);
      socket.on("close", () => links.delete(link));
    });
  };
}
