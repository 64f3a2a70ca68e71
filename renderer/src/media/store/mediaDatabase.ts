import { MEDIA_DATABASE, MEDIA_STORE } from "../../storage/storageKeys.js";
import { mediaKey } from "../mediaKeys.js";

/** The pictures and files that both windows keep on this computer. */
export class MediaDatabase {
  #opened: Promise<IDBDatabase> | null = null;
  readonly #writes = new Set<Promise<unknown>>();

  constructor(private readonly factory: IDBFactory | undefined) {}

  /** Opens it once. A failure stays for as long as the window does. */
  openMediaDatabase(): Promise<IDBDatabase> {
    this.#opened ??= new Promise<IDBDatabase>((resolve, reject) => {
      const fail = (error?: DOMException | null) =>
        reject(error ?? new Error("Could not open local media storage."));
      if (!this.factory) return fail();
      const request = this.factory.open(MEDIA_DATABASE, 1);
      request.onupgradeneeded = () => {
        const { result: database } = request;
        if (!database.objectStoreNames.contains(MEDIA_STORE)) database.createObjectStore(MEDIA_STORE);
      };
      request.onsuccess = () => {
        const { result: database } = request;
        const forget = () => {
          this.#opened = null;
        };
        // The browser may close it by itself; and whoever erases the data waits for this window otherwise.
        database.onclose = forget;
        database.onversionchange = () => {
          forget();
          database.close();
        };
        resolve(database);
      };
      request.onerror = () => fail(request.error);
    });
    return this.#opened;
  }

  async readStoredMediaBlob(code: string, assetId: string): Promise<Blob | null> {
    const value = await this.#run(
      "readonly",
      "Could not read local media storage.",
      (store) => store.get(mediaKey(code, assetId)) as IDBRequest<unknown>,
    );
    return value instanceof Blob ? value : null;
  }

  readStoredMediaBlobSafely(code: string, assetId: string): Promise<Blob | null> {
    return this.readStoredMediaBlob(code, assetId).catch(() => null);
  }

  /** Whether something lies there, without reading it. */
  async isStored(code: string, assetId: string): Promise<boolean> {
    const message = "Could not read local media storage.";
    const count = this.#run("readonly", message, (store) => store.count(mediaKey(code, assetId)));
    return (await count.catch(() => 0)) > 0;
  }

  /** The ids of all assets that lie there for that room. */
  async listStored(code: string): Promise<string[]> {
    const message = "Could not read local media storage.";
    const keys = await this.#run("readonly", message, (store) => store.getAllKeys());
    const start = mediaKey(code, "");
    return keys.map(String).flatMap((key) => (key.startsWith(start) ? key.slice(start.length) : []));
  }

  async putStoredMediaBlob(code: string, assetId: string, blob: Blob): Promise<void> {
    await this.#run("readwrite", CANT_WRITE, (store) => store.put(blob, mediaKey(code, assetId)));
  }

  /** Whether the blob lies there now. */
  putStoredMediaBlobSafely(code: string, assetId: string, blob: Blob): Promise<boolean> {
    return this.putStoredMediaBlob(code, assetId, blob).then(
      () => true,
      () => false,
    );
  }

  /** Whether it was stored: false when there was something already. */
  async addMediaBlobIfAbsent(code: string, assetId: string, blob: Blob): Promise<boolean> {
    const key = mediaKey(code, assetId);
    let isAdded = false;
    await this.#run("readwrite", CANT_WRITE, (store) => {
      const request = store.count(key);
      request.onsuccess = () => {
        if (request.result > 0) return;
        store.add(blob, key);
        isAdded = true;
      };
      return request;
    });
    return isAdded;
  }

  async deleteStoredMediaBlob(code: string, assetId: string): Promise<void> {
    const message = "Could not delete local media storage.";
    await this.#run("readwrite", message, (store) => store.delete(mediaKey(code, assetId)));
  }

  /** Resolves when nothing is being written any more. */
  async finishWriting(): Promise<void> {
    await Promise.allSettled(this.#writes);
  }

  /** One transaction; resolves when it is complete, with what the request gave. */
  async #run<Result>(
    mode: IDBTransactionMode,
    ...request: [failure: string, operate: (store: IDBObjectStore) => IDBRequest<Result>]
  ): Promise<Result> {
    const running = this.#transact(mode, ...request);
    if (mode === "readwrite") this.#writes.add(running);
    try {
      return await running;
    } finally {
      this.#writes.delete(running);
    }
  }

  async #transact<Result>(
    mode: IDBTransactionMode,
    failure: string,
    operate: (store: IDBObjectStore) => IDBRequest<Result>,
  ): Promise<Result> {
    const database = await this.openMediaDatabase();
    return new Promise((resolve, reject) => {
      const transaction = database.transaction(MEDIA_STORE, mode);
      const fail = () => reject(new Error(failure, { cause: transaction.error }));
      transaction.onerror = fail;
      transaction.onabort = fail;
      const request = operate(transaction.objectStore(MEDIA_STORE));
      transaction.oncomplete = () => resolve(request.result);
    });
  }
}

const CANT_WRITE = "Could not write local media storage.";
