/** A device in a process of its own: pairs, returns every message, and calls again when the line is cut. */
import { once } from "node:events";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { callAgain, isPeer, join, openSession, receiveMessage, sendRecords } from "./device.js";
import { linkOver } from "./link.js";

/**
 * The peer value given on the command line is compared again in each visit, after the join as well
 * as after the call.
 */
const [url, secret, peer] = process.argv.slice(2) as [string, string, string];
const device = await startTestDevice();

// One `device` serves both visits, so the second can call again without the secret.
for (let visit = 0; visit < 2; visit++) {
  const socket = new WebSocket(url, { perMessageDeflate: false });
  const link = linkOver(socket);
  await once(socket, "open");
  const channel = await (visit === 0 ? join(device, link, secret, peer) : callAgain(device, link, peer));
  if (!(await isPeer(channel, peer))) throw new Error("Another device answered.");
  const session = openSession(channel);
  const closed = once(socket, "close");
  const echo = async () => {
    for (;;) sendRecords(link, await session.sealApplication(await receiveMessage(link, session)));
  };
  // `echo` has no end of its own, and a receive that waits stays waiting when the line is cut. The
  // close event must therefore end the visit, unless receiving or sealing throws first.
  await Promise.race([closed, echo()]);
  await session.close();
}
device.close();
