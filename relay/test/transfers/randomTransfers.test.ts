/*
 * Lets three simulated devices send random uploads, downloads, acknowledgements, cancels and
 * reconnects to one relay, then checks what lies on the disk. For each seed the devices share a
 * random generator and a clock that the test moves by hand. Between their actions the loop often
 * yields, so that the relay's file work mixes with new messages. At the end everybody disconnects,
 * the rest expires, and the counted usage, the files and the hashes of the completed uploads have
 * to agree.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { countAssetChunks, SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import { createRandom, temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { loadAssetUsage } from "../../src/assets/usage.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { SECURE_ASSET_RESUME_TTL_MS } from "../../src/transfers/uploads.js";
import { AssetClient, createContent, listOpenFiles, sha256 } from "../support/assetClient.js";
import { addRoom, createTestState } from "../support/context.js";

/** A failure names its seed. The disk decides what meets what, so a seed doesn't repeat a run exactly. */
const SEEDS = Array.from({ length: 30 }, (_, seed) => seed);
const STEPS = 400;

/** Few, so that several devices send the same; two that differ in nothing but their case. */
const ASSET_IDS = ["a", "A", "b"];
const CONTENTS = [0, 1, 2.5, 4].map((chunks) => createContent(chunks * SECURE_ASSET_CHUNK_BYTES));

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

interface Upload {
  content: Buffer;
  start: { assetId: string; resumable?: true };
  /** Null until the relay has named it. */
  next: number | null;
}

/** A device that sends whatever comes into its mind, on connections that break off at any moment. */
class Device {
  client: AssetClient;
  readonly closing: Promise<void>[] = [];
  /**
   * What the relay has confirmed; each of these has to be on the disk with this hash at the end.
   */
  readonly completed: { assetId: string; sha256: string }[] = [];
  readonly #uploads = new Map<string, Upload>();
  #downloads: { requestId: string; transferId: string; nextIndex: number }[] = [];
  #count = 0;

  constructor(
    readonly relay: RelayState,
    readonly room: RelayRoom,
    readonly name: string,
    readonly random: () => number,
  ) {
    this.client = new AssetClient(relay, room, name);
  }

  /**
   * An empty list gives index 0 and so undefined, which act takes as nothing to go on with.
   */
  pick = <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(this.random() * items.length)];

  /** The next connection may be there before the relay learns that the last one is gone. */
  reconnect(): void {
    const gone = this.client;
    // In half the cases the old connection begins to close before the new one exists. It is told
    // to disconnect again below, so a second call has to do no harm.
    if (this.random() < 0.5) this.closing.push(gone.disconnect());
    this.client = new AssetClient(this.relay, this.room, this.name);
    this.closing.push(gone.disconnect());
    // The device forgets its downloads with the connection; resumable uploads are started again
    // under their old id in four of five cases.
    this.#downloads = [];
    for (const [transferId, { content, start }] of this.#uploads)
      if (start.resumable && this.random() < 0.8) {
        // null keeps act from sending chunks until the relay has said where to go on.
        this.#uploads.set(transferId, { content, start, next: null });
        this.client.sendStart(transferId, content, start);
      } else this.#uploads.delete(transferId);
  }

  /**
   * Takes over what has arrived since the last call. A ready for an upload dropped meanwhile is
   * passed over, but a complete counts even then.
   */
  read(): void {
    for (const message of this.client.socket.received.splice(0))
      if (message.type === "asset:upload:ready") {
        const upload = this.#uploads.get(message.transferId);
        if (upload) upload.next = message.nextIndex;
      } else if (message.type === "asset:upload:complete") {
        this.completed.push(message);
        this.#uploads.delete(message.transferId);
      } else if (message.type === "asset:transfer:error") this.#uploads.delete(message.transferId ?? "");
      else if (message.type === "asset:download:meta") this.#downloads.push({ ...message, nextIndex: 0 });
  }

  /**
   * One random number picks the action. Bands fall through when there is nothing for them: 0.25
   * acknowledges a download, but without any download it becomes a cancel, perhaps of an upload.
   */
  act(): void {
    const chance = this.random();
    const [transferId, upload] = this.pick([...this.#uploads]) ?? [];
    const download = this.pick(this.#downloads);
    if (chance < 0.1) {
      const start = {
        assetId: this.pick(ASSET_IDS)!,
        ...(this.random() < 0.7 ? { resumable: true as const } : {}),
      };
      const added = { content: this.pick(CONTENTS)!, start, next: null };
      const id = `${this.name}-${this.#count++}`;
      this.#uploads.set(id, added);
      this.client.sendStart(id, added.content, start);
    } else if (chance < 0.2) {
      const mode = this.random() < 0.8 ? { acknowledgedChunks: true as const, windowChunks: 2 } : {};
      const requestId = `load-${this.#count++}`;
      this.client.send({ type: "asset:download:start", requestId, assetId: this.pick(ASSET_IDS)!, ...mode });
    } else if (chance < 0.3 && download) {
      const { requestId, transferId } = download;
      // Counts up without looking at what has arrived, so an acknowledgement may come too early.
      this.client.send({
        type: "asset:download:ack",
        requestId,
        transferId,
        nextIndex: ++download.nextIndex,
      });
    } else if (chance < 0.32)
      this.client.send({
        type: "asset:transfer:cancel",
        transferId: download?.transferId ?? transferId ?? "none",
      });
    else if (transferId && upload && upload.next !== null) {
      // Uploads stay listed until an answer has been read, so chunks may follow a cancel and
      // finish may be sent twice.
      if (upload.next < countAssetChunks(upload.content.length))
        this.client.sendChunk(transferId, upload.content, upload.next++);
      else this.client.send({ type: "asset:upload:finish", transferId });
    }
  }
}

test("whatever pieces, cancels, cuts, resumes and expiry meet, only whole assets are left", async () => {
  let completed = 0;
  for (const seed of SEEDS) {
    let now = 1_000_000;
    const assetDirectory = join(folder.path, `${seed}`);
    const relay = await createTestState({ assetDirectory, now: () => now });
    const room = addRoom(relay);
    const random = createRandom(seed);
    const devices = ["x", "y", "z"].map((name) => new Device(relay, room, name, random));
    for (let step = 0; step < STEPS; step++) {
      const device = devices[Math.floor(random() * devices.length)]!;
      device.read();
      const chance = random();
      // Half of the steps act, 47 percent only give the relay time, 2 percent reconnect, and 1
      // percent move the clock by half the resume time, so it takes two jumps for a waiting upload
      // to expire.
      if (chance < 0.5) device.act();
      else if (chance < 0.8) await new Promise(setImmediate);
      else if (chance < 0.97) await setTimeout(1);
      else if (chance < 0.99) device.reconnect();
      else {
        now += SECURE_ASSET_RESUME_TTL_MS / 2;
        relay.assets.cleanUp();
      }
    }
    for (const device of devices) await Promise.all([...device.closing, device.client.disconnect()]);
    now += SECURE_ASSET_RESUME_TTL_MS;
    relay.assets.cleanUp();
    // Giving up an upload involves the disk and may go on after cleanUp returns, so this is
    // polled.
    await expect.poll(() => relay.assets.isWritingTo(room.code), { message: `seed ${seed}` }).toBe(false);

    const { usage } = relay.assetStore;
    expect(usage, `seed ${seed}`).toEqual(await loadAssetUsage(assetDirectory));
    const ids = [...(usage.assetsByRoom.get(room.code)?.keys() ?? [])];
    const files = await readdir(join(assetDirectory, room.code));
    // Two files for each asset and nothing else, so no partial upload is left.
    expect(files.sort(), `seed ${seed}`).toEqual(ids.flatMap((id) => [`${id}.asset`, `${id}.json`]).sort());
    expect(await listOpenFiles(folder.path), `seed ${seed}`).toEqual([]);
    for (const device of devices) {
      device.read();
      for (const { assetId, sha256: expected } of device.completed) {
        const content = await readFile(join(assetDirectory, room.code, `${assetId}.asset`));
        expect(sha256(content), `seed ${seed}`).toBe(expected);
      }
      completed += device.completed.length;
    }
  }
  // More than 15 over all seeds, so that the checks above don't pass merely because nothing was
  // completed.
  expect(completed).toBeGreaterThan(SEEDS.length / 2);
});
