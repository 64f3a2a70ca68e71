import { parentPort, workerData } from "node:worker_threads";
import { createRelayServer } from "@vantorel/relay";

/** A relay in a thread of its own, as it has a process of its own beside the windows. */
const relay = await createRelayServer(0, { listenHost: "127.0.0.1", ...workerData });
parentPort!.postMessage(relay.port);
