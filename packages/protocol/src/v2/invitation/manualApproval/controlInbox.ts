import { createEnvelopeInbox, type EnvelopeInbox } from "../../wire/envelopeInbox.js";
import type { RawSocket } from "../../wire/rawSocket.js";

/** The envelopes that arrive on a socket while a six-digit pairing waits for its approval. */
export const manualControlInbox = (socket: RawSocket): EnvelopeInbox =>
  createEnvelopeInbox(socket, {
    maxWaiting: 256,
    codes: {
      closed: "manual_pairing_cancelled",
      invalid: "manual_pairing_cancelled",
      timeout: "manual_pairing_timeout",
      busy: "concurrent_manual_pairing_read",
    },
  });
