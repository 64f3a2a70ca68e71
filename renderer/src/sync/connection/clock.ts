export * from "../../clock.js";
