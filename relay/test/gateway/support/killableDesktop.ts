import { startDesktopRelay } from "./desktop.js";

/** A desktop's relay in a process of its own: prints its port, and ends when it is killed. */
const [folder, cloudRelayUrl, port] = process.argv.slice(2) as [string, string, string];
console.log((await startDesktopRelay({ folder, cloudRelayUrl, port: Number(port) })).port);
