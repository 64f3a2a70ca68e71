export * from "./http/addresses.js";
export * from "./transportPolicy.js";
