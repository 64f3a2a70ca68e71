import type { RunningTasks } from "@vantorel/protocol";
import type { Clock } from "../../clock.js";
import type { MediaMemoryCache } from "../store/MediaMemoryCache.js";
import type { MediaStates } from "../store/MediaStates.js";
import type { MediaDatabase } from "../store/mediaDatabase.js";
import type { SecureTransfers } from "../transfers/secureTransfers.js";
import type { TransferQueue } from "../transfers/transferQueue.js";
import type { RelayHoldings } from "./RelayHoldings.js";

/** An attachment that this window's editor has inserted, until its upload has ended. */
export interface LocalUpload {
  blob: Blob | null;
  /** Its picture keeps its address meanwhile, though no view may show it yet. */
  release(): void;
}

/** Everything that a window's attachments share. The maps are by media key. */
export interface MediaContext extends SecureTransfers {
  readonly clock: Clock;
  /** For plain requests. Fails while this desktop has no relay. */
  readonly findRelayUrl: (code: string) => Promise<string>;
  /** Tells the views what has happened. */
  readonly events: EventTarget;
  readonly database: MediaDatabase;
  readonly memory: MediaMemoryCache;
  readonly states: MediaStates;
  readonly relay: RelayHoldings;
  readonly uploads: TransferQueue;
  readonly downloads: TransferQueue;
  readonly localUploads: Map<string, LocalUpload>;
  /** Assets that the browser can't show as a picture. */
  readonly brokenSources: Set<string>;
  /** Pictures for which a better source has come. */
  readonly outdated: Set<string>;
  readonly loads: RunningTasks<void>;
  readonly fetches: RunningTasks<Blob>;
  readonly replications: RunningTasks<boolean>;
}
