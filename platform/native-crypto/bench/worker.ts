/*
 * Answers crypto requests over the port to the thread that started it.
 */
import { parentPort } from "node:worker_threads";
import { serveNativeCrypto } from "../src/index.js";

serveNativeCrypto(parentPort!);
