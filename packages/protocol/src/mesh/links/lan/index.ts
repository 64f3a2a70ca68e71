// Links between computers that share a network.
export { acceptLanHint, sendLanEndpoints } from "./lanAdvice.js";
export { hintIsCurrent, mayDialLan, sameHintRoute, withLanHint } from "./lanHints.js";
export { acceptLanSocket, dropLanPeer, type LanMesh, openLanPeer } from "./lanPeer.js";
export { promoteLanReplacement, receiveLanMessage } from "./receiveLanMessage.js";
export { retireCloudForLan } from "./retireCloud.js";
