/**
 * Makes a fresh clone ready to run: the npm packages, and the programs that the application needs from the
 * system. Uses nothing but Node itself, since nothing else is there yet.
 */
import { spawn, spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

/** In words that an older Node.js knows too: it has to get as far as the sentence that asks for a newer one. */
export const root = join(fileURLToPath(import.meta.url), "../..");

/** Program to look for, or the path of something else, and the Debian packages that bring it. */
const TO_RUN = {
  // Not every kernel lets Chromium build its sandbox alone.
  chromium: "chromium chromium-sandbox",
  "dbus-run-session": "dbus-daemon",
  "gnome-keyring-daemon": "gnome-keyring",
  zenity: "zenity",
  "xdg-open": "xdg-utils",
};
/** Where no ready-made part of a package is to be had, npm compiles it. */
const TO_COMPILE = { "g++": "g++", make: "make", python3: "python3" };
const TO_TEST = {
  ...TO_RUN,
  "chromium-headless-shell": "chromium-headless-shell",
  Xvfb: "xvfb",
  xauth: "xauth",
  openbox: "openbox",
  xdotool: "xdotool",
  oathtool: "oathtool",
  ip: "iproute2",
  nft: "nftables",
  openssl: "openssl",
  logger: "bsdutils",
  ps: "procps",
  "desktop-file-validate": "desktop-file-utils",
  gio: "libglib2.0-bin",
  // Other people's readers of what the vaults write.
  "/usr/lib/python3/dist-packages/nacl": "python3-nacl",
  "/usr/lib/python3/dist-packages/jsonschema": "python3-jsonschema",
  // Other readers of the YAML and the PDF files that the web app writes.
  "/usr/lib/python3/dist-packages/yaml": "python3-yaml",
  pdftotext: "poppler-utils",
  // Stands in front of the service, and copies its database while it runs.
  "/usr/sbin/nginx": "nginx-light",
  sqlite3: "sqlite3",
};

/** Fedora's Chromium, and Google Chrome, which opens the window as well. */
const NOT_ON_PATH = ["/usr/lib64/chromium-browser/chromium-browser", "/opt/google/chrome/chrome"];

export function onPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      // A snap may not write where the window's browser keeps its data.
      return realpathSync(join(folder, program)) !== "/usr/bin/snap";
    } catch {
      return false;
    }
  });
}

const run = (command, args, env = {}) =>
  new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: root, stdio: "inherit", env: { ...process.env, ...env } });
    child.on("error", reject);
    child.on("exit", (code) => resolve(code === 0));
  });

/**
 * KDE has a credential store of its own. A second one beside it would take its place with the next login, and have none of
 * the keys that the first one holds.
 */
const hasCredentialStore = () =>
  spawnSync("busctl", ["--user", "status", "org.freedesktop.secrets"], { stdio: "ignore" }).status === 0;

function listToRun() {
  if (onPath("gnome-keyring-daemon") || !hasCredentialStore()) return TO_RUN;
  const { "gnome-keyring-daemon": _, ...others } = TO_RUN;
  return others;
}

/** Ends the program with one sentence instead of a stack trace. */
export function fail(sentence) {
  console.error(`\n${sentence}\n`);
  process.exit(1);
}

const isThere = (name) =>
  name.startsWith("/")
    ? existsSync(name)
    : onPath(name) || (name === "chromium" && NOT_ON_PATH.some((path) => existsSync(path)));
const missing = (wanted) => Object.keys(wanted).filter((name) => !isThere(name));

async function installPrograms(wanted) {
  const packages = missing(wanted).flatMap((program) => wanted[program].split(" "));
  if (packages.length === 0) return;
  const list = [...new Set(packages)].join(" ");
  const hint = packages.includes("chromium") ? " On Ubuntu, install Google Chrome in Chromium's place." : "";
  if (process.getuid?.() !== 0 || !onPath("apt-get"))
    throw new Error(
      `Corvane Desktop needs these programs: ${list}. Install them (on Debian: sudo apt-get install ${list}) and try again.${hint}`,
    );
  console.log(`Installing ${list} …`);
  const env = { DEBIAN_FRONTEND: "noninteractive" };
  const install = ["install", "-yq", "--no-install-recommends", ...packages];
  if (!(await run("apt-get", ["update", "-q"], env)) || !(await run("apt-get", install, env)))
    throw new Error(`These programs could not be installed: ${list}. Install them and try again.`);
}

const readPackages = (file) => JSON.parse(readFileSync(join(root, file), "utf8")).packages;

/** npm notes at its end what it has installed; packages for other systems are missing there. */
function hasPackages() {
  try {
    const there = readPackages("node_modules/.package-lock.json");
    return Object.entries(readPackages("package-lock.json")).every(
      ([path, { version, optional }]) => path === "" || optional || there[path]?.version === version,
    );
  } catch {
    return false;
  }
}

/** The database is compiled here; for another version of Node.js it would not load. */
function hasDatabase() {
  try {
    createRequire(import.meta.url)("better-sqlite3/build/Release/better_sqlite3.node");
    return true;
  } catch {
    return false;
  }
}

async function installPackages() {
  if (hasPackages()) return;
  console.log("Installing the npm packages; this takes a few minutes …");
  if (!(await run("npm", ["ci", "--ignore-scripts", "--no-audit", "--no-fund", "--no-progress"])))
    throw new Error("The npm packages could not be installed; the lines above say why.");
}

async function compileDatabase() {
  if (hasDatabase()) return;
  // It compiles in three quarters of the time so, and is as fast.
  const env = { CFLAGS: "-O2", CXXFLAGS: "-O2" };
  // Headers that came with Node.js need no download.
  const own = join(process.execPath, "../..");
  if (existsSync(join(own, "include/node/node.h"))) env.npm_package_config_node_gyp_nodedir = own;
  const compile = () => run("npm", ["rebuild", "better-sqlite3"], env);
  if (await compile()) return;
  const isWithoutCompiler = missing(TO_COMPILE).length > 0;
  if (isWithoutCompiler) await installPrograms(TO_COMPILE);
  if (!isWithoutCompiler || !(await compile()))
    throw new Error("The database could not be compiled; the lines above say why.");
}

/** Waits for all, so that nothing goes on after the program has ended, and ends it with what has failed. */
async function finish(steps) {
  const results = await Promise.allSettled(steps);
  for (const { reason } of results) if (reason) fail(reason.message);
}

/**
 * Installs what is missing. The database compiles for a minute on one processor, and much can be done without it:
 * `meanwhile` does that, and waits for both, also when it fails.
 */
export async function prepare({ forTests = false, forService = false } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Corvane Desktop needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  // The service has no window.
  const programs = forTests ? TO_TEST : forService ? {} : listToRun();
  await finish([installPrograms(programs), installPackages()]);
  const compiling = finish([compileDatabase()]);
  return {
    async meanwhile(work) {
      const [done] = await Promise.allSettled([work(), compiling]);
      if (done.status === "rejected") throw done.reason;
      return done.value;
    },
  };
}
