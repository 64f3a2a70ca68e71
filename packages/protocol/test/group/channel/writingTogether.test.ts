import { expect, test } from "vitest";
import { createDesktops, type Desktop } from "./support/desktop.js";
import { settle } from "./support/links.js";

test("two people who type at once in one note have every letter of both, in one text, once", async () => {
  const [one, two] = createDesktops(2, "Milk") as [Desktop, Desktop];
  one.connect(two);
  await settle();
  for (let index = 0; index < 5; index++) {
    const both = [
      one.typeLive((text) => `${text}${"abcde"[index]}`),
      two.typeLive((text) => `${"vwxyz"[index]}${text}`),
    ];
    await Promise.all(both);
    if (index % 2) await settle();
  }
  await settle(10);
  expect(one.text).toBe(two.text);
  expect([...one.text].sort().join("")).toBe([..."Milkabcdevwxyz"].sort().join(""));
});
