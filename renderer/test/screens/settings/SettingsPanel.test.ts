/*
 * Drives the settings page in a browser and checks what is shown, where the focus goes and what
 * reaches local storage. One server and one page serve all the tests, so they depend on the reload
 * before each. That reload renews the page but not the size of its window, which is why tests that
 * measure positions set the size themselves.
 */
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { serveRenderer } from "../../pages/browser.js";

let pages: PageServer;
let page: Page;
beforeAll(async () => {
  pages = await serveRenderer("test/pages/settings.html");
  page = await pages.open();
});
afterAll(() => pages.close());
beforeEach(async () => {
  await page.reload();
  // A finished reload doesn't mean that the panel is there; its taking the focus does, and only
  // then may a test click or press keys.
  await page.waitForFunction(() => document.activeElement?.ariaLabel === "Settings");
});

/**
 * Runs inside the page, where the storage is. A missing entry becomes the text "null" and so is
 * read as null, not as an error.
 */
const stored = () =>
  page.evaluate(() => JSON.parse(localStorage.getItem("nuvrel.desktopPreferences.v1") ?? "null"));

it("keeps the name that was typed when its field is left, and none that Escape gave up", async () => {
  await page.getByText("This device", { exact: true }).click();
  const field = page.getByLabel("Device name");
  await field.fill("Attic");
  // Typing alone stores nothing; Enter does.
  expect(await stored()).toBeNull();
  await field.press("Enter");
  expect(await stored()).toMatchObject({ schemaVersion: 1, deviceName: "Attic", deviceNameCustomized: true });

  await field.fill("Cellar");
  await field.press("Escape");
  // The attribute counts by being there, even when empty, hence the comparison with null. The
  // panel is still inert, so this Escape gave up the name and didn't lead back to the panel as
  // well.
  expect(await page.getByLabel("Settings", { exact: true }).getAttribute("inert")).not.toBeNull();
  expect(await stored()).toMatchObject({ deviceName: "Attic" });
});

it("switches and choices show what they were set to", async () => {
  const spelling = page.getByRole("switch", { name: "Spelling & autocorrect" });
  await spelling.click();
  expect(await spelling.getAttribute("aria-checked")).toBe("false");
  expect(await stored()).toMatchObject({ spellCheck: false });
  await page.getByText("Auto-delete", { exact: true }).click();
  await page.getByLabel("Set auto-delete to 1 minute").click();
  // Read from the row's own summary, so the choice shows there and not only among the options.
  expect(await page.locator("summary", { hasText: "Auto-delete" }).innerText()).toContain("1min");
});

it("shows what a row holds that opens at the lower edge of the window", async () => {
  await page.setViewportSize({ width: 484, height: 638 });
  await page.getByText("Local data & reset").click();
  const findLowerEdge = async () => {
    const { y, height } = (await page.getByText("Reset app").boundingBox())!;
    return y + height;
  };
  // Asked repeatedly, because the row may not have reached its final place right after the click.
  // 638 is the height set above.
  await expect.poll(findLowerEdge).toBeLessThan(638);
});

it("what is wrong is said without moving or covering anything", async () => {
  await page.setViewportSize({ width: 484, height: 638 });
  const first = page.getByRole("button", { name: "Back" });
  const before = (await first.boundingBox())!;
  await page.evaluate(() =>
    window.showTrouble(
      "Storage is full. Keep Vantorel open until it’s connected, or your latest changes will be lost.",
    ),
  );
  const { y, height } = (await page.getByRole("alert").boundingBox())!;
  expect(await first.boundingBox()).toEqual(before);
  // The message has to end at or above the upper edge of the Back button, which itself must not
  // have moved.
  expect(y + height).toBeLessThanOrEqual(before.y);
});

it("erases only after a second yes, and says why it couldn't", async () => {
  await page.evaluate(() => {
    // Made inside the page, because a function can't be handed over to it as an argument.
    const resetApp = () => Promise.reject(new Error("Wait for Vantorel to finish opening, then try again."));
    Object.assign(globalThis, { nuvrelDesktopSettings: { resetApp } });
  });
  await page.getByText("Local data & reset").click();
  await page.getByText("Reset app").click();
  const focused = () => page.evaluate(() => document.activeElement!.textContent);
  // The focus starts on Cancel, so an Enter pressed too early doesn't erase anything.
  expect(await focused()).toBe("Cancel");
  await page.keyboard.press("Escape");
  // Escape gives the focus back to the button that asked, so the Enter below opens the question
  // again.
  expect(await focused()).toBe("Reset app");
  await page.keyboard.press("Enter");
  await page.getByText("Erase and reset").click();
  expect(await page.getByRole("alert").innerText()).toBe("Vantorel is still loading. Try again shortly.");
  // After a failure the button has to work again, or there would be no second try without leaving
  // the question.
  expect(await page.getByText("Erase and reset").isEnabled()).toBe(true);
});

it("a message keeps the focus until it is closed, and gives it back", async () => {
  await page.getByLabel("Back to live pin").click();
  // The label comes first, and the text is used only for an element that has none.
  const focused = () =>
    page.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
  const seen: (string | null)[] = [];
  // Four presses for three stops: the fourth shows that the focus goes round to the first and
  // doesn't leave the message.
  for (let count = 0; count < 4; count++) {
    await page.keyboard.press("Tab");
    seen.push(await focused());
  }
  expect(seen).toEqual(["Manage devices", "Not now", "Close device limit message", "Manage devices"]);
  await page.keyboard.press("Shift+Tab");
  expect(await focused()).toBe("Close device limit message");
});
