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
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { root } from "./prepare.mjs";

const vite = join(root, "node_modules/vite/bin/vite.js");
const common = ["package-lock.json", "tools/build.mjs", "common"];

/** Name, sources, the program that builds it, what must be there afterwards. */
const TARGETS = [
  {
    name: "web",
    sources: ["src", "ui", "public", "index.html", "vite.config.ts"],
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

function stampOf(sources) {
  const states = [...common, ...sources].map((source) => stateOf(join(root, source)));
  // The pages carry the address of the cloud service.
  return createHash("sha256")
    .update(`${process.env.CORVANE_CLOUD_PORT};${states.join("")}`)
    .digest("hex");
}

const run = (args) =>
  new Promise((resolve, reject) => {
    const child = spawn(process.execPath, args, { cwd: root, stdio: "inherit" });
    child.on("error", reject);
    child.on("exit", (code, signal) =>
      code === 0 ? resolve() : reject(new Error(`${args.join(" ")} ended with ${code ?? signal}`)),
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

/** Builds the named targets; without names all of them. */
export async function build(names = []) {
  const isWanted = ({ name }) => names.length === 0 || names.includes(name);
  // When one fails, the others still end before the caller does.
  const results = await Promise.allSettled(TARGETS.map((target) => isWanted(target) && buildTarget(target)));
  for (const { reason } of results) if (reason) throw reason;
  const [web, renderer] = results.map(({ value }) => value);
  // The window frames the web app's work pages from its own files.
  const framed = join(root, "dist/renderer/vendor-spa");
  const hasBoth = TARGETS.slice(0, 2).every(({ result }) => existsSync(join(root, result)));
  if (hasBoth && (web || renderer || !existsSync(framed))) {
    const copy = `${framed}.new`;
    for (const folder of [framed, copy]) rmSync(folder, { recursive: true, force: true });
    cpSync(join(root, "dist/web"), copy, { recursive: true });
    renameSync(copy, framed);
  }
}

if (process.argv[1] === import.meta.filename) await build(process.argv.slice(2));
