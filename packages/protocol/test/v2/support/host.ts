/*
 * Acts as a desktop that phones can reach directly or through the cloud relay, by invitation, by
 * code or with a stored profile. Each socket becomes a `Conversation`, and its first envelope
 * decides the path: a reconnect, a pairing by invitation secret or a pairing by code with
 * approval. A successful pairing stores a profile that later reconnects depend on, so pairing has
 * to come first. Both paths end in an echo loop. An error on the way closes the socket with one
 * common code, and public fields let tests make the host silent, unwilling or inconsistent.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import {
  createSecurePairingTranscript,
  createSecureReconnectTranscript,
  decodeSecureWireEnvelope,
  deriveManualPairingRelayMaterial,
  derivePairingRelayAdmission,
  type ManualPairingApproval,
  NativePairingHost,
  NativeReconnectResponder,
  readManualControl,
  relayAdmissionProtocols,
  SecureJsonSession,
  type SecurePairingFrame,
  type SecurePairingInvitation,
  type SecureReconnectFrame,
  type SecureReconnectProfile,
  type SecureRelayAdmission,
  type SecureWireEnvelope,
  secureRelayPeerFromFingerprint,
  sendManualControl,
  sendPairingFrame,
  sendReconnectFrame,
  sendSealedRecords,
} from "@vantorel/protocol/v2";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket, WebSocketServer } from "ws";
import { createMessageId } from "./device.js";
import { type Link, linkOver } from "./link.js";

export const DESKTOP_ID = "desktop-000000000";
export const PHONE_ID = "phone-00000000000";
export const CODE = "012345";

/** What a desktop does that an invitation, a code or a stored profile leads to, over its LAN address and the cloud. */
export class TestHost {
  readonly invitation: SecurePairingInvitation;
  /**
   * LAN sockets are still accepted and counted but get no answer. The value is read when a socket
   * connects, so changing it later doesn't affect sockets that are already open.
   */
  isSilentInLan = false;
  /** How many sockets have reached it. */
  readonly calls = { lan: 0, cloud: 0 };
  /** Told with the next "secure.ready". */
  addresses: { relayUrl: string; lanUrls: string[] } | null = null;
  /**
   * Takes effect after the first envelope has been read, so the caller gets its opening frame out
   * before the socket is closed.
   */
  refuses = false;
  /** Changes the six-digit controls on their way. */
  pending: object = {};
  /**
   * Written by the latest pairing and read by `reconnect`, which can't work before one has taken
   * place.
   */
  private profile: SecureReconnectProfile | null = null;
  /**
   * Holds sockets from both the LAN server and the relay, since closing the server wouldn't reach
   * the ones dialled to the relay.
   */
  private readonly sockets = new Set<WebSocket>();

  private constructor(
    private readonly device: TestDevice,
    readonly relayUrl: string,
    private readonly server: WebSocketServer,
    private readonly approval: ManualPairingApproval | null,
  ) {
    // The server must be listening by now, because `lanUrl` reads its port. The invitation is
    // valid for a minute from here, and a test may change copies of it.
    this.invitation = {
      version: 2,
      roomCode: "123456",
      invitationId: "invitation_00000",
      serverDeviceId: DESKTOP_ID,
      expiresAt: Date.now() + 60_000,
      qrSecret: "q".repeat(43),
      rendezvous: "r".repeat(43),
      serverFingerprint: device.fingerprintBase64,
      lanUrls: [this.lanUrl],
    };
  }

  static async start(
    device: TestDevice,
    relayUrl: string,
    approval: ManualPairingApproval | null = null,
  ): Promise<TestHost> {
    const server = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
    await once(server, "listening");
    const host = new TestHost(device, relayUrl, server, approval);
    server.on("connection", (socket) => {
      // Counted before anything is answered, so calls to a silent host are included.
      host.calls.lan++;
      host.serve(socket, !host.isSilentInLan);
    });
    return host;
  }

  get lanUrl(): string {
    return `ws://127.0.0.1:${(this.server.address() as AddressInfo).port}/sync/v2`;
  }

  /** Waits at the cloud relay for whoever comes with the same tokens. */
  async listen(admission: Pick<SecureRelayAdmission, "session" | "access">): Promise<void> {
    const peer = secureRelayPeerFromFingerprint(this.device.fingerprintBase64);
    const socket = new WebSocket(this.relayUrl, relayAdmissionProtocols({ ...admission, peer }));
    // The host dials the relay itself, so an open socket doesn't mean that anyone has called. The
    // first message does, and `once` keeps it at one call per socket.
    socket.once("message", () => this.calls.cloud++);
    // Reading starts before the socket is open, so a caller who is already waiting at the relay
    // can't send something unheard.
    this.serve(socket);
    await once(socket, "open");
  }

  listenForInvitation(): Promise<void> {
    const peerFingerprintBase64 = this.device.fingerprintBase64;
    return this.listen(derivePairingRelayAdmission({ ...this.invitation, peerFingerprintBase64 }));
  }

  listenForCode(): Promise<void> {
    // The relay tokens come from the code and this desktop's fingerprint alone, so this way needs
    // nothing from the invitation.
    return this.listen(deriveManualPairingRelayMaterial(CODE, this.device.fingerprintBase64).admission);
  }

  close(): void {
    for (const socket of this.sockets) socket.terminate();
    this.server.close();
  }

  private serve(socket: WebSocket, answers = true): void {
    this.sockets.add(socket);
    socket.on("close", () => this.sockets.delete(socket));
    const conversation = new Conversation(socket);
    // Whatever goes wrong in the conversation, the caller sees the same close code and reason. For
    // a silent host nothing reads the envelopes, and the socket simply stays open.
    if (answers) this.answer(conversation).catch(() => socket.close(4403, "Secure handshake failed"));
  }

  private async answer(conversation: Conversation): Promise<void> {
    const first = await conversation.next();
    if (this.refuses) throw new Error("refused");
    // Must be set before `pair` or `reconnect` sends sealed records, which take their route from
    // the conversation.
    conversation.routeId = first.routeId;
    if (first.kind === "reconnect") return this.reconnect(conversation, first.payload);
    if (first.kind !== "pairing") throw new Error("unexpected");
    // A caller with the invitation's secret opens with this frame. Any other pairing frame is
    // taken as a call by code, which gets an offer first and sends its opaque request after that.
    if (first.payload.type === "pairing.opaque.request") {
      await this.pair(conversation, first.payload, this.invitation.qrSecret);
      return;
    }
    sendPairingFrame(conversation.socket, first.routeId, {
      type: "pairing.manual.approval.offer",
      invitationId: first.routeId,
      serverDeviceId: DESKTOP_ID,
      serverFingerprint: this.device.fingerprintBase64,
      expiresAt: this.invitation.expiresAt,
    });
    // The cast promises nothing about the frame's kind; `pair` checks the type before it uses the
    // request.
    await this.pair(conversation, (await conversation.next()).payload as SecurePairingFrame, CODE);
  }

  private async pair(conversation: Conversation, request: SecurePairingFrame, secret: string): Promise<void> {
    if (request.type !== "pairing.opaque.request") throw new Error("pairing_failed");
    const { native } = this.device;
    const { routeId, socket } = conversation;
    const commitment = await native.qrSecretCommitment(secret);
    // The phone's id comes from its request, so the transcript can only be built once that has
    // arrived.
    const transcript = createSecurePairingTranscript(routeId, request.clientDeviceId, DESKTOP_ID, commitment);
    const host = await NativePairingHost.create(native, secret, transcript);
    const receive = async () => (await conversation.next()).payload as SecurePairingFrame;
    sendPairingFrame(socket, routeId, await host.acceptOpaqueRequest(request));
    sendPairingFrame(socket, routeId, await host.acceptOpaqueFinalization(await receive()));
    const channel = await host.acceptNoiseFinalization(await receive());
    const session = new SecureJsonSession(channel, createMessageId);
    // The secret alone tells the two ways apart. Approval has to come before the profile is made:
    // a refusal throws here, so nothing is stored or sent to the phone.
    if (secret === CODE) await this.approve(conversation, session);
    const fingerprint = Buffer.from(await channel.peerFingerprint()).toString("base64");
    // Brings the route id to exactly 43 characters, by zeros or by cutting: a 16-character id gets
    // 27 zeros. The result serves as session id and as both relay tokens.
    const token = routeId.padEnd(43, "0").slice(0, 43);
    const profile: SecureReconnectProfile = {
      version: 2,
      roomCode: "123456",
      localDeviceId: request.clientDeviceId,
      remoteDeviceId: DESKTOP_ID,
      remoteFingerprintBase64: this.device.fingerprintBase64,
      sessionId: token,
      groupEpoch: 0,
      relayUrl: this.relayUrl,
      relayAdmission: { session: token, access: token, peer: secureRelayPeerFromFingerprint(fingerprint) },
      lanUrls: [this.lanUrl],
    };
    // The phone's copy names the desktop's fingerprint, while the copy kept here names the
    // phone's. The device ids aren't swapped, so `localDeviceId` still means the phone.
    this.profile = { ...profile, remoteFingerprintBase64: fingerprint };
    conversation.sendRecords(await session.sealControl({ type: "secure.profile", profile }));
    await conversation.echo(session);
  }

  private async approve(conversation: Conversation, session: SecureJsonSession): Promise<void> {
    const { routeId, socket } = conversation;
    const request = await readManualControl(() => conversation.next(), routeId, session, 5000);
    // A pairing by code needs the approval that was passed to `start`. Without one this throws and
    // the socket is closed like after any other failure.
    const { result } = this.approval!.begin("attempt", request.deviceName as string);
    const pending = { type: "manual.approval.pending", attemptId: "attempt", remainingMs: 60_000 } as const;
    // Reports an open state whatever the real socket's state is, and passes the bytes on to it.
    const raw = { readyState: 1, send: (data: Uint8Array) => socket.send(data) };
    // The test's changes are spread last and win: `{ remainingMs: 0 }` replaces the 60,000 and
    // leaves the other fields alone.
    await sendManualControl(raw, routeId, session, { ...pending, ...this.pending });
    // Waits until the request has been decided elsewhere; this method has no limit of its own.
    const decision = await result;
    const control = { type: "manual.approval.result", attemptId: "attempt", result: decision } as const;
    // The phone is told the outcome before a refusal throws, so it learns the reason and doesn't
    // just see the socket close.
    await sendManualControl(raw, routeId, session, control);
    if (decision !== "approved") throw new Error(`manual_pairing_${decision}`);
  }

  private async reconnect(conversation: Conversation, request: SecureReconnectFrame): Promise<void> {
    const { sessionId, localDeviceId, remoteFingerprintBase64 } = this.profile!;
    // The stored `localDeviceId` is the phone's, so it is the initiator here. Both ends must use
    // the same session id, device ids and epoch.
    const transcript = createSecureReconnectTranscript({
      sessionId,
      initiatorDeviceId: localDeviceId,
      responderDeviceId: DESKTOP_ID,
      groupEpoch: 0,
    });
    const responder = new NativeReconnectResponder(this.device.native, transcript, remoteFingerprintBase64);
    sendReconnectFrame(conversation.socket, sessionId, await responder.acceptRequest(request));
    const finalization = (await conversation.next()).payload as SecureReconnectFrame;
    const session = new SecureJsonSession(await responder.acceptFinalization(finalization), createMessageId);
    // Spreading null adds nothing, so without `addresses` the message has only its type and
    // protocol.
    const ready = { type: "secure.ready", protocol: 2, ...this.addresses };
    conversation.sendRecords(await session.sealControl(ready));
    await conversation.echo(session);
  }
}

/** One socket's envelopes, read one after another. */
class Conversation {
  /**
   * Empty until the first envelope has been read; a record sent earlier would carry no route.
   */
  routeId = "";
  private readonly link: Link;

  constructor(readonly socket: WebSocket) {
    this.link = linkOver(socket);
  }

  async next(): Promise<SecureWireEnvelope> {
    const envelope = decodeSecureWireEnvelope(await this.link.receive());
    // Something that can't be decoded ends the conversation, because the error travels up to
    // `serve`.
    if (!envelope) throw new Error("invalid_frame");
    return envelope;
  }

  sendRecords(records: readonly Uint8Array[]): void {
    sendSealedRecords(this.socket, this.routeId, records);
  }

  /** Returns every message; `{"close": code}` closes the socket right after it. */
  async echo(session: SecureJsonSession): Promise<void> {
    // The loop has no exit of its own and ends only when reading, opening or sealing throws, even
    // after it has closed the socket itself.
    for (;;) {
      const { payload } = await this.next();
      const result = await session.open(payload as Uint8Array);
      // Controls and attachments aren't returned, and a message in several records is returned
      // once, after its last one.
      if (result.status === "incomplete" || result.message.kind !== "application") continue;
      const { value } = result.message;
      this.sendRecords(await session.sealApplication(value));
      // `{"close": 4000}` is returned first and then closes the socket with 4000. The optional
      // access is for a message that is plain null; a missing or zero code closes nothing.
      const close = (value as { close?: number } | null)?.close;
      if (close) this.socket.close(close, "As asked");
    }
  }
}
