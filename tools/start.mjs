/** `npm start`: prepares a fresh clone, builds what has changed, and starts the application, which starts the service. */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { build } from "./build.mjs";
import { fail, onPath, prepare, root } from "./prepare.mjs";
import { onOwnBus } from "./sessionBus.mjs";

const isLinux = process.platform === "linux";

/**
 * Starts a program that knows by the end of its channel that this one has gone, however it went. In a group of
 * its own it hears no Ctrl+C, so that it ends in order, and before this program does.
 */
function begin(command, args, stdio = ["ignore", "inherit", "inherit", "ipc"]) {
  const child = spawn(command, args, { cwd: root, stdio, detached: true });
  const ended = new Promise((resolve) => {
    child.on("exit", (code) => resolve(code ?? 1));
    child.on("error", (failure) => {
      console.error(`${command} could not be started: ${failure.message}`);
      resolve(1);
    });
  });
  return {
    ended,
    end: () => child.connected && child.disconnect(),
    kill: () => process.kill(-child.pid, "SIGKILL"),
  };
}

function beginApplication() {
  const program = [process.execPath, join(root, "dist/core/launch.js"), ...process.argv.slice(2)];
  // Keys live in the system's credential store, which is reached over the session bus.
  if (!isLinux || process.env.DBUS_SESSION_BUS_ADDRESS || !onPath("dbus-run-session"))
    return begin(program[0], program.slice(1));
  const { command, args, stdio } = onOwnBus(program, "ipc");
  return begin(command, args, stdio);
}

if (isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
  fail(
    "Corvane Desktop opens a window, and this session has no display. Start it from a desktop session, or set DISPLAY. On a machine without a screen, install xvfb and type: xvfb-run npm start",
  );
if (!existsSync(join(root, "dist/core/launch.js")))
  console.log(
    "Corvane Desktop starts for the first time: it installs what it needs and builds itself. This takes a few minutes, later starts take seconds.\n",
  );
const { meanwhile } = await prepare();
await meanwhile(() => build([], { isQuiet: true })).catch(() =>
  fail("Corvane Desktop could not be built; the lines above say why."),
);

const application = beginApplication();
let askedAt;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.on(signal, () => {
    askedAt ??= performance.now();
    // Who asks again does not want to wait; npm passes on a Ctrl+C that has arrived here already.
    if (performance.now() - askedAt > 1_000) application.kill();
    application.end();
  });
process.exitCode = await application.ended;
