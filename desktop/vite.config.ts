import { defineConfig } from "vite";

/** The main process and its crypto worker, everything included: the result runs from any folder. */
export default defineConfig(({ mode }) => ({
  root: import.meta.dirname,
  ssr: { noExternal: true },
  define: { IS_PACKAGED: String(mode !== "development") },
  build: {
    ssr: true,
    target: "node20",
    outDir: "../dist/desktop",
    emptyOutDir: true,
    minify: false,
    rollupOptions: {
      input: { main: "src/main.ts", cryptoWorker: "src/crypto/cryptoWorker.ts" },
      // All in one folder: the program finds its worker beside itself.
      output: { entryFileNames: "[name].js", chunkFileNames: "[name].js" },
    },
  },
}));
