import { SecureClientSocket } from "../v2/transport/clientSocket.js";
import type { SecureClientSocketOptions } from "../v2/transport/types.js";
import type { MeshState } from "./mesh.js";

/** Begins to connect this computer with another device. */
export const openSecureSocket = (
  { options: { native, createRawSocket, createId } }: MeshState,
  options: Omit<SecureClientSocketOptions, "native" | "createRawSocket" | "createMessageId">,
): SecureClientSocket =>
  new SecureClientSocket({ ...options, native, createRawSocket, createMessageId: createId });
