export * from "./cloudRelay.js";
export { LIMITS, type Limits } from "./limits.js";
