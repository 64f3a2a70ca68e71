/*
 * Prepares what the test computers share: the built application and its driver go into the folder,
 * while the page script is returned as text.
 */
import { join } from "node:path";
import { bundle, bundleForPage } from "@vantorel/testing/bundle";
import { buildApplication } from "./application.js";
import type { Program } from "./computer.js";

export async function buildProgram(folder: string): Promise<Program> {
  const [user] = await Promise.all([
    bundleForPage(join(import.meta.dirname, "page/computerUser.ts"), "user"),
    buildApplication(folder),
    bundle(join(import.meta.dirname, "drivenApplication.ts"), "application", folder),
  ]);
  return { folder, user };
}
