import { isRecord, isValidLiveDocument, SerialQueue } from "@vantorel/protocol";
import type { CheckpointFiles } from "./checkpointFiles.js";
import type { RoomContent } from "./roomContent.js";

const ENDING = ".unshared.json";

/**
 * The room may have what its group has no place for. Then this remembers the content from which the two went apart, so
 * that the room's own changes can be told from the group's; also over a restart.
 */
export class KeptChanges {
  readonly #files: CheckpointFiles;
  readonly #roomCode: string;
  readonly #writes = new SerialQueue();
  /** Undefined while both have the same, null when it isn't known from where they went apart. */
  base: RoomContent | null | undefined;

  constructor(files: CheckpointFiles, roomCode: string) {
    this.#files = files;
    this.#roomCode = roomCode;
  }

  async load(): Promise<void> {
    // A damaged record is as good as none: the room is there, and nothing of it counts as deleted.
    const record = await this.#files.read(ENDING).catch(() => ({ roomCode: this.#roomCode }));
    if (!isRecord(record) || record.roomCode !== this.#roomCode) return;
    const { document, history, deletedPinIds } = Object(record.base) as Partial<RoomContent>;
    const isWhole = isValidLiveDocument(document) && Array.isArray(history) && Array.isArray(deletedPinIds);
    this.base = isWhole ? { document, history, deletedPinIds } : null;
  }

  /** Call it when the room has the changes. On a full disk they are remembered until the end of the process. */
  async keep(base: RoomContent): Promise<void> {
    this.base = base;
    const { document, history, deletedPinIds } = base;
    const record = {
      version: 1,
      roomCode: this.#roomCode,
      base: { document, history, deletedPinIds },
    };
    await this.#writes.run(() => this.#files.write(record, ENDING)).catch(() => {});
  }

  async forget(): Promise<void> {
    if (this.base === undefined) return;
    this.base = undefined;
    await this.#writes.run(() => this.#files.remove(ENDING)).catch(() => {});
  }

  /** Resolves when the disk has what was remembered last. */
  settled = (): Promise<void> => this.#writes.settled();
}
