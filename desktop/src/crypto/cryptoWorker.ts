/** The program of the worker thread that holds the private key; started by the crypto service host alone. */
import { parentPort } from "node:worker_threads";
import { serveNativeCrypto } from "@vantorel/native-crypto";

if (!parentPort) throw new Error("The crypto worker runs as a worker thread only.");
serveNativeCrypto(parentPort);
