/**
 * Every way in which the secure transport fails. The code is the error's message, and all that callers, windows and
 * logs get to see. A malformed argument is no failure but a mistake of the caller: a `TypeError` with a sentence.
 */
export type SecureErrorCode =
  // The service that holds the private key.

  /** It hasn't started, or has ended. */
  | "native_crypto_unavailable"

  // The way to the other device.

  /** The caller asks for another kind of connection than this one. */
  | "invalid_secure_target"
  /** There is no route that could be tried, or this one can't be opened. */
  | "secure_transport_unavailable"
  /** A socket took too long to open. */
  | "secure_transport_timeout"
  /** Another route was faster. */
  | "secure_transport_aborted"
  /** The other end hung up during the handshake. */
  | "secure_transport_closed"
  /** A route led to something that is no connection. */
  | "secure_transport_invalid_connection"
  /** Every route has failed; the errors of each are with it. */
  | "secure_transport_all_routes_failed"
  /** Something was thrown that is no error. */
  | "secure_transport_failed"

  // Handshakes.

  /** The other end refused the handshake and closed the socket with 4403. */
  | "secure_handshake_rejected"
  /** The peer refused to take this device back. */
  | "secure_reconnect_rejected"
  /** The other end was silent for too long. */
  | "secure_handshake_timeout"
  /** What arrived belongs to no handshake, or to another one. */
  | "invalid_secure_handshake_frame"
  /** The secret is wrong, or the other end is not the one that it claims to be. */
  | "pairing_failed"
  /** The invitation has run out. */
  | "pairing_expired"
  /** The invitation has been tried too often. */
  | "pairing_attempt_limit"
  /** The steps of a pairing were taken out of order, or after its end. */
  | "invalid_pairing_state"
  /** The peer is not the one that this device knows. */
  | "reconnect_failed"
  /** The steps of a reconnect were taken out of order, or after its end. */
  | "invalid_reconnect_state"

  // The step at which the answering end gave up; the cause is with it.

  /** It couldn't begin. */
  | "pairing_host_create_failed"
  /** The first message of the OPAQUE exchange. */
  | "pairing_opaque_request_failed"
  /** The last message of the OPAQUE exchange. */
  | "pairing_opaque_finalization_failed"
  /** The last message of the Noise handshake. */
  | "pairing_noise_finalization_failed"
  /** The fingerprint of the new peer's key. */
  | "pairing_peer_fingerprint_failed"
  /** The first message of a known peer's Noise handshake. */
  | "reconnect_noise_request_failed"
  /** The last message of a known peer's Noise handshake. */
  | "reconnect_noise_finalization_failed"

  /** What the answering end wanted to say last couldn't be sealed. */
  | "pairing_profile_seal_failed"
  | "reconnect_ready_seal_failed"
  /** The new phone has no listener at the cloud relay. */
  | "pairing_durable_listener_failed"
  /** The new phone couldn't be stored. */
  | "pairing_peer_persist_failed"
  /** It hung up before it had its profile. */
  | "pairing_profile_delivery_failed"
  /** It could neither be let in nor taken out of the store again; both errors are with this one. */
  | "pairing_peer_rollback_failed"

  // Why a desktop lets nobody in.

  /** It is ending, or its store has failed. */
  | "secure_gateway_closed"
  /** The service that holds the private key has another one than the phones know. */
  | "secure_gateway_identity_mismatch"
  /** A text came where only bytes are spoken. */
  | "binary_secure_frame_required"
  /** What arrived belongs to no handshake, or to another one. */
  | "invalid_secure_handshake"
  /** No phone is known by this session. */
  | "unknown_secure_session"
  /** The link leads nowhere, or no longer. */
  | "qr_invitation_unavailable"
  /** The same for six digits. */
  | "manual_invitation_unavailable"
  /** The invitation ran out while the phone was on its way. */
  | "pairing_invitation_expired"
  /** Another phone was let in by it, or it was taken back. */
  | "pairing_invitation_consumed"
  /** The phone asks for something else than its invitation, or goes by an id that it can't have. */
  | "pairing_request_invalid"
  /** Its id belongs to a device with another key, or its key to this desktop. */
  | "pairing_identity_collision"
  /** Somebody may have seen these digits: they were replaced. */
  | "manual_pairing_code_replaced"

  // Why a desktop doesn't invite another one, or doesn't let it in.

  /** The desktop's own id or its room's code is malformed. */
  | "invalid_secure_listener_identity"
  /** The cloud relay's address isn't safe to wait at. */
  | "invalid_secure_listener_endpoint"
  /** A time or number is out of range. */
  | "invalid_secure_listener_limits"
  /** The code has no six digits. */
  | "invalid_secure_listener_code"
  /** A computer that may come back is none of this desktop's. */
  | "invalid_secure_listener_enrollment"
  /** The cloud relay can't be reached. */
  | "secure_listener_open_failed"
  /** Either end has hung up. */
  | "secure_listener_closed"
  /** What arrived is no frame of the protocol, or one too many. */
  | "invalid_secure_listener_frame"
  /** Two readers wait for the next frame at once. */
  | "concurrent_secure_listener_read"
  /** The other end was silent for too long. */
  | "secure_listener_handshake_timeout"
  /** The invitation has run out, by time or attempts, or was used. */
  | "secure_listener_invitation_unavailable"
  /** The same, and only found when the computer had proved itself. */
  | "secure_listener_invitation_consumed"
  /** A frame belongs to no pairing, or to another one. */
  | "invalid_secure_listener_handshake"
  /** The computer has this desktop's key, or the id of one with another key. */
  | "secure_listener_identity_collision"
  /** The random source repeats itself. */
  | "secure_listener_session_collision"
  /** A frame belongs to no reconnect, or to another one. */
  | "invalid_secure_listener_reconnect"
  /** The computer was removed while it came back. */
  | "secure_listener_peer_removed"
  /** Something else came where only the program's own messages are spoken. */
  | "invalid_secure_listener_application"
  /** The connection has ended, or too many messages wait to be sent. */
  | "secure_listener_send_limit"

  // What ends a handshake: the peer's profile, or its word that it listens.

  /** The profile didn't come in time. */
  | "secure_profile_timeout"
  /** Something else came where the profile was expected. */
  | "invalid_secure_profile_record"
  /** The message holds no valid profile. */
  | "invalid_secure_profile"
  /** The profile names another pair of devices than the handshake did. */
  | "pairing_profile_mismatch"
  /** A known peer didn't say in time that it is ready. */
  | "secure_ready_timeout"
  /** Something else came where that was expected. */
  | "invalid_secure_ready_record"
  /** The message doesn't say that. */
  | "invalid_secure_ready"
  /** Another desktop of the group didn't say in time that it listens. */
  | "secure_peer_ready_timeout"
  /** The message doesn't say that. */
  | "invalid_secure_peer_ready"
  /** It sent a message before it said that it listens. */
  | "secure_peer_not_ready"
  /** The profile is not that of the desktop to be called. */
  | "secure_peer_profile_mismatch"

  // A six-digit code, which the other device's user has to approve.

  /** Another request is being asked about. */
  | "manual_pairing_busy"
  /** Nobody answered in time. */
  | "manual_pairing_timeout"
  /** The other end hung up, or sent what it must not. */
  | "manual_pairing_cancelled"
  /** The user said no. */
  | "manual_pairing_declined"
  /** The user said nothing within the minute. */
  | "manual_pairing_expired"
  /** The socket is no longer open. */
  | "manual_pairing_closed"
  /** The message says nothing about an approval. */
  | "invalid_manual_pairing_control"
  /** The name is empty, too long or unprintable. */
  | "invalid_manual_pairing_device_name"
  /** Two readers wait for the next message at once. */
  | "concurrent_manual_pairing_read"

  // Sealed records and the messages in them.

  /** It can't be opened, is malformed, or belongs to another conversation. */
  | "invalid_secure_record"
  /** The same part of a message came twice. */
  | "secure_record_duplicate"
  /** The parts of a message contradict each other. */
  | "secure_reassembly_conflict"
  /** Too many messages have begun and not ended. */
  | "secure_reassembly_limit"
  /** Messages that have begun would take too much memory. */
  | "secure_reassembly_memory_limit"
  /** A message of the transport itself, or an attachment, came where only the program's own are spoken. */
  | "unexpected_secure_record_kind"
  /** A message is no JSON. */
  | "invalid_secure_application_json"
  /** A part of an attachment came to an end that takes none. */
  | "unexpected_attachment_record"
  /** Records arrive faster than they can be opened. */
  | "secure_session_backpressure_limit"
  /** The session has ended. */
  | "secure_session_closed"
  /** The channel has ended. */
  | "secure_channel_closed"

  // The socket as callers see it.

  /** It isn't open yet, or no longer. */
  | "secure_socket_not_open"
  /** It was closed while it connected. */
  | "secure_socket_closed"
  /** The system reports a broken line. */
  | "secure_socket_error"

  // Listeners at the cloud relay, and who may take them away.

  /** The cloud relay didn't answer. */
  | "secure_cloud_listener_timeout"
  /** A newer socket listens in its place. */
  | "secure_cloud_listener_superseded"
  /** The cloud relay hung up before it listened. */
  | "secure_cloud_listener_closed"
  /** The cloud relay answered, and not with a socket. */
  | "secure_cloud_listener_rejected"
  /** The phone has taken the listener away, and with it the pairing. */
  | "secure_listener_removal_committed"
  /** Nobody answered at all. */
  | "cloud_relay_unreachable"
  /** Another secret is registered for this listener. */
  | "cloud_listener_removal_conflict"
  /** The cloud relay has had too many registrations. */
  | "cloud_listener_removal_rate_limited"
  /** The cloud relay didn't store it. */
  | "cloud_listener_removal_unavailable";

export const SECURE_HANDSHAKE_REJECTED = "secure_handshake_rejected";
export const SECURE_RECONNECT_REJECTED = "secure_reconnect_rejected";

export const secureError = (code: SecureErrorCode, options?: ErrorOptions): Error => new Error(code, options);

/** Whether the error, or one nested in it at any depth, has this code. */
export function errorTreeContainsCode(error: unknown, code: SecureErrorCode): boolean {
  if (error instanceof Error && error.message === code) return true;
  const nested = (error as { errors?: unknown } | null | undefined)?.errors;
  return Array.isArray(nested) && nested.some((inner) => errorTreeContainsCode(inner, code));
}

export const asError = (value: unknown): Error =>
  value instanceof Error ? value : secureError("secure_transport_failed");

/** What may be logged of a failure: only a code of ours, since other messages may quote what nobody should read. */
export const diagnosticCodeOf = (failure: unknown): string => {
  const message = failure instanceof Error ? failure.message : "";
  return /^[a-z][a-z0-9_]{0,63}$/.test(message) ? message : "secure_handshake_failed";
};
