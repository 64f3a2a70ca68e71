/** Whom the main process trusts, and what it lets cross from the windows. Pure. */
export * from "./security/clipboardContent.js";
export * from "./security/pageTrust.js";
export * from "./security/png.js";
