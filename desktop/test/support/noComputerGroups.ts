/** In the place of `start/computerGroups.ts`: the application as it was before there were groups. */
export const createComputerGroups = () => undefined;
