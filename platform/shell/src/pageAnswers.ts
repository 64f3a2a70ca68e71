import type { DesktopShell } from "./types.js";

export type ServePage = Parameters<DesktopShell["servePages"]>[0];

/** As the browser takes it: the body in base64. */
export interface PageAnswer {
  responseCode: number;
  responseHeaders: { name: string; value: string }[];
  body: Uint8Array;
}

export async function encodeResponse(response: Response): Promise<PageAnswer> {
  const text = Buffer.from(await response.arrayBuffer()).toString("base64");
  return {
    responseCode: response.status,
    responseHeaders: Array.from(response.headers, ([name, value]) => ({ name, value })),
    body: Buffer.from(text, "latin1"),
  };
}

/** What a page names in its head: its scripts and styles. */
const NAMED = /<(?:script|link)\b[^>]*?\b(?:src|href)="([^"]+)"/g;

/**
 * The application's answers to requests for its pages. Those for the first page are made while the browser still
 * starts: later each of them would hold up the first window.
 */
export class PageAnswers {
  #serve: ServePage = async () => new Response(null, { status: 404 });
  /** By address; each for one request, as the files may change later. */
  readonly #prepared = new Map<string, Promise<PageAnswer>>();

  serve(answer: ServePage, firstPage?: string): void {
    this.#serve = answer;
    if (firstPage) void this.#prepareAll(firstPage).catch(() => {}); // the window will tell
  }

  async answer(request: { method: string; address: string }): Promise<PageAnswer> {
    const prepared = request.method === "GET" ? this.#prepared.get(request.address) : undefined;
    if (!prepared) return encodeResponse(await this.#serve(request));
    this.#prepared.delete(request.address);
    return prepared;
  }

  async #prepareAll(page: string): Promise<void> {
    const { body } = await this.#prepare(page);
    const text = Buffer.from(Buffer.from(body).toString("latin1"), "base64").toString();
    const named = Array.from(text.matchAll(NAMED), ([, address]) => new URL(address!, page).href);
    await Promise.all(named.map((address) => this.#prepare(address)));
  }

  #prepare(address: string): Promise<PageAnswer> {
    const answer = this.#serve({ method: "GET", address }).then(encodeResponse);
    answer.catch(() => {}); // heard by the request, if it comes
    this.#prepared.set(address, answer);
    return answer;
  }
}
