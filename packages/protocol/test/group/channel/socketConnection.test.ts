/*
 * Puts a connection on a made-up socket and drives it by calling the socket's own callbacks, so
 * that parsing, the handing on to handlers, sending and closing are seen without a network. The
 * connection has to get along with handlers and with an error callback that throw. Apart from
 * that, a table checks what four times tell of another computer's clock.
 */
import { expect, test } from "vitest";
import {
  type GroupSocket,
  groupPeerClockSample,
  socketConnection,
} from "../../../src/group/channel/index.js";
import type { SecureReconnectProfile } from "../../../src/v2/transport/reconnectProfile.js";

test("a handler that fails keeps nothing from the others, and is told of once", async () => {
  const heard: unknown[] = [];
  const errors: string[] = [];
  let readyState = 1;
  const socket = {
    get readyState() {
      return readyState;
    },
    transport: "lan",
    onmessage: null,
    onclose: () => heard.push("former"),
    send() {
      if (readyState !== 1) throw new Error("secure_socket_not_open");
    },
    close() {},
  } as unknown as { -readonly [Key in keyof GroupSocket]: GroupSocket[Key] };
  // The callback for errors throws as well, and the last handler must still get the value.
  const link = socketConnection(socket, { remoteDeviceId: "pc" } as SecureReconnectProfile, (error) => {
    errors.push(error.message);
    throw error;
  });
  for (const message of ["first", "second"])
    link.onMessage(() => {
      throw new Error(message);
    });
  const stop = link.onMessage((value) => heard.push(value));
  link.onClose(() => heard.push("closed"));

  const receive = (data: string) => socket.onmessage?.({ data } as never);
  receive("no JSON");
  receive("1");
  stop();
  receive("2");
  // Both failing handlers throw for 1 and for 2, yet each value is reported once, with the first
  // error. The text that is no JSON reaches no handler and isn't reported; 2 comes after stop().
  expect([heard, errors]).toEqual([[1], ["first", "first"]]);

  await link.send({});
  readyState = 3;
  socket.onclose?.({} as never);
  expect(heard).toEqual([1, "closed", "former"]);
  expect(link.isOpen).toBe(false);
  await expect(link.send({})).rejects.toThrow("secure_socket_not_open");
});

// The first row gives ((2050 - 0) + (2150 - 200)) / 2 = 2000.
test.each<[string, unknown[], number | undefined]>([
  ["a clock that is ahead", [0, 2050, 2150, 200], 2000],
  ["a long way", [0, 0, 0, 5001], undefined],
  ["a long wait", [0, 0, 30_001, 30_001], undefined],
  ["an answer before the question", [0, 10, 9, 20], undefined],
  ["no times", [0, undefined, undefined, 20], undefined],
])("what is learned of another clock from %s", (_, [sent, received, answered, arrived], offset) => {
  expect(groupPeerClockSample(sent, received, answered, arrived)?.offsetMs).toBe(offset);
});
