export * from "./nativeCryptoTypes.js";
export * from "./protocolNames.js";
export * from "./securePairing/types.js";
export * from "./secureReconnect/types.js";
export * from "./secureRecords/types.js";
export * from "./secureSessionTypes.js";
export * from "./wireEnvelopeTypes.js";
