/*
 * Saves a private key, an identity and three peer records in one numbered folder after another,
 * with the same secret store for all. Lines for keys, identities and epochs go out after their
 * save has resolved, so whoever kills the process knows what must be on disk.
 */
import { writeSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { realFileSystem } from "@vantorel/files";
import { createCryptoIdentityStore } from "../../src/storage/cryptoIdentityStore.js";
import { createDesktopIdentityStore } from "../../src/storage/identityStore.js";
import { createSecurePeerStore } from "../../src/storage/securePeerStore.js";
import { peerRecord } from "./peerRecord.js";
import { accountStore } from "./secretStore.js";

/** Makes one installation after the other and reports each confirmed write, until it is killed. */
const [root, key] = process.argv.slice(2) as [string, string];
const secretStore = accountStore(Buffer.from(key, "hex"));
/**
 * Written synchronously, so that the line is out before the next save begins.
 */
const report = (kind: string, value: string) => writeSync(1, `${kind} ${value}\n`);

// Leaves time for a kill between the write and the move.
const fileSystem = {
  ...realFileSystem,
  rename: (from: string, to: string) => wait(1).then(() => realFileSystem.rename(from, to)),
};

for (let installation = 0; ; installation++) {
  const options = { secretStore, fileSystem, userData: `${root}/${installation}` };
  report("folder", String(installation));
  // Installation 0 gets 32 bytes of 1, the next 32 bytes of 2; a fill is one byte, so keys repeat
  // after 256 installations.
  const privateKey = Buffer.alloc(32, installation + 1);
  const text = privateKey.toString("hex");
  await createCryptoIdentityStore(options).save(privateKey);
  report("key", text);
  report("identity", (await createDesktopIdentityStore(options).getOrCreate()).deviceCredential);
  for (let groupEpoch = 1; groupEpoch <= 3; groupEpoch++) {
    await createSecurePeerStore(options).save({ schemaVersion: 2, peers: [peerRecord({ groupEpoch })] });
    report("epoch", String(groupEpoch));
  }
}
