/*
 * Writes an asset's content and its matching metadata straight to disk, so that tests can begin
 * with a stored asset without running an upload.
 */
import { createHash } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { getAssetPaths, type StoredAssetMetadata } from "../../src/assets/storedAsset.js";

/** Puts an asset into a room's folder as a finished upload leaves it. */
export async function storeAsset(
  directory: string,
  roomCode: string,
  assetId: string,
  content: string,
): Promise<StoredAssetMetadata> {
  const folder = join(directory, roomCode);
  await mkdir(folder, { recursive: true });
  // Size and digest come from the content itself, so the two files agree. The size counts bytes,
  // not letters: "é" gives 2.
  const metadata: StoredAssetMetadata = {
    version: 1,
    assetId,
    kind: "file",
    name: `${assetId}.txt`,
    mimeType: "text/plain",
    size: Buffer.byteLength(content),
    sha256: createHash("sha256").update(content).digest("hex"),
    createdAt: 1,
  };
  const paths = getAssetPaths(folder, assetId);
  await writeFile(paths.asset, content);
  await writeFile(paths.metadata, JSON.stringify(metadata));
  return metadata;
}
