export * from "./fileSystem.js";
export * from "./writeFile.js";
