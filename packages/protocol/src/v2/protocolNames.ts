/** The secure protocol's name, as transcripts and the LAN advertisement carry it. */
export const VANTOREL_V2_PROTOCOL = "vantorel.sync";

/** The `version` of transcripts, envelopes and records. */
export const VANTOREL_V2_VERSION = 2;

/** The handshake between two devices that share a pairing secret. */
export const VANTOREL_NOISE_PATTERN = "Noise_XXpsk3_25519_ChaChaPoly_SHA256";

/** The handshake between two devices that know each other's fingerprint. */
export const VANTOREL_RECONNECT_NOISE_PATTERN = "Noise_XX_25519_ChaChaPoly_SHA256";

/** What both ends must support; the order is part of the transcripts. */
export const VANTOREL_SECURE_CAPABILITIES: readonly string[] = Object.freeze([
  "attachment.aead",
  "pairing.opaque",
  "transport.noise",
]);

/** The capabilities that the LAN advertisement names. */
export const V2_BOOTSTRAP_CAPABILITIES = VANTOREL_SECURE_CAPABILITIES;

/** The subprotocol by which a desktop's own window tells its relay, before anything else, that it belongs there. */
export const localWindowProtocol = (sessionId: string): string => `vantorel.window.${sessionId}`;

/** The text that asks the cloud relay for a sign of life on a socket, and its answer on the same socket. */
export const VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST = "vantorel.relay.heartbeat.v1";
export const VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE = "vantorel.relay.heartbeat-ack.v1";
