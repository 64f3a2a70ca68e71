import type { AssetAvailable } from "@vantorel/protocol";

/** Views load again what they miss. The detail is the relay's news, or null when this window has moved something. */
const ASSET_AVAILABLE_EVENT = "nuvrel-asset-available";

export const announceAvailableAssets = (events: EventTarget, news: AssetAvailable | null = null): boolean =>
  events.dispatchEvent(new CustomEvent(ASSET_AVAILABLE_EVENT, { detail: news }));

/** Returns what ends it. */
export function listen<Detail>(
  events: EventTarget,
  name: string,
  receive: (detail: Detail) => void,
): () => void {
  const listener = (event: Event) => receive((event as CustomEvent<Detail>).detail);
  events.addEventListener(name, listener);
  return () => events.removeEventListener(name, listener);
}

export const onAvailableAssets = (
  events: EventTarget,
  receive: (news: AssetAvailable | null) => void,
): (() => void) => listen(events, ASSET_AVAILABLE_EVENT, receive);
