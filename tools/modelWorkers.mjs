/** The threads of models as files of their own, which lie beside every program that starts them. */
import { readFileSync } from "node:fs";
import { basename, join, posix } from "node:path";
import { build } from "esbuild";

const root = join(import.meta.dirname, "..");

/** `entry` is the thread's script, from the repository's root. */
async function bundleWorker(entry) {
  const { outputFiles } = await build({
    entryPoints: [join(root, entry)],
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
  return { name: `${basename(entry, ".ts")}.mjs`, source: outputFiles[0].contents };
}

export const bundleSentenceWorker = () => bundleWorker("node/recall/sentenceWorker.ts");

const RUNTIME = "ort-wasm-simd-threaded.wasm";

/** For the window's process, which Vite builds: the thread's file lies beside the one that starts it. */
export const sentenceWorkerPlugin = {
  name: "sentence-worker",
  async generateBundle(_, bundle) {
    const starter = Object.values(bundle).find(({ moduleIds = [] }) =>
      moduleIds.some((id) => id.endsWith("node/recall/sentenceModel.ts")),
    );
    const { name, source } = await bundleSentenceWorker();
    this.emitFile({ type: "asset", fileName: posix.join(posix.dirname(starter.fileName), name), source });
  },
};

/** For the service. The model that finds names needs its runtime beside it. */
export const modelWorkersPlugin = {
  name: "model-workers",
  async generateBundle() {
    const files = [
      await bundleSentenceWorker(),
      await bundleWorker("service/services/names/nameWorker.ts"),
      { name: RUNTIME, source: readFileSync(join(root, "node_modules/onnxruntime-web/dist", RUNTIME)) },
    ];
    for (const { name, source } of files) this.emitFile({ type: "asset", fileName: name, source });
  },
};
