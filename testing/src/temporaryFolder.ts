import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A folder of the test's own, removed by `remove`. */
export async function temporaryFolder(): Promise<{ path: string; remove(): Promise<void> }> {
  const path = await mkdtemp(join(tmpdir(), "vantorel-test-"));
  // What a test has killed may still be writing its last file there.
  return { path, remove: () => rm(path, { recursive: true, force: true, maxRetries: 5 }) };
}
