/**
 * What outlives a reload of the page, but not the window. The browser may refuse this storage; then each reload begins
 * anew.
 */
export function readSessionRecord(key: string): string | null {
  try {
    return sessionStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null removes the record. */
export function keepSessionRecord(key: string, text: string | null): void {
  try {
    if (text === null) sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, text);
  } catch {
    // As above.
  }
}
