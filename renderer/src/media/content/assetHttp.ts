/*
 * Forms the address and headers for plain HTTP requests to the relay, and sends a blob by PUT
 * while its progress goes into the shared registry. An answer with any status resolves, so the
 * caller has to judge the status itself.
 */
import type { MediaAccess } from "../mediaAccess.js";
import type { TransferProgressRegistry } from "../transfers/transferProgress.js";

export interface HttpAnswer {
  readonly status: number;
  readonly body: string;
  readonly contentType: string;
}

/** The relay's address for an asset. It answers there in development only. */
export function mediaAssetUrl(code: string, assetId: string, relayUrl: string): string {
  const { protocol, host } = new URL(relayUrl);
  const scheme = protocol === "wss:" ? "https:" : "http:";
  return `${scheme}//${host}/api/assets/${encodeURIComponent(assetId)}?code=${encodeURIComponent(code)}`;
}

/**
 * Without a token not even the client id is sent.
 */
export const mediaAuthHeaders = ({ clientId, assetToken }: MediaAccess): Record<string, string> =>
  assetToken ? { "X-Nuvrel-Client-Id": clientId, "X-Nuvrel-Asset-Token": assetToken } : {};

/** One request, with its progress. Fails only when there is no answer. */
export function putMediaWithProgress(
  progress: TransferProgressRegistry,
  address: string,
  headers: Record<string, string>,
  blob: Blob,
  assetId: string,
): Promise<HttpAnswer> {
  const transferKey = `http-upload:${assetId}`;
  const report = (done: number, isFinished?: boolean) =>
    progress.reportTransferProgress(assetId, transferKey, done, blob.size, isFinished);
  const clear = () => progress.clearTransferProgress(assetId, transferKey);
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open("PUT", address);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = ({ loaded }) => report(loaded);
    request.onload = () => {
      const { status, responseText: body } = request;
      // Only a 2xx answer leaves the transfer finished at its full size; any other status removes
      // its entry.
      if (status >= 200 && status < 300) report(blob.size, true);
      else clear();
      resolve({ status, body, contentType: request.getResponseHeader("Content-Type") ?? "text/plain" });
    };
    request.onerror = () => {
      clear();
      reject(new Error("The media upload connection closed."));
    };
    // Makes the transfer visible before the first progress event.
    report(0);
    request.send(blob);
  });
}
