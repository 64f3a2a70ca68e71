export * from "./fileSystem.js";
export * from "./lineLog.js";
export * from "./spareFileHandles.js";
export * from "./writeFile.js";
