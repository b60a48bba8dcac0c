/**
 * Makes a fresh clone ready to run: the npm packages, and the programs that the application needs from the
 * system. Uses nothing but Node itself, since nothing else is there yet.
 */
import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { delimiter, join } from "node:path";

export const root = join(import.meta.dirname, "..");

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

export function onPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

function run(command, args, env = {}) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: "inherit",
    env: { ...process.env, ...env },
  });
  if (error) throw error;
  return status === 0;
}

/** Ends the program with one sentence instead of a stack trace. */
export function fail(sentence) {
  console.error(`\n${sentence}\n`);
  process.exit(1);
}

const missing = (wanted) =>
  Object.keys(wanted).filter((name) => !(name.startsWith("/") ? existsSync(name) : onPath(name)));

function installPrograms(wanted) {
  const packages = missing(wanted).flatMap((program) => wanted[program].split(" "));
  if (packages.length === 0) return;
  const list = [...new Set(packages)].join(" ");
  if (process.getuid?.() !== 0 || !onPath("apt-get"))
    fail(
      `Corvane Desktop needs these programs: ${list}. Install them (on Debian: sudo apt-get install ${list}) and try again.`,
    );
  console.log(`Installing ${list} …`);
  const env = { DEBIAN_FRONTEND: "noninteractive" };
  const install = ["install", "-yq", "--no-install-recommends", ...packages];
  if (!run("apt-get", ["update", "-q"], env) || !run("apt-get", install, env))
    fail(`These programs could not be installed: ${list}. Install them and try again.`);
}

/** npm notes at its end what it has installed; packages for other systems are missing there. */
function isInstalled() {
  const packagesOf = (file) => JSON.parse(readFileSync(join(root, file), "utf8")).packages;
  try {
    const there = packagesOf("node_modules/.package-lock.json");
    // Compiled for another version of Node.js it would not load.
    createRequire(import.meta.url)("better-sqlite3/build/Release/better_sqlite3.node");
    return Object.entries(packagesOf("package-lock.json")).every(
      ([path, { version, optional }]) => path === "" || optional || there[path]?.version === version,
    );
  } catch {
    return false;
  }
}

function installPackages() {
  if (isInstalled()) return;
  console.log("Installing the npm packages; this takes a few minutes …");
  // The database compiles in three quarters of the time so, and is as fast.
  const env = { CFLAGS: "-O2", CXXFLAGS: "-O2" };
  // Headers that came with Node.js need no download.
  const own = join(process.execPath, "../..");
  if (existsSync(join(own, "include/node/node.h"))) env.npm_package_config_node_gyp_nodedir = own;
  const install = () => run("npm", ["ci", "--no-audit", "--no-fund"], env);
  if (install()) return;
  if (missing(TO_COMPILE).length > 0) {
    installPrograms(TO_COMPILE);
    if (install()) return;
  }
  fail("The npm packages could not be installed; the lines above say why.");
}

export function prepare({ forTests = false, forService = false } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Corvane Desktop needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  // The service has no window.
  if (!forService) installPrograms(forTests ? TO_TEST : TO_RUN);
  installPackages();
}
