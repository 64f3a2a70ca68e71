// The links between the computers of a group.
export type * from "./options.js";
export type * from "./records.js";
