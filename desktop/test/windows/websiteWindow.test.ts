/*
 * Checks which addresses a website window shows itself, which it passes to the system's browser
 * and which it refuses outright. Each window test builds its own window over a fake shell and
 * calls the captured options as the shell would. The fakes record what was loaded and what was
 * opened outside, so a refusal shows as an address in neither list.
 */
import { expect, test } from "vitest";
import { createWebsiteWindow, isExternalWebsiteLink } from "../../src/windows/websiteWindow.js";
import { createFakeShell, FakeWindow } from "../support/fakeShell.js";

const SITE = "https://vantorel.example";

function open(address = `${SITE}/support`) {
  const { shell, windows, opened } = createFakeShell();
  createWebsiteWindow(address, new FakeWindow({ bounds: { width: 1, height: 1 } }), shell);
  const [window] = windows as [FakeWindow];
  return { window, opened, options: window.options as Required<typeof window.options> };
}

test("a website window stays on the website and hands other links to the system's browser", () => {
  const { window, opened, options } = open();
  // The second argument tells whether the navigation is a redirect. Of the three addresses below,
  // just the https one reaches `opened`; the http and mailto ones are refused without being handed
  // on.
  expect(options.mayNavigate(`${SITE}/terms`, false)).toBe(true);
  for (const address of [
    "https://other.example/a",
    "http://vantorel.example/",
    "mailto:someone@other.example",
  ])
    expect(options.mayNavigate(address, false)).toBe(false);
  // The same host that was handed over above is now merely refused, because the page was
  // redirected there: `opened` gains no entry.
  expect(options.mayNavigate("https://other.example/redirected", true)).toBe(false);
  options.openRequested("mailto:Support@Vantorel.example?subject=Help");
  expect(opened).toEqual(["https://other.example/a", "mailto:Support@Vantorel.example?subject=Help"]);
  // A requested address of the website replaces the page in this window and leaves `opened` as it
  // was.
  options.openRequested(`${SITE}/privacy`);
  expect(window.loaded).toEqual([`${SITE}/support`, `${SITE}/privacy`]);
});

test("a page that can't be loaded offers to try again, and so does the menu", () => {
  const { window, options } = open();
  const fail = (address: string, code = -105, mainFrame = true) =>
    window.events.emit("load-failed", { code, text: "", address, mainFrame });
  fail(`${SITE}/frame`, -105, false);
  // Failures of a subframe and those with code -3 must leave the page alone, so the count of
  // loaded addresses stays at 1.
  fail(`${SITE}/aborted`, -3);
  expect(window.loaded).toHaveLength(1);
  fail(`${SITE}/a?b="<&`);
  const page = decodeURIComponent(window.loaded.at(-1)!);
  expect(page).toMatch(/^data:text\/html;charset=utf-8,/);
  // The failed address holds a quote, `<` and `&`; unescaped, they could end the attribute and add
  // markup to the error page.
  expect(page).toContain(`href="${SITE}/a?b=&quot;&lt;&amp;"`);
  // Reload goes to the address that failed, not to the data page that is showing by then.
  options.menu.find(({ label }) => label === "Reload")!.run();
  expect(window.loaded.at(-1)).toBe(`${SITE}/a?b="<&`);
});

test("no other address gets a website window", () => {
  for (const address of [
    "http://vantorel.example",
    "https://other.example",
    "mailto:support@vantorel.example",
  ])
    expect(() => open(address)).toThrow("Invalid Vantorel website URL.");
});

test.each([
  ["https://other.example", true],
  ["https://other.example:8443", false],
  ["https://user@other.example", false],
  ["http://other.example", false],
  ["file:///etc/passwd", false],
  ["nothing", false],
  [null, false],
])("%s may be handed to other programs: %s", (address, allowed) => {
  expect(isExternalWebsiteLink(address)).toBe(allowed);
});
