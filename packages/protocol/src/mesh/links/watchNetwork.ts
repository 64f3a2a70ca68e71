import type { Mesh } from "../mesh.js";
import { readClock } from "../mesh.js";
import type { LanMesh } from "./lan/lanPeer.js";
import { networkChanged } from "./networkChanged.js";

/** Looking costs a tenth of a millisecond and sends nothing. */
const LOOK_MS = 2000;
/** A look that is so late was held up by sleep. */
const ASLEEP_MS = 10_000;

/**
 * Has the links checked as soon as this computer is in another network, or in none, or has slept: else they would count as
 * alive until they have been silent for long. The result ends that.
 */
export function watchNetwork(mesh: LanMesh & Mesh<"pollIntroductions">): () => void {
  const { findNetwork } = mesh.options;
  if (!findNetwork) return () => {};
  let network: string | undefined;
  const look = () => {
    try {
      return findNetwork();
    } catch {
      return network; // The system can't tell, as when too many files are open.
    }
  };
  network = look();
  let lookedAt = readClock(mesh);
  const timer = setInterval(() => {
    const before = { network, lookedAt };
    network = look();
    lookedAt = readClock(mesh);
    if (network !== before.network || lookedAt - before.lookedAt > ASLEEP_MS) networkChanged(mesh);
  }, LOOK_MS);
  return () => clearInterval(timer);
}
