/** The text that asks the cloud relay for a sign of life on a socket, and its answer on the same socket. */
export const VANTOREL_CLOUD_RELAY_HEARTBEAT_REQUEST = "vantorel.relay.heartbeat.v1";
export const VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE = "vantorel.relay.heartbeat-ack.v1";
