/*
 * Joins the relay as one more client, from a worker thread, and applies each message to its shared
 * documents. For messages that carry a document it posts the stroke's point count, the arrival
 * time and the message's size in bytes.
 */
import { parentPort, workerData } from "node:worker_threads";
import { type RelayMessage, SharedDocuments } from "@vantorel/protocol";
import { WebSocket } from "ws";

/** Another window, as far as it reads: tells how long the stroke "next" is by now. */
const shared = new SharedDocuments();
const socket = new WebSocket(workerData.url, { perMessageDeflate: false });
socket.on("open", () => socket.send(workerData.hello));
socket.on("message", (data) => {
  const message = shared.read(JSON.parse(data.toString())) as RelayMessage;
  shared.add(message);
  // This stands before the return below, so a message without a document gets its answer too.
  if (shared.needsAnswer) socket.send(JSON.stringify(shared.write({ type: "ping" })));
  if (!("document" in message)) return;
  const stroke = message.document.live.drawings.find(({ id }) => id === "next");
  const { length: bytes } = data as Buffer;
  parentPort!.postMessage({ points: stroke?.points.length ?? 0, time: process.hrtime.bigint(), bytes });
});
