/*
 * Plays the browser's side of its socket and checks what `handOver` sends and what it makes of the
 * answer: the request must arrive whole, and the answer SHUTDOWN must reject.
 */
import { symlink } from "node:fs/promises";
import { createServer } from "node:net";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { handOver } from "../src/browser/handOver.js";

test("a browser that reads to the end of a request gets it whole, and answers", async () => {
  const folder = await temporaryFolder();
  let request = "";
  // Keeps the socket writable after the request has ended, as the answer goes out only then.
  const browser = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on("data", (data) => {
      request += data;
    });
    socket.on("end", () => socket.end("SHUTDOWN"));
  });
  await new Promise<void>((done) => browser.listen(`${folder.path}/socket`, done));
  await symlink(`${folder.path}/socket`, `${folder.path}/SingletonSocket`);
  await expect(handOver(folder.path, ["--app=x"])).rejects.toThrow("The browser has ended.");
  expect(request).toBe("START\0/\0\0--app=x");
  browser.close();
  await folder.remove();
});
