/*
 * Starts a relay, joins a client, and fills a room with notes of a million characters each until
 * pins and history run against the size limit of a message. The helper `submit` sends a whole
 * board and gives back the last message that came for it, so refusals and updates are read the
 * same way. A second client then connects, to show how a snapshot shares its space between the
 * board and the history.
 */
import type { LiveDocument, RelayMessage } from "@vantorel/protocol";
import { afterEach, beforeEach, expect, test } from "vitest";
import { historyEntry } from "../../../packages/protocol/test/document/samples.js";
import { note } from "../../../packages/protocol/test/note/samples.js";
import { DEFAULT_WEBSOCKET_MAX_PAYLOAD_BYTES } from "../../src/model/options.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../support/relay.js";

const TEXT = "x".repeat(1_000_000);

let relay: TestRelay;
let client: TestClient & { document: LiveDocument };
beforeEach(async () => {
  relay = await startRelay();
  client = await relay.join("one");
});
afterEach(() => relay.close());

/**
 * Changes `client.document` only when the relay took the board. After a refusal the next call
 * therefore builds on the last accepted document, not on the refused one.
 */
async function submit(pins: LiveDocument["pins"]): Promise<RelayMessage | undefined> {
  const document = { ...client.document, pins };
  client.send({ type: "document:update", code: "123456", clientId: "one", document });
  await client.settle();
  // Takes the newest message off the list. What came before it stays there, which the test uses to
  // look at the message before an error.
  const answer = client.received.pop();
  if (answer?.type === "document:updated") client.document = answer.document;
  return answer;
}
const pinsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => note({ id: `pin-${index}`, text: TEXT }));

test("a room never outgrows the messages that tell of it", async () => {
  expect((await submit(pinsOf(15)))?.type).toBe("document:updated");
  expect(await submit([...pinsOf(15), note({ id: "more", text: TEXT })])).toMatchObject({
    type: "error",
    message: "The pin board is full. What found no place there is in its history.",
  });
  // The sixteenth note isn't lost: the history update came just before the error, so it is now the
  // last one left.
  expect(client.received.pop()).toMatchObject({
    type: "history:updated",
    autoDeletedNotes: [{ note: { text: TEXT } }],
  });
  expect((await submit(pinsOf(12)))?.type).toBe("document:updated");
  // With the note that found no place on the board, these nine make ten history entries.
  for (let time = 1; time <= 9; time++) {
    const entry = historyEntry(`entry-${time}`, time, note({ id: `old-${time}`, text: TEXT }));
    client.send({ type: "history:archive", code: "123456", clientId: "one", entry });
  }
  await client.settle();

  const other = await relay.connect();
  other.send(hello("two"));
  const snapshot = await other.next("snapshot");
  expect(JSON.stringify(snapshot).length).toBeLessThan(DEFAULT_WEBSOCKET_MAX_PAYLOAD_BYTES);
  // Newest first: the refused note, deleted at the real time, then the entries of times 9 and 8.
  // Twelve pins and three entries are fifteen big texts, as many as the board alone could hold
  // before.
  expect(snapshot.autoDeletedNotes.map(({ deletedAt }) => deletedAt)).toEqual([expect.any(Number), 9, 8]);
  // A full board leaves no space for the rest.
  expect((await other.next("history:updated")).autoDeletedNotes).toHaveLength(10);
});
