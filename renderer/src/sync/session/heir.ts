import type { WindowStorage } from "../../storage/windowStorage.js";
import { connect } from "./connecting.js";
import type { SessionContext } from "./context.js";
import { createContext } from "./createContext.js";
import type { WindowName } from "./environment.js";

/** All that a page has stored is known to the others by then. */
const STORED_WITHIN_MS = 1000;

/** What hasn't come to an end by then begins anew. */
const MAX_ATTEMPT_MS = 10_000;

/** What is done in the name of a window that is gone. */
export interface Inheritance {
  isFinished(): boolean;
  disconnect(): void;
}

/** Finishes what the other window couldn't any more. */
export interface Heir {
  /** Called again and again, with what begins the work if there is any. */
  look(begin: (() => Inheritance) | null): void;
  stop(): void;
}

/** Works only while the other window has no page. */
export function createHeir({ environment }: SessionContext, other: WindowName): Heir {
  const { clock } = environment;
  let release: (() => void) | null = null;
  let grantedAt: number | null = null;
  let inheritance: Inheritance | null = null;

  function stop(): void {
    inheritance?.disconnect();
    release?.();
    release = null;
    grantedAt = null;
    inheritance = null;
  }

  return {
    look(begin) {
      if (inheritance) {
        if (inheritance.isFinished() || clock.now() - grantedAt! > MAX_ATTEMPT_MS) stop();
        return;
      }
      // Where the other window lives, nobody else may speak for it. It may have been closed meanwhile: hence another try.
      if (release && grantedAt === null) stop();
      if (!begin) stop();
      else if (!release)
        release = environment.speakAs(
          other,
          "try",
          () => {
            grantedAt = clock.now();
          },
          stop,
        );
      else if (clock.now() - grantedAt! >= STORED_WITHIN_MS) inheritance = begin();
    },
    stop,
  };
}

/** A connection in the other window's name, which sends what that has left. */
export function connectAsOther({ environment, window }: SessionContext): {
  other: SessionContext;
  disconnect: () => void;
} {
  const other = createContext(
    { roomCode: window.code, auxiliary: !window.isBoard },
    {
      ...environment,
      storage: createInheritedStorage(environment.storage),
      // Transfers stay on this window's own connection.
      attachments: {
        registerSecureAttachmentConnection: () => () => {},
        routeSecureAssetMessage: () => false,
        ensureAttachmentsReplicated() {},
        finishKeeping: async () => {},
        isSending: false,
      },
      relocation: undefined,
      reopen() {},
    },
  );
  // Nobody sees it: it doesn't begin anew, invites nobody, and stays in its room.
  other.isNew = false;
  other.isClosing = true;
  return { other, disconnect: connect(other) };
}

/**
 * The records are the other window's own, should it be opened again meanwhile: what it has written since stays, and what it may
 * still name.
 */
function createInheritedStorage(storage: WindowStorage): WindowStorage {
  const known = new Map<string, string | null>();
  return {
    getItem(key) {
      const text = storage.getItem(key);
      if (!known.has(key)) known.set(key, text);
      return text;
    },
    setItem(key, text) {
      if (known.has(key) && storage.getItem(key) !== known.get(key)) return;
      storage.setItem(key, text);
      known.set(key, text);
    },
    removeItem() {},
    key: (index) => storage.key(index),
    get length() {
      return storage.length;
    },
  };
}
