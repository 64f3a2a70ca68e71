import type { ApplicationSocket } from "../../src/model/applicationSocket.js";
import type { SecureGateway, SecureGatewayHost } from "../../src/model/secureGateway.js";

/**
 * A gateway without cryptography. A socket that offers the subprotocol "device.<id>" counts as authenticated as
 * that device, one that offers nothing as the desktop's own window. "device.<id>.<code>" has just paired, by an
 * invitation to the room "123456" with that code.
 */
export function createFakeGateway() {
  const removedPeers: string[] = [];
  let host!: SecureGatewayHost;
  /** What a phone is told to say hello with; the wanted code unless a test changes it. */
  const invitation = { code: undefined as string | undefined };

  const gateway: SecureGateway = {
    async initialize() {},
    accept(socket, request) {
      const offered = request.headers["sec-websocket-protocol"];
      const application = socket as ApplicationSocket;
      const [, deviceId, code] = offered?.split(".") ?? [];
      application.secureDeviceId = deviceId;
      if (code !== undefined)
        Object.assign(application, {
          securePairingHelloCode: code,
          securePairingDurableRoomCode: "123456",
        });
      host.onApplicationConnection(application, request);
    },
    async createInvitation(roomCode, manualCode = roomCode) {
      return {
        pairingUrl: `vantorel://pair/${manualCode}`,
        invitation: { roomCode: invitation.code ?? manualCode } as never,
      };
    },
    async removePeer(deviceId) {
      removedPeers.push(deviceId);
    },
    async revokePeer(deviceId) {
      removedPeers.push(deviceId);
    },
    async close() {},
    decideManualPairing: () => false,
    mobilePeerProfiles: () => [],
  };
  return {
    removedPeers,
    invitation,
    get host() {
      return host;
    },
    services: {
      createSecureGateway(options: SecureGatewayHost) {
        host = options;
        return gateway;
      },
    },
  };
}
