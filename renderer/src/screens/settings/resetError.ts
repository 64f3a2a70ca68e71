import { useEffect } from "react";
import { keepSessionRecord, readSessionRecord } from "../../storage/sessionRecord.js";
import { RESET_ERROR_KEY } from "../../storage/storageKeys.js";

/**
 * A computer leaves its group before it erases its data. Where the reset fails then, the page is loaded anew, and its user
 * still has to read why.
 */
export function useLastingError(error: string | null): void {
  useEffect(() => {
    if (error === null) return;
    keepSessionRecord(RESET_ERROR_KEY, error);
    return () => keepSessionRecord(RESET_ERROR_KEY, null); // a page that is loaded anew doesn't come here
  }, [error]);
}

/** What the page before this one had no time to tell. */
export function takeResetError(): string | null {
  const error = readSessionRecord(RESET_ERROR_KEY);
  keepSessionRecord(RESET_ERROR_KEY, null);
  return error;
}
