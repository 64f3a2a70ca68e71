import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import type { MeshState } from "../../mesh.js";

/** Who takes longer to answer is shown as away until he does. A slow line needs a second or two. */
const ANSWER_MS = 5000;

/** To be called with each question: tells that the link is silent when nothing arrives on it in time. It stays in use. */
export function expectAnswer(mesh: MeshState, connection: GroupPeerConnection): void {
  const admitted = mesh.links.connections.get(connection);
  if (!admitted || admitted.isSilent) return;
  clearTimeout(admitted.answerCheck);
  admitted.answerCheck = setTimeout(() => tellSilence(mesh, connection, true), ANSWER_MS);
}

/** Something has arrived. */
export function hearAnswer(mesh: MeshState, connection: GroupPeerConnection): void {
  const admitted = mesh.links.connections.get(connection);
  clearTimeout(admitted?.answerCheck);
  if (admitted?.isSilent) tellSilence(mesh, connection, false);
}

function tellSilence(
  { links, options }: MeshState,
  connection: GroupPeerConnection,
  isSilent: boolean,
): void {
  links.connections.get(connection)!.isSilent = isSilent;
  try {
    options.onSilence?.(connection, isSilent);
  } catch (error) {
    options.onError(error as Error);
  }
}
