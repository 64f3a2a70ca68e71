export type { RelayState as RelayContext } from "./relayState.js";
