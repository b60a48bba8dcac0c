/**
 * Builds what has changed since the last build. Each target names its sources; their names, sizes and times
 * make its stamp, with the settings that are built in, so that a start with nothing new costs a few milliseconds.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { root } from "./prepare.mjs";
import { prune, publish } from "./publish.mjs";

const vite = join(root, "node_modules/vite/bin/vite.js");
const common = ["package.json", "package-lock.json", "tools/build.mjs", "tools/modelWorkers.mjs", "common"];

/** Vite's lock keeps two builds out of one folder; here each has its own. */
const VITE_OPTIONS = ["--logLevel", "warn", "--bypass-lock", "--emptyOutDir", "--outDir"];
/** Files of an earlier build stay this long, for pages and tests that still run on it. */
const KEPT_MS = 60 * 60_000;

/** Name, sources, the program that builds it into the folder of a last argument, what must be there afterwards. */
const TARGETS = [
  {
    name: "web",
    sources: ["src", "ui", "public", "index.html", "vite.config.ts"],
    settings: Object.entries(process.env).filter(([name]) => name.startsWith("VITE_")),
    args: [vite, "build", ...VITE_OPTIONS],
    result: "dist/web/index.html",
  },
  {
    name: "renderer",
    sources: ["renderer", "ui", "public/favicon.svg", "core/bridge", "node/settings.ts"],
    args: [vite, "build", "renderer", ...VITE_OPTIONS],
    result: "dist/renderer/index.html",
  },
  {
    name: "core",
    sources: ["node", "core", "desktop"],
    args: [vite, "build", "desktop", ...VITE_OPTIONS],
    result: "dist/core/launch.js",
  },
  {
    name: "daemon",
    sources: ["node", "core", "daemon", "cli"],
    // The programs start with it.
    settings: [process.execPath],
    args: ["daemon/build.mjs"],
    result: "build/runtime/dw-daemon",
  },
  {
    name: "cloud",
    sources: ["node", "service"],
    args: [vite, "build", "service", ...VITE_OPTIONS],
    result: "dist/cloud/serve.js",
  },
];

/** Several targets share sources, which are looked at once. */
const known = new Map();

function stateOf(path) {
  const state = known.get(path) ?? lookAt(path);
  known.set(path, state);
  return state;
}

function lookAt(path) {
  const info = statSync(path, { throwIfNoEntry: false });
  if (!info) return "";
  if (!info.isDirectory()) return `${path}:${info.size}:${info.mtimeMs};`;
  const names = readdirSync(path)
    .filter((name) => !name.includes(".test."))
    .sort();
  return names.map((name) => stateOf(join(path, name))).join("");
}

function stampOf({ sources, settings = [] }) {
  const states = [...common, ...sources].map((source) => stateOf(join(root, source)));
  return createHash("sha256")
    .update(states.join(""))
    .update(JSON.stringify(settings.toSorted()))
    .digest("hex");
}

/** Quietly, what the program says is shown only when it fails. */
const run = (args, isQuiet) =>
  new Promise((resolve, reject) => {
    const stdio = isQuiet ? ["inherit", "pipe", "pipe"] : "inherit";
    const child = spawn(process.execPath, args, { cwd: root, stdio });
    const said = [];
    for (const output of [child.stdout, child.stderr]) output?.on("data", (piece) => said.push(piece));
    child.on("error", reject);
    child.on("close", (code, signal) => {
      if (code === 0) return resolve();
      process.stderr.write(Buffer.concat(said));
      reject(new Error(`${args.join(" ")} ended with ${code ?? signal}`));
    });
  });

function readMarker(name) {
  try {
    return JSON.parse(readFileSync(join(root, "dist/.stamps", name), "utf8"));
  } catch {
    return {};
  }
}

/** `fill` makes the target's files in a folder of this process alone, so builds at the same time don't meet. */
async function update({ name, result }, stamp, fill) {
  if (existsSync(join(root, result)) && readMarker(name).stamp === stamp) return;
  mkdirSync(join(root, "dist/.stamps"), { recursive: true });
  const staged = mkdtempSync(join(root, "dist/.staged-"));
  try {
    await fill(staged);
    const files = publish(staged, join(root, dirname(result)), readMarker(name).files);
    writeFileSync(join(root, "dist/.stamps", name), JSON.stringify({ stamp, files }));
  } finally {
    rmSync(staged, { recursive: true, force: true });
  }
}

const buildTarget = (target, isQuiet) =>
  update(target, stampOf(target), (staged) => {
    if (!isQuiet) console.log(`Building ${target.name} …`);
    return run([...target.args, staged], isQuiet);
  });

/** The window frames the web app's work pages from its own files. */
const FRAMED = { name: "framed", result: "dist/renderer/vendor-spa/index.html" };

async function copyWebAppIntoWindow() {
  const { stamp, files } = readMarker("web");
  if (!files) return;
  await update(FRAMED, stamp, (staged) => {
    for (const name of files) cpSync(join(root, "dist/web", name), join(staged, name));
  });
}

/** Removes what earlier builds left, `keptMs` after it was replaced. */
export function pruneBuilds(keptMs) {
  const framed = (readMarker(FRAMED.name).files ?? []).map((name) => join("vendor-spa", name));
  for (const { name, result } of TARGETS) {
    const { files } = readMarker(name);
    if (files && existsSync(join(root, result)))
      prune(join(root, dirname(result)), name === "renderer" ? [...files, ...framed] : files, keptMs);
  }
}

/** Builds the named targets; without names all of them. */
export async function build(names = [], { isQuiet = false } = {}) {
  const wanted = TARGETS.filter(({ name }) => names.length === 0 || names.includes(name));
  // When one fails, the others still end before the caller does.
  const results = await Promise.allSettled(wanted.map((target) => buildTarget(target, isQuiet)));
  for (const { reason } of results) if (reason) throw reason;
  await copyWebAppIntoWindow();
  pruneBuilds(KEPT_MS);
}

if (process.argv[1] === import.meta.filename) await build(process.argv.slice(2));
