import { afterAll, beforeAll, expect, test } from "vitest";
import { htmlPage, openShell, PAGE, type TestShell, windowOptions } from "./openShell.js";

let opened: TestShell;
beforeAll(async () => {
  opened = await openShell();
});
afterAll(() => opened.close());

test("a window shows a served page and gets answers to its requests", async () => {
  const { shell } = opened;
  shell.servePages(async ({ method, address }) => htmlPage(`<h1>${method} ${address}</h1>`));
  shell.handle("double", ({ address }, value) => `${address} ${Number(value) * 2}`);
  const window = shell.openWindow(windowOptions());
  await window.load(PAGE);
  expect(await window.evaluate("document.querySelector('h1').textContent")).toBe(`GET ${PAGE}`);
  expect(await window.evaluate("bridge.request('double', 21)")).toBe(`${PAGE} 42`);
});
