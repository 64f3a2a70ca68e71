// The links between the computers of a group.
export type { GroupMesh } from "./groupMesh.js";
export type * from "./options.js";
export type * from "./records.js";
