/** Makes the executable files `dw-daemon` and `dw` in `build/runtime`, or in the folder that is named. */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
// biome-ignore lint/correctness/useImportExtensions: a file with its types lies beside the script
import { bundleSentenceWorker } from "../tools/modelWorkers.mjs";

const root = join(import.meta.dirname, "..");
const folder = process.argv[2] ?? join(root, "build/runtime");

mkdirSync(folder, { recursive: true });
// Files without an extension are read as what this says.
writeFileSync(join(folder, "package.json"), '{ "type": "commonjs" }\n');

/**
 * A package brings its own Node.js beside the programs. Else it is the one that the database was compiled for: the desktop's
 * menu may find none, and a project another one. To Node.js the second line is a text and a comment.
 */
const builder = `'${process.execPath.replaceAll("'", "'\\''")}'`;
const LAUNCHER = `#!/bin/sh
":" //; own="$(dirname "$(readlink -f "$0")")/node"; [ -x "$own" ] || own=${builder}; [ -x "$own" ] || own=node; exec "$own" "$0" "$@"`;
const { nativeDependencies } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));

const worker = await bundleSentenceWorker();
writeFileSync(join(folder, worker.name), worker.source);

const programs = { "dw-daemon": "daemon/main.ts", dw: "cli/main.ts" };
await Promise.all(
  Object.entries(programs).map(async ([name, entry]) => {
    const outfile = join(folder, name);
    await build({
      entryPoints: [join(root, entry)],
      outfile,
      bundle: true,
      platform: "node",
      target: "node20",
      format: "cjs",
      mainFields: ["module", "main"],
      banner: { js: LAUNCHER },
      // Their native parts cannot stand in a script; Node.js finds them upwards from here.
      external: nativeDependencies,
      // Modules look for packages from where they lie, and this form of script has another word for it.
      define: { "import.meta.url": "__filename" },
      logLevel: "warning",
    });
    chmodSync(outfile, 0o755);
  }),
);
