/*
 * Builds the application once into a temporary folder, then times whole runs of it and of a bare
 * browser that dumps the built page. The test holds the ratio of the two medians to at most 4. The
 * folder also takes the browser's profile, and goes when the tests end.
 */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { chromiumPath, measure, median, ratio, temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildApplication } from "../test/support/application.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeAll(async () => {
  folder = await temporaryFolder();
  await buildApplication(folder.path);
});
afterAll(() => folder.remove());

/**
 * The promise rejects on a non-zero exit code, so a crashed run doesn't look like a quick one.
 */
const run = promisify(execFile);

test("the application from its start over the first page to its end, against the browser alone", async () => {
  const env = { ...process.env, NUVREL_SMOKE_TEST: "1" };
  const own = await measure(
    5,
    () => run(process.execPath, [join(folder.path, "desktop/main.js")], { env }),
    1,
  );
  const page = join(folder.path, "renderer/index.html");
  const flags = ["--headless=new", "--no-sandbox", `--user-data-dir=${folder.path}/profile`, "--dump-dom"];
  const bare = await measure(5, () => run(chromiumPath(), [...flags, `file://${page}`]), 1);
  expect(ratio("a whole run, ms", median(own), median(bare), 4)).toBeLessThanOrEqual(4);
});
