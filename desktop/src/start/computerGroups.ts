import { createGroupLanDiagnostics, createGroupMesh } from "@vantorel/protocol/mesh";
import { createGroupService } from "@vantorel/relay";

/** Joins the relay to the other computers of its group. A variable of the process prints the life of their links. */
export const createComputerGroups = (environment: NodeJS.ProcessEnv) =>
  createGroupService({
    createMesh: createGroupMesh,
    lanDiagnostics: createGroupLanDiagnostics({
      marker: environment.VANTOREL_GROUP_LAN_DIAGNOSTICS,
      onEvent: (event) => console.info(`[Vantorel LAN lifecycle] ${JSON.stringify(event)}`),
    }),
  });
