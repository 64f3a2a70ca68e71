import { defineConfig } from "vite";

/** The bridge script of the windows, one self-contained text that the main process reads at its start. */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    target: "es2023",
    outDir: "../dist/desktop",
    emptyOutDir: false, // the main process is there already
    minify: false,
    lib: { entry: "src/bridge/preload.ts", formats: ["iife"], name: "bridge", fileName: () => "bridge.js" },
  },
});
