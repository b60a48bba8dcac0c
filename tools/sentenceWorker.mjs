/** The thread of the sentence model as a file of its own, which lies beside every program that starts it. */
import { join } from "node:path";
import { build } from "esbuild";

const NAME = "sentenceWorker.mjs";

export async function bundleSentenceWorker() {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, "../node/recall/sentenceWorker.ts")],
    bundle: true,
    write: false,
    minify: true,
    platform: "node",
    target: "node20",
    format: "esm",
    mainFields: ["module", "main"],
    // The packages inside are of the older form and ask for these.
    banner: {
      js: [
        'import { createRequire as createRequireHere } from "node:module";',
        'import { fileURLToPath as toPath } from "node:url";',
        "const require = createRequireHere(import.meta.url);",
        "const __filename = toPath(import.meta.url);",
        'const __dirname = toPath(new URL(".", import.meta.url));',
      ].join("\n"),
    },
    logLevel: "warning",
  });
  return { name: NAME, source: outputFiles[0].contents };
}

/** For the programs that Vite builds. */
export const sentenceWorkerPlugin = {
  name: "sentence-worker",
  async generateBundle() {
    const { name, source } = await bundleSentenceWorker();
    this.emitFile({ type: "asset", fileName: name, source });
  },
};
