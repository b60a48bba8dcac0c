/** `application.ts` as one script: a walk starts up to three of them, and from the sources each costs three times as much. */
import { rmSync } from "node:fs";
import { copyFile, readFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";

const root = join(import.meta.dirname, "..");
const folder = join(
  root,
  "node_modules/.cache/e2e",
  `${process.env.CORVANE_E2E_RUN}-application-${process.env.TEST_WORKER_INDEX}`,
);

let bundled: Promise<string> | undefined;

async function bundle(): Promise<string> {
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  const { nativeDependencies } = JSON.parse(await readFile(join(root, "package.json"), "utf8"));
  await build({
    entryPoints: [join(root, "e2e/application.ts")],
    outdir: folder,
    bundle: true,
    splitting: true,
    platform: "node",
    target: "node20",
    format: "esm",
    mainFields: ["module", "main"],
    // The last is of the older form and loaded late: esbuild would give it no names.
    external: [...nativeDependencies, "undici"],
    outExtension: { ".js": ".mjs" },
    // Some packages are of the older form.
    banner: {
      js: 'import { createRequire as createRequireHere } from "node:module"; const require = createRequireHere(import.meta.url);',
    },
    logLevel: "warning",
  });
  // The thread of a model lies beside whoever starts it.
  await copyFile(join(root, "dist/core/assets/sentenceWorker.mjs"), join(folder, "sentenceWorker.mjs"));
  return join(folder, "application.mjs");
}

/** Its path. */
export function bundleApplication(): Promise<string> {
  bundled ??= bundle();
  return bundled;
}
