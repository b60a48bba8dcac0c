/** Makes the executable files `dw-daemon` and `dw` in `build/runtime`, or in the folder that is named. */
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

const root = join(import.meta.dirname, "../..");
const folder = process.argv[2] ?? join(root, "build/runtime");

mkdirSync(folder, { recursive: true });
// Files without an extension are read as what this says.
writeFileSync(join(folder, "package.json"), '{ "type": "commonjs" }\n');

const programs = { "dw-daemon": "platform/daemon/main.ts", dw: "platform/dw/main.ts" };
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
      banner: { js: "#!/usr/bin/env node" },
      // Their native parts cannot stand in a script; Node.js finds them upwards from here.
      external: ["better-sqlite3", "@napi-rs/keyring"],
      logLevel: "warning",
    });
    chmodSync(outfile, 0o755);
  }),
);
