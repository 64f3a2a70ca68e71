// The state that the computers of a group share, and the channel that carries it between them.
export type * from "./records.js";
