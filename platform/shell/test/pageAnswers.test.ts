/*
 * Checks that `PageAnswers` reads a page and the files it names ahead of the browser's requests,
 * and uses each such reading for one answer only.
 */
import { expect, test } from "vitest";
import { PageAnswers } from "../src/pageAnswers.js";

test("the first page and what it names are answered from what was read ahead, but only once, as files change", async () => {
  const page = "example://app/index.html";
  const files: Record<string, string> = {
    [page]:
      '<link rel="stylesheet" crossorigin href="./look.css"><script type="module" src="/main.js"></script>',
    "example://app/look.css": "body {}",
    "example://app/main.js": "run(“ü”)",
  };
  const answers = new PageAnswers();
  const asked: string[] = [];
  answers.serve(async ({ address }) => {
    asked.push(address);
    return new Response(files[address]);
  }, page);
  // The page, its stylesheet and its script, all asked for before any call of `answer`.
  await expect.poll(() => asked).toHaveLength(3);

  // The body is base64 text: the inner step turns it into a string, the outer one decodes it.
  const read = async (address: string) =>
    Buffer.from(
      Buffer.from((await answers.answer({ method: "GET", address })).body).toString(),
      "base64",
    ).toString();
  for (const [address, text] of Object.entries(files)) expect(await read(address)).toBe(text);
  // Still three, so the round above was answered from memory; the next read must see the changed
  // file.
  expect(asked).toHaveLength(3);
  files["example://app/main.js"] = "run(2)";
  expect(await read("example://app/main.js")).toBe("run(2)");
});
