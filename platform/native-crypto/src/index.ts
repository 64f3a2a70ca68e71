export * from "./serveNativeCrypto.js";
export * from "./startNativeCrypto.js";
