import { createRelayServer } from "@vantorel/relay";

// A relay in a process of its own, for pages of the given origin. Prints a line when it answers.
const [port, stateFile = "", windowOrigin = ""] = process.argv.slice(2);
await createRelayServer(Number(port), {
  listenHost: "127.0.0.1",
  stateFile,
  windowOrigin,
  disableLanDiscovery: true,
});
console.log("ready");
