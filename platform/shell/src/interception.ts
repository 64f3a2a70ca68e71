import type { DevTools } from "./browser/devTools.js";
import { networkError } from "./browser/networkError.js";
import type { PausedRequest } from "./browser/protocol.js";
import { PAGE_ORIGIN, toApplication } from "./pageAddress.js";
import { encodeResponse, type PageAnswer } from "./pageAnswers.js";
import type { ChromiumWindow } from "./windows/chromiumWindow.js";

const SYNC_PATH = "/.sync/";

export interface InterceptionOptions {
  /** The window whose main frame this is; null for every other frame. */
  windowOf(frameId: string): ChromiumWindow | null;
  servePage(request: { method: string; address: string }): Promise<PageAnswer>;
  /** Answers a synchronous channel; `window` is null for a frame that is no window's main frame. */
  answerSync(window: ChromiumWindow | null, channel: string): Promise<unknown>;
}

/**
 * Decides about every request of the browser: the pages of the application are answered here, since no server
 * has them, and no main frame goes where its window may not. Each paused request gets exactly one answer;
 * without one its page would hang.
 */
export function interceptRequests(devTools: DevTools, options: InterceptionOptions): void {
  const answer = (method: string, params: object) => devTools.send(`Fetch.${method}`, params).catch(() => {}); // the page may have gone

  async function fulfil(requestId: string, encoded: Promise<PageAnswer>): Promise<void> {
    const { body, ...head } = await encoded;
    await devTools.fulfil({ requestId, ...head }, body).catch(() => {}); // likewise
  }

  async function decide(paused: PausedRequest): Promise<unknown> {
    const { requestId, request, frameId, resourceType, redirectedRequestId } = paused;
    const window = options.windowOf(frameId);
    const document = resourceType === "Document";
    if (paused.responseErrorReason !== undefined || paused.responseStatusCode !== undefined) {
      if (paused.responseErrorReason && document) {
        const address = toApplication(request.url);
        window?.loadFailed({ ...networkError(paused.responseErrorReason), address, mainFrame: true });
      }
      return answer("continueRequest", { requestId });
    }
    if (window && document && request.url === window.entry) {
      const location = await window.firstTarget();
      return fulfil(requestId, encodeResponse(new Response(null, { status: 302, headers: { location } })));
    }
    if (window && document && !window.mayNavigate(request.url, redirectedRequestId !== undefined)) {
      await answer("failRequest", { requestId, errorReason: "Aborted" });
      window.loadFailed({ ...networkError("Aborted"), address: toApplication(request.url), mainFrame: true });
      return;
    }
    const { origin, pathname } = new URL(request.url);
    const own = window?.options.kind === "application" && window.pageOrigin === origin;
    if (pathname.startsWith(SYNC_PATH) && (own || origin === PAGE_ORIGIN)) {
      const channel = decodeURIComponent(pathname.slice(SYNC_PATH.length));
      const value = await options.answerSync(own ? window : null, channel);
      return fulfil(requestId, encodeResponse(Response.json(value ?? null)));
    }
    if (origin !== PAGE_ORIGIN) return answer("continueRequest", { requestId });
    if (window?.options.kind === "website")
      return answer("failRequest", { requestId, errorReason: "BlockedByClient" });
    return fulfil(
      requestId,
      options.servePage({ method: request.method, address: toApplication(request.url) }),
    );
  }

  devTools.on("Fetch.requestPaused", (paused) => {
    decide(paused).catch(() => answer("failRequest", { requestId: paused.requestId, errorReason: "Failed" }));
  });
}
