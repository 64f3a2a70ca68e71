import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";

/** Tells the operating system that a file came from outside, so that it warns before running it. */
export async function markDownloadedFile(pathname: string, platform = process.platform): Promise<void> {
  if (platform === "win32") await writeFile(`${pathname}:Zone.Identifier`, "[ZoneTransfer]\r\nZoneId=3\r\n"); // 3: the Internet
  if (platform === "darwin") {
    const seconds = Math.floor(Date.now() / 1000).toString(16);
    const value = `0081;${seconds};Vantorel;`;
    await promisify(execFile)("/usr/bin/xattr", ["-w", "com.apple.quarantine", value, pathname]);
  }
}
