import { defineConfig } from "vite";

/** The stand-alone service in one file that runs from any folder. */
export default defineConfig({
  root: import.meta.dirname,
  ssr: { noExternal: true },
  build: {
    ssr: "src/main.ts",
    target: "node20",
    outDir: "../../dist/cloud-relay",
    emptyOutDir: true,
    minify: false,
    rollupOptions: { output: { entryFileNames: "main.js" } },
  },
});
