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
    // The font of the first letters comes inside the styles; other files keep to the usual limit.
    assetsInlineLimit: (file) => (file.endsWith("latin-wght-normal.woff2") ? true : undefined),
    chunkSizeWarningLimit: 4_000, // kB: it comes from the disk, not over a network
    rolldownOptions: {
      output: {
        codeSplitting: {
          // The browser parses files side by side; one alone would take it 75 ms before the first window shows anything.
          groups: [
            { name: "react", test: /node_modules\/(react|react-dom|scheduler)\// },
            { name: "protocol", test: /packages\/protocol\// },
            { name: "editors", test: /renderer\/src\/(editors|media)\// },
          ],
        },
      },
    },
  },
});
