import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";

/**
 * Called once before all tests: gives them a temporary folder of their own, which is their home too: nothing reaches
 * the user's. It goes with everything in it, and with what still runs there, when this process has ended or was killed.
 */
export default function setUp(project: TestProject): void {
  if (!project.isRootProject()) return;
  // A short name: the path of a browser's socket further down may have 108 characters.
  const folder = mkdtempSync(join(tmpdir(), "test-"));
  const ofTestRunner = [project, ...project.vitest.projects].map(({ tmpDir }) => tmpDir);
  const remover = [join(import.meta.dirname, "removeLeftovers.mjs"), folder, ...ofTestRunner];
  spawn(process.execPath, remover, { stdio: ["pipe", "ignore", "ignore"], detached: true }).unref();
  process.env.HOME = process.env.TMPDIR = folder;
}
