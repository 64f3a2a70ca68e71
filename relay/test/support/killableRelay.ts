import { createRelayServer } from "../../src/server.js";

/** A relay in a process of its own: prints its port, and ends when it is killed. */
const relay = await createRelayServer(0, { listenHost: "127.0.0.1", stateFile: process.argv[2] });
console.log(relay.port);
