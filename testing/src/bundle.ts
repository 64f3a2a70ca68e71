import { join } from "node:path";
import { build } from "vite";

/**
 * Builds a source file for a Node process or thread of its own, everything included; gives the program's path.
 * `replaced`: other files in the place of some, by the end of the path under which they are imported.
 */
export async function bundle(
  source: string,
  name: string,
  folder: string,
  replaced: Readonly<Record<string, string>> = {},
): Promise<string> {
  const alias = Object.entries(replaced).map(([end, replacement]) => ({
    find: new RegExp(`^.*/${end}$`),
    replacement,
  }));
  await build({
    configFile: false,
    resolve: { alias },
    logLevel: "error",
    ssr: { noExternal: true },
    build: {
      ssr: true,
      target: "node20",
      outDir: folder,
      emptyOutDir: false,
      rollupOptions: {
        input: { [name]: source },
        output: { entryFileNames: "[name].mjs", chunkFileNames: "[name]-[hash].mjs" },
      },
    },
  });
  return join(folder, `${name}.mjs`);
}

/** The text of a script for a page, everything included; what it exports stands there under the name. */
export async function bundleForPage(source: string, name: string): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: "error",
    build: { write: false, target: "es2023", lib: { entry: source, formats: ["iife"], name } },
  });
  return (built as { output: { code: string }[] }[])[0]!.output[0]!.code;
}
