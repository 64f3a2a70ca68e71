import { readClock } from "../mesh.js";
import { exchangeEndpointKey } from "./connections/endpointKeys.js";
import { sendQuietly } from "./connections/sendQuietly.js";
import { expectAnswer } from "./connections/silence.js";
import { giveUpLink } from "./giveUpLink.js";
import type { LanMesh } from "./lan/lanPeer.js";

/** Three questions without an answer. */
const SILENCE_MS = 45_000;

/**
 * Gives up the links that have gone silent, asks on the others for a sign of life, and says again there what hasn't been
 * acknowledged. To be called every 15 seconds.
 */
export function checkLinks(mesh: LanMesh): void {
  const now = readClock(mesh);
  for (const [connection, { lastReceived }] of [...mesh.links.connections]) {
    if (now - lastReceived > SILENCE_MS) {
      giveUpLink(mesh, connection);
      continue;
    }
    expectAnswer(mesh, connection);
    sendQuietly(connection, { kind: "ping" });
    void exchangeEndpointKey(mesh, connection);
    mesh.calls.flushDeliveries(connection);
  }
}
