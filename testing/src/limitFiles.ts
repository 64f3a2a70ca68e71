import { execFileSync } from "node:child_process";

/** No file of this process gets longer than that: as on a disk that is nearly full, a write takes a part, and then fails. */
export const limitFiles = (bytes: number | "unlimited") =>
  execFileSync("prlimit", [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
