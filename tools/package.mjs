/**
 * `npm run package`: makes a folder that holds all of Corvane Desktop and runs from wherever it is put, also on a
 * computer without Node.js. Only Chromium and the usual programs of a desktop must be there.
 */
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { build, pruneBuilds } from "./build.mjs";
import { fail, prepare, root } from "./prepare.mjs";

/** Packages need these only while npm installs them, or to draw what is only read here. */
const LEFT_OUT = ["prebuild-install", "@napi-rs/canvas"];
const SYSTEM = `${process.platform}-${process.arch}`;

const packageFolder = (name) => join(root, "node_modules", name);

/** The named packages and all that they need, as far as this system has it. */
function withNeeds(names, found = new Set()) {
  for (const name of names) {
    if (found.has(name) || LEFT_OUT.includes(name) || !existsSync(packageFolder(name))) continue;
    found.add(name);
    const { dependencies, optionalDependencies } = JSON.parse(
      readFileSync(join(packageFolder(name), "package.json"), "utf8"),
    );
    withNeeds(Object.keys({ ...dependencies, ...optionalDependencies }), found);
  }
  return found;
}

/** Leaves out sources, what the compiler left, and native parts for other systems. */
function isForRunning(path) {
  if (!statSync(path).isDirectory()) return /\.([cm]?js|json|node|so|dylib|dll)$|LICENSE/.test(path);
  if (basename(dirname(path)) === "prebuilds") return basename(path) === SYSTEM;
  return !["deps", "extensions", "obj", "obj.target", "src", "test"].includes(basename(path));
}

const LAUNCHER = `#!/bin/sh
# Starts Corvane Desktop, from wherever this folder lies.
here=$(dirname "$(readlink -f "$0")")
set -- "$here/resources/runtime/node" "$here/resources/app/dist/core/launch.js" "$@"
# Keys lie in the system's credential store, which is reached over the session bus.
if [ -z "\${DBUS_SESSION_BUS_ADDRESS:-}" ] && command -v dbus-run-session >/dev/null; then
  set -- dbus-run-session -- "$@"
fi
exec "$@"
`;

const SERVICE_LAUNCHER = `#!/bin/sh
# Starts the account service and its web app alone, without a window, or gives the running one a command.
# docs/operating.md has its settings and commands.
here=$(dirname "$(readlink -f "$0")")
exec "$here/resources/runtime/node" "$here/resources/app/dist/cloud/serve.js" "$@"
`;

const folder = resolve(process.argv[2] ?? join(root, "dist/corvane-desktop"));
if (existsSync(folder) && !existsSync(join(folder, "resources/runtime")))
  fail(`${folder} is there already and holds something else. Name another folder.`);
// A server, where no window opens, makes its folder too.
const { meanwhile } = await prepare({ forService: true });
await meanwhile(build);
pruneBuilds(0);

rmSync(folder, { recursive: true, force: true });
const resources = join(folder, "resources");
const application = join(resources, "app");
mkdirSync(application, { recursive: true });
for (const part of ["dist/core", "dist/renderer", "dist/cloud", "dist/web"])
  cpSync(join(root, part), join(application, part), { recursive: true });
const { name, version, type, nativeDependencies, dataDependencies } = JSON.parse(
  readFileSync(join(root, "package.json"), "utf8"),
);
writeFileSync(join(application, "package.json"), `${JSON.stringify({ name, version, type }, null, 2)}\n`);
cpSync(join(root, "build/runtime"), join(resources, "runtime"), { recursive: true });
copyFileSync(process.execPath, join(resources, "runtime/node"));
// Node.js looks for packages upwards, so the application and the runtime both find them here.
for (const needed of withNeeds([...nativeDependencies, ...dataDependencies]))
  cpSync(packageFolder(needed), join(resources, "node_modules", needed), {
    recursive: true,
    dereference: true,
    filter: withNeeds(dataDependencies).has(needed) ? (path) => !path.endsWith(".map") : isForRunning,
  });
const launcher = join(folder, "corvane-desktop");
for (const [file, script] of [
  [launcher, LAUNCHER],
  [join(folder, "corvane-service"), SERVICE_LAUNCHER],
]) {
  writeFileSync(file, script);
  chmodSync(file, 0o755);
}
mkdirSync(join(folder, "docs"));
copyFileSync(join(root, "docs/operating.md"), join(folder, "docs/operating.md"));
console.log(`Corvane Desktop ${version} is in ${folder}. Start it with ${launcher}`);
// A distribution's own Node.js is a small program, and most of it lies in libraries of the system.
if (process.config.variables.node_shared)
  console.log(
    "It runs only where your system's version of Node.js is installed as well. For other computers, make it with the Node.js of nodejs.org.",
  );
