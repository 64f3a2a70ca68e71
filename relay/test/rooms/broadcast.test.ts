import { expect, test, vi } from "vitest";
import { broadcast } from "../../src/rooms/broadcast.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import type { RoomConnection } from "../../src/rooms/room.js";

test("a client that reads nothing is cut off before it fills the memory; the others get one and the same text", () => {
  const room = createRoom("123456", [], 1);
  const connect = (clientId: string, socket: object) => {
    const known = { readyState: 1, bufferedAmount: 0, send: vi.fn(), terminate: vi.fn(), ...socket };
    room.clients.set(clientId, { socket: known } as unknown as RoomConnection);
    return known;
  };
  const [first, second] = [connect("first", {}), connect("second", {})];
  const stuck = connect("stuck", { bufferedAmount: 2 ** 27 });
  const closing = connect("closing", { readyState: 2 });
  broadcast(room, { type: "peers:updated", peers: [] });
  expect(stuck.terminate).toHaveBeenCalledOnce();
  expect([stuck, closing].flatMap((socket) => socket.send.mock.calls)).toEqual([]);
  const [text] = first.send.mock.calls[0]!;
  expect(text.toString()).toBe('{"type":"peers:updated","peers":[]}');
  expect(second.send.mock.calls[0]![0]).toBe(text);
});
