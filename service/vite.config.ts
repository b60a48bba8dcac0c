import { readFileSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vite";
// biome-ignore lint/correctness/useImportExtensions: a file with its types lies beside the script
import { modelWorkersPlugin } from "../tools/modelWorkers.mjs";

const { nativeDependencies, dataDependencies } = JSON.parse(
  readFileSync(join(import.meta.dirname, "../package.json"), "utf8"),
);

/** The cloud service with all its packages, but for those with a native part or with files that they read. */
export default defineConfig({
  plugins: [modelWorkersPlugin],
  ssr: { noExternal: true, external: [...nativeDependencies, ...dataDependencies] },
  build: {
    ssr: true,
    rolldownOptions: { input: ["serve.ts", "services/heavyWork/thread.ts"] },
    outDir: "../dist/cloud",
    emptyOutDir: true,
    target: "node20",
  },
});
