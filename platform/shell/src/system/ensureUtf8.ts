import { runProgram } from "./runProgram.js";

/**
 * The environment for programs that read or tell names of files. Where the user's language isn't installed, or none is
 * set, they would lose every letter beyond ASCII. What they show stays in that language.
 */
export async function ensureUtf8(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== "linux") return environment;
  const { code, output } = await runProgram("locale", ["charmap"], { environment });
  if (code !== 0 || output.toString().trim() === "UTF-8") return environment;
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = environment;
  return { ...environment, LC_ALL: "C.UTF-8", LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG };
}
