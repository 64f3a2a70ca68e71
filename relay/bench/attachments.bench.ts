/*
 * Measures what large attachments cost the relay: memory during uploads, time of downloads over a
 * slow connection, and the delay of a keystroke while a download runs. The relay is bundled and
 * started once as a child process; it first prints its port and then answers each line on its
 * input with its peak memory. Every test connects its own clients to that one relay, so peak
 * memory carries over from test to test and only its growth can be judged.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { countAssetChunks, type LiveDocument, SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import { measure, median, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import { hello, TestClient } from "../test/support/relay.js";

const MEGABYTE = 2 ** 20;
/**
 * How many chunks may be on their way without an acknowledgement, for uploads and for windowed
 * downloads.
 */
const WINDOW = 8;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
/** In a process of its own: what is measured is the relay's, not its clients'. */
let relay: ChildProcess;
let port: number;
beforeAll(async () => {
  folder = await temporaryFolder();
  const source = join(import.meta.dirname, "../test/support/killableRelay.ts");
  const program = await bundle(source, "relay", folder.path);
  relay = spawn("node", [program, join(folder.path, "relay-state.json")], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  port = Number(await readLine());
});
// The folder holds the relay's state file, so it is removed only when the process has really
// ended.
afterAll(async () => {
  relay.kill("SIGKILL");
  await once(relay, "exit");
  await folder.remove();
});

/**
 * Takes one piece of output for one line. That holds as long as the relay prints briefly and only
 * when asked, and as long as one answer is read before the next is requested.
 */
async function readLine(): Promise<string> {
  const [line] = await once(relay.stdout!, "data");
  return line.toString();
}

/** The most memory that the relay has taken so far, in bytes. */
async function readPeakMemory(): Promise<number> {
  relay.stdin!.write("\n");
  return Number(await readLine());
}

async function connect(clientId: string): Promise<TestClient & { document: LiveDocument }> {
  const client = await TestClient.connect(port);
  client.send(hello(clientId));
  const { document } = await client.next("snapshot");
  return Object.assign(client, { document });
}

/** The same 32 KiB over and over: the relay reads and writes all of them, and this process has little to do. */
const CHUNK = Buffer.alloc(SECURE_ASSET_CHUNK_BYTES, "~").toString("base64");

async function upload(
  client: TestClient,
  clientId: string,
  assetId: string,
  byteLength: number,
): Promise<void> {
  // Each chunk is sent full, the last one too, so byteLength has to be a multiple of the chunk
  // size, as whole megabytes are.
  const chunkCount = countAssetChunks(byteLength);
  const envelope = { code: "123456", clientId, transferId: assetId };
  const file = { assetId, kind: "file", name: "film", mimeType: "video/mp4", byteLength };
  const chunks = { chunkBytes: SECURE_ASSET_CHUNK_BYTES, chunkCount };
  client.send({ type: "asset:upload:start", ...envelope, ...file, ...chunks });
  await client.next("asset:upload:ready");
  // From turn 8 on, an acknowledgement is awaited before the next chunk goes out, so no more than
  // 8 are open. With 10 chunks, turns 0 to 7 only send, 8 and 9 wait and send, and 10 to 17 only
  // wait, which makes 10 acknowledgements.
  for (let index = 0; index < chunkCount + WINDOW; index++) {
    if (index >= WINDOW) await client.next("asset:upload:ack");
    if (index < chunkCount)
      client.send({ type: "asset:upload:chunk", ...envelope, index, dataBase64: CHUNK });
  }
  client.send({ type: "asset:upload:finish", ...envelope });
  await client.next("asset:upload:complete");
}

/** Milliseconds that a download takes when every acknowledgement is that long on its way. */
async function timeDownload(
  client: TestClient,
  clientId: string,
  assetId: string,
  windowChunks: number,
  delayMs: number,
): Promise<number> {
  const envelope = { code: "123456", clientId, requestId: `load-${windowChunks}` };
  const start = performance.now();
  client.send({ type: "asset:download:start", ...envelope, assetId, acknowledgedChunks: true, windowChunks });
  const { transferId, chunkCount } = await client.next("asset:download:meta");
  for (let index = 0; index < chunkCount; index++) {
    await client.next("asset:download:chunk");
    const acknowledge = () =>
      client.send({ type: "asset:download:ack", ...envelope, transferId, nextIndex: index + 1 });
    // Not awaited, so that several acknowledgements can be on their way at once. For 3 MB, or 96
    // chunks, a window of 1 costs about 96 * 20 ms, or 1.9 s; a window of 8 needs about 12 such
    // delays, an eighth of that.
    setTimeout(acknowledge, delayMs);
  }
  await client.next("asset:download:complete");
  return performance.now() - start;
}

test("an upload of 500 MB doesn't go through the relay's memory", async () => {
  const client = await connect("sender");
  // A small upload first brings the peak up to what any upload costs. What the large one adds then
  // depends on its size, and up to 50 MB, a tenth of it, is allowed.
  await upload(client, "sender", "small", 10 * MEGABYTE);
  const before = await readPeakMemory();
  await upload(client, "sender", "large", 500 * MEGABYTE);
  const growth = (await readPeakMemory()) - before;
  const value = ratio("Memory for an upload of 500 MB, MB", growth / MEGABYTE, 500, 0.1);
  expect(value).toBeLessThanOrEqual(0.1);
});

test("on a slow way, chunks don't wait for each other", async () => {
  const client = await connect("reader");
  await upload(client, "reader", "short", 3 * MEGABYTE);
  const single = await timeDownload(client, "reader", "short", 1, 20);
  const windowed = await timeDownload(client, "reader", "short", WINDOW, 20);
  const value = ratio("A download with a window against one piece at a time, ms", windowed, single, 0.2);
  expect(value).toBeLessThanOrEqual(0.2);
});

/** Downloads one asset over and over, as fast as it comes. */
async function startDownloads(assetId: string): Promise<ChildProcess> {
  // Only the first 200 bytes of a message are turned into text, which keeps this client quick. It
  // says "ready" after 100 chunks, when the download is well under way. The hello is stringified
  // twice: once as the message, once as a literal in the script.
  const script = `
    import { WebSocket } from "ws";
    const socket = new WebSocket("ws://127.0.0.1:${port}/sync", { perMessageDeflate: false });
    const envelope = { code: "123456", clientId: "loader", requestId: "r" };
    const send = (message) => socket.send(JSON.stringify({ ...envelope, ...message }));
    const start = () =>
      send({ type: "asset:download:start", assetId: "${assetId}", acknowledgedChunks: true, windowChunks: ${WINDOW} });
    socket.once("open", () => socket.send(${JSON.stringify(JSON.stringify(hello("loader")))}));
    socket.once("message", start);
    let transferId, chunks = 0;
    socket.on("message", (data) => {
      const text = data.subarray(0, 200).toString();
      if (text.includes('"asset:download:meta"')) transferId = JSON.parse(data).transferId;
      if (text.includes('"asset:download:complete"')) start();
      if (!text.includes('"asset:download:chunk"')) return;
      send({ type: "asset:download:ack", transferId, nextIndex: Number(/"index":(\\d+)/.exec(text)[1]) + 1 });
      if (++chunks === 100) console.log("ready");
    });`;
  // A script given with -e resolves its imports from the working directory, so this has to be a
  // folder from which ws can be found.
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout!, "data");
  return child;
}

test("a keystroke gets past a large download", async () => {
  const typist = await connect("typist");
  const reader = await connect("watcher");
  await upload(typist, "typist", "film", 100 * MEGABYTE);
  let { document } = typist;
  // A press ends when the other client has the update, so the way through the relay is included.
  // The text stays at 1001 characters at most, or later presses would cost more than early ones.
  const press = async () => {
    const live = { ...document.live, text: `${document.live.text.slice(-1000)}a` };
    document = { ...document, live, active: live };
    typist.send({ type: "document:update", code: "123456", clientId: "typist", document });
    await reader.next("document:updated");
  };
  await measure(1, press, 500);
  const loader = await startDownloads("film");
  const idle: number[] = [];
  const busy: number[] = [];
  // In turns, so that both see the same machine.
  for (let round = 0; round < 20; round++)
    for (const [times, signal] of [
      [idle, "SIGSTOP"],
      [busy, "SIGCONT"],
    ] as const) {
      // A stopped loader acknowledges nothing, so the relay soon has no room left in the window
      // and the download stands still until SIGCONT.
      loader.kill(signal);
      times.push(...(await measure(50, press)));
    }
  loader.kill("SIGKILL");
  const value = ratio("A keystroke during a download, ms, p50", median(busy), median(idle), 2);
  expect(value).toBeLessThanOrEqual(2);
});
