import { defineConfig } from "vite";

/** The cloud service as one file; packages stay in node_modules. */
export default defineConfig({
  build: {
    ssr: "serve.ts",
    outDir: "../../dist/cloud",
    emptyOutDir: true,
    target: "node20",
  },
});
