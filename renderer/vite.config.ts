import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [react()],
  server: { host: "127.0.0.1", port: 5173, strictPort: true },
  build: {
    outDir: "../dist/renderer",
    emptyOutDir: true,
    target: "es2023",
    chunkSizeWarningLimit: 4_000, // kB: it comes from the disk, not over a network
  },
});
