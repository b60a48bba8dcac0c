/**
 * Builds what has changed since the last build. Each target names its sources; their names, sizes and times
 * make its stamp, so that a start with nothing new costs a few milliseconds.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { root } from "./prepare.mjs";

const vite = join(root, "node_modules/vite/bin/vite.js");
const common = ["package-lock.json", "tools/build.mjs"];

/** Name, sources, the program that builds it, what must be there afterwards. */
const TARGETS = [
  {
    name: "web",
    sources: ["src", "ui", "public", "index.html", "vite.config.ts", "core/settings.ts"],
    args: [vite, "build", "--logLevel", "warn"],
    result: "dist/web/index.html",
  },
  {
    name: "renderer",
    sources: ["renderer", "ui", "public/favicon.svg", "core/bridge", "core/settings.ts"],
    args: [vite, "build", "renderer", "--logLevel", "warn"],
    result: "dist/renderer/index.html",
  },
  {
    name: "core",
    sources: ["core", "platform"],
    args: [vite, "build", "core", "--logLevel", "warn"],
    result: "dist/core/launch.js",
  },
  {
    name: "daemon",
    sources: ["core", "platform"],
    args: ["platform/daemon/build.mjs"],
    result: "build/runtime/dw-daemon",
  },
  {
    name: "cloud",
    sources: ["core", "platform"],
    args: [vite, "build", "platform/cloud", "--logLevel", "warn"],
    result: "dist/cloud/serve.js",
  },
];

function addTo(hash, path) {
  const info = statSync(path, { throwIfNoEntry: false });
  if (!info) return;
  if (!info.isDirectory()) hash.update(`${path}:${info.size}:${info.mtimeMs};`);
  else for (const name of readdirSync(path).sort()) addTo(hash, join(path, name));
}

function stampOf(sources) {
  const hash = createHash("sha256");
  for (const source of [...common, ...sources]) addTo(hash, join(root, source));
  return hash.digest("hex");
}

const run = (args) =>
  new Promise((resolve, reject) => {
    const child = spawn(process.execPath, args, { cwd: root, stdio: "inherit" });
    child.on("error", reject);
    child.on("exit", (code) =>
      code === 0 ? resolve() : reject(new Error(`${args.join(" ")} ended with ${code}`)),
    );
  });

async function buildTarget({ name, sources, args, result }) {
  const marker = join(root, "dist/.stamps", name);
  const stamp = stampOf(sources);
  const done = existsSync(join(root, result)) && existsSync(marker) && readFileSync(marker, "utf8") === stamp;
  if (done) return false;
  console.log(`Building ${name} …`);
  await run(args);
  mkdirSync(join(root, "dist/.stamps"), { recursive: true });
  writeFileSync(marker, stamp);
  return true;
}

export async function build() {
  const changed = await Promise.all(TARGETS.map(buildTarget));
  // The window frames the web app's work pages from its own files.
  const framed = join(root, "dist/renderer/vendor-spa");
  if (changed[0] || changed[1] || !existsSync(framed)) {
    rmSync(framed, { recursive: true, force: true });
    cpSync(join(root, "dist/web"), framed, { recursive: true });
  }
}

if (process.argv[1] === import.meta.filename) await build();
