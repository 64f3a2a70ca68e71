// From a socket to an application message; README.md beside this file tells the way.

// The calling end: `SecureClientSocket` has the face of a WebSocket and finds the way to the other device.

export * from "./transport/addresses.js";
export * from "./transport/clientSocket.js";
export * from "./transport/cloudListenerRemoval.js";
export * from "./transport/groupLan.js";
export type * from "./transport/peerConnection.js";
export * from "./transport/reconnectProfile.js";
export * from "./transport/relayAdmission.js";
export * from "./transport/routes.js";
export * from "./transport/sandboxRelay.js";
export * from "./transport/securePeerRecord.js";
export * from "./transport/socketEvents.js";
export * from "./transport/transportPlanner.js";
export * from "./transport/transportRace.js";
export * from "./transport/types.js";
export * from "./transport/waits.js";

// Being called: what a desktop needs to invite devices and to wait for them, whatever becomes of them then.

export * from "./hosting/askForApproval.js";
export * from "./hosting/attempts.js";
export * from "./hosting/cloudHeartbeat.js";
export * from "./hosting/cloudListeners.js";
export * from "./hosting/detachedTimer.js";
export * from "./hosting/drawPairingCode.js";
export * from "./hosting/handshakeFrame.js";
export * from "./listener/securePairingListener.js";
export type * from "./listener/types.js";

// Handshakes: the answering end runs `answerPairing` or `answerReconnect` and gets a channel.

export * from "./handshakes/answer.js";
export * from "./handshakes/pairing/client.js";
export * from "./handshakes/pairing/frames.js";
export * from "./handshakes/pairing/host.js";
export * from "./handshakes/pairing/transcript.js";
export * from "./handshakes/reconnect/frames.js";
export * from "./handshakes/reconnect/handshake.js";
export * from "./handshakes/reconnect/transcript.js";

// On the channel: `SecureJsonSession` turns messages into sealed records and back.

export * from "./records/controls.js";
export * from "./records/frame.js";
export * from "./records/reader.js";
export * from "./records/secureChannel.js";
export * from "./records/secureSession.js";
export * from "./records/writer.js";

// On the socket: one envelope in each binary message.

export * from "./wire/envelopeInbox.js";
export * from "./wire/groupSocketBuffer.js";
export * from "./wire/rawSocket.js";
export * from "./wire/wireEnvelope.js";

// Invitations, and the user's yes to a six-digit code.

export * from "./invitation/manualApproval.js";
export * from "./invitation/manualControls.js";
export * from "./invitation/pairingInvitation.js";

// The service that holds the private key.

export * from "./crypto/cryptoRequests.js";
export * from "./crypto/fingerprints.js";
export * from "./crypto/nativeCrypto.js";
export * from "./crypto/nativeCryptoTypes.js";

// What all of them use.

export * from "../syncTiming.js";
export * from "./base64.js";
export * from "./errors.js";
export * from "./identifiers.js";
export * from "./jsonValue.js";
export * from "./protocolNames.js";
