import { readFileSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vite";
// biome-ignore lint/correctness/useImportExtensions: a file with its types lies beside the script
import { sentenceWorkerPlugin } from "../tools/modelWorkers.mjs";

const { nativeDependencies } = JSON.parse(readFileSync(join(import.meta.dirname, "../package.json"), "utf8"));

/**
 * The core process with the desktop shell that carries it, and all its packages but those with a native part:
 * a few files load faster than hundreds, and run without node_modules.
 */
export default defineConfig({
  plugins: [sentenceWorkerPlugin],
  ssr: { noExternal: true, external: nativeDependencies },
  build: {
    ssr: "launch.ts",
    outDir: "../dist/core",
    emptyOutDir: true,
    target: "node20",
  },
});
