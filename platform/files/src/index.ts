export * from "./fileSystem.js";
export * from "./spareFileHandles.js";
export * from "./writeFile.js";
