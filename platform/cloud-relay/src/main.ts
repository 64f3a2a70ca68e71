/*
 * Runs the relay from the command line: the options become a host, a port, a data folder and a
 * certificate, the relay is created from these, and a signal closes it. If a step fails, the start
 * rejects, which ends in the error's message alone and exit code 1.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { ownCertificate, readCertificate } from "./certificate.js";
import { createCloudRelay } from "./cloudRelay.js";

const USAGE = `Usage: npm run cloud-relay -- [--host 127.0.0.1] [--port 8443] [--data FOLDER] [--key FILE --cert FILE]
Without a certificate of its own it makes one for this machine.`;

async function start(): Promise<void> {
  const { values } = parseArgs({
    options: {
      host: { type: "string", default: "127.0.0.1" },
      port: { type: "string", default: "8443" },
      data: { type: "string", default: join(homedir(), ".local", "share", "vantorel-cloud-relay") },
      key: { type: "string" },
      cert: { type: "string" },
      help: { type: "boolean", short: "h" },
    },
  });
  if (values.help) {
    console.log(USAGE);
    return;
  }
  const { host, data: dataFolder, key, cert } = values;
  const port = Number(values.port);
  // Key and certificate come together or not at all. Port 0 passes, while "80a" becomes NaN and
  // gets the usage text.
  if (!Number.isInteger(port) || port < 0 || port > 65_535 || !key !== !cert) throw new Error(USAGE);
  const tls = key && cert ? await readCertificate(key, cert) : await ownCertificate(dataFolder);
  const relay = await createCloudRelay({ port, host, tls, dataFolder });
  console.log(`The cloud relay listens on ${relay.url}`);
  // Callers can't know a certificate made here, so they are told which file to load.
  if (!cert) console.log(`Callers trust it with NODE_EXTRA_CA_CERTS=${tls.certFile}`);
  // A terminal and the command that started this process may both pass the same signal on.
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => void relay.close());
}

start().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
