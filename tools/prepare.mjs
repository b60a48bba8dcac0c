/**
 * Makes a fresh clone ready to run: the npm packages, and the programs that the application needs from the
 * system. Uses nothing but Node itself, since nothing else is there yet.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";

export const root = join(import.meta.dirname, "..");

/** Program to look for, and the Debian package that brings it. */
const TO_RUN = {
  chromium: "chromium",
  "dbus-run-session": "dbus-daemon",
  "gnome-keyring-daemon": "gnome-keyring",
  zenity: "zenity",
  "xdg-open": "xdg-utils",
};
const TO_TEST = {
  ...TO_RUN,
  Xvfb: "xvfb",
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

function installPrograms(wanted) {
  const packages = Object.entries(wanted)
    .filter(([program]) => !onPath(program))
    .map(([, name]) => name);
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

function installPackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const marker = join(root, "node_modules", ".installed");
  if (existsSync(marker) && readFileSync(marker, "utf8") === lock) return;
  console.log("Installing the npm packages …");
  if (!run("npm", ["ci", "--no-audit", "--no-fund"]))
    fail("The npm packages could not be installed; the lines above say why.");
  writeFileSync(marker, lock);
}

export function prepare({ forTests = false } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Corvane Desktop needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  installPrograms(forTests ? TO_TEST : TO_RUN);
  installPackages();
}
