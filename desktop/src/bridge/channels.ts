/** A request channel between the windows and the main process. */
export interface Channel {
  /** The only window that is served; without it both are. */
  readonly only?: "liveNote" | "pinBoard";
  /** The page stands still until the answer is there. A refused sender gets this value instead of a failure. */
  readonly synchronous?: { readonly refusal: unknown };
}

/** Every channel there is. Nothing else is answered. */
export const CHANNELS = {
  "nuvrel:get-device-name": { synchronous: { refusal: "" } },
  "nuvrel:get-saved-session": { synchronous: { refusal: { ok: false } } },
  "nuvrel:sandbox-pairing-status": {},
  "nuvrel:sandbox-pairing-prepare": {},
  "nuvrel:identity-get-or-create": {},
  "nuvrel:crypto-status": {},
  "nuvrel:crypto-invoke": {},
  "nuvrel:secure-peer-summary": {},
  "nuvrel:secure-local-profile": {},
  "nuvrel:clipboard-read-text": {},
  "nuvrel:clipboard-read-media": {},
  "nuvrel:clipboard-write-text": {},
  "nuvrel:clipboard-write-png": {},
  "nuvrel:clipboard-capture-rect": {},
  "vantorel:download-begin": {},
  "vantorel:download-append": {},
  "vantorel:download-finish": {},
  "vantorel:download-cancel": {},
  "nuvrel:set-always-on-top": {},
  "nuvrel:reset-app": {},
  "nuvrel:window-minimize": {},
  "nuvrel:window-toggle-maximize": {},
  "nuvrel:window-close": {},
  "nuvrel:open-pin-board": { only: "liveNote" },
  "nuvrel:show-live-note": { only: "pinBoard" },
  "nuvrel:set-panel-extension": {},
} as const satisfies Record<string, Channel>;

export type ChannelName = keyof typeof CHANNELS;
