import { createRelayServer } from "../../src/server.js";

/** A relay in a process of its own: prints its port, and the most memory it has taken to whoever writes to it. */
const relay = await createRelayServer(0, { listenHost: "127.0.0.1", stateFile: process.argv[2] });
console.log(relay.port);

// The system's own record begins with the memory of the process that has started this one.
let peak = 0;
setInterval(() => {
  peak = Math.max(peak, process.memoryUsage.rss());
}, 20);
process.stdin.on("data", () => console.log(peak));
