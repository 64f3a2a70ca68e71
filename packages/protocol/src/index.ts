export * from "./document/types.js";
export * from "./messages/clientMessage.js";
export * from "./messages/relayMessage.js";
export * from "./note/types.js";
