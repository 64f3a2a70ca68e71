// The calling end: `SecureClientSocket` has the face of a WebSocket and finds the way to the other device.

export * from "./secureTransport/clientSocket.js";
export * from "./secureTransport/errors.js";
export * from "./secureTransport/reconnectProfile.js";
export * from "./secureTransport/routes.js";
export * from "./secureTransport/socketEvents.js";
export * from "./secureTransport/types.js";
export * from "./secureTransport/waits.js";
export * from "./transportPlanner.js";
export * from "./transportRace.js";

// Handshakes: the answering end runs `NativePairingHost` or `NativeReconnectResponder` and gets a channel.

export * from "./securePairing/client.js";
export * from "./securePairing/frames.js";
export * from "./securePairing/host.js";
export * from "./securePairing/transcript.js";
export * from "./securePairing/types.js";
export * from "./secureReconnect/frames.js";
export * from "./secureReconnect/initiator.js";
export * from "./secureReconnect/responder.js";
export * from "./secureReconnect/transcript.js";
export * from "./secureReconnect/types.js";

// On the channel: `SecureJsonSession` turns messages into sealed records and back.

export * from "./secureChannel.js";
export * from "./secureRecords/frame.js";
export * from "./secureRecords/reader.js";
export * from "./secureRecords/types.js";
export * from "./secureRecords/writer.js";
export * from "./secureSession.js";
export * from "./secureSessionTypes.js";
export * from "./secureTransport/controls.js";

// On the socket: one envelope in each binary message.

export * from "./groupSocketBuffer.js";
export * from "./rawSocket.js";
export * from "./rawSocketLifecycle.js";
export * from "./sending.js";
export * from "./wireEnvelope.js";
export * from "./wireEnvelopeTypes.js";

// Invitations, and the user's yes to a six-digit code.

export * from "./manualPairingApproval/approval.js";
export * from "./manualPairingApproval/controlInbox.js";
export * from "./manualPairingApproval/controls.js";
export * from "./manualPairingApproval/deviceName.js";
export * from "./pairingInvitation.js";

// Where devices meet: addresses, the cloud relay, sockets between the desktops of a group.

export * from "./addresses.js";
export * from "./cloudHeartbeat.js";
export * from "./cloudListenerRemoval.js";
export * from "./groupLan.js";
export * from "./relayAdmission.js";

// The service that holds the private key.

export * from "./fingerprints.js";
export * from "./nativeCrypto.js";
export * from "./nativeCryptoTypes.js";
export * from "./nativeReplies.js";

// What all of them use.

export * from "../syncTiming.js";
export * from "./base64.js";
export * from "./identifiers.js";
export * from "./jsonValue.js";
export * from "./protocolNames.js";
