// The links between the computers of a group.
export { createGroupMeshDeliveries } from "./deliveries/createDeliveries.js";
export { createGroupLanDiagnostics } from "./diagnostics/groupLanDiagnostics.js";
export { createGroupMesh, type GroupMesh } from "./groupMesh.js";
export { retireGroupMeshJournal } from "./journal/controlOutbox.js";
export { isGroupMeshJournal } from "./journal/isGroupMeshJournal.js";
export { emptyGroupMeshJournal } from "./journal/lists.js";
export type * from "./options.js";
export type * from "./records.js";
