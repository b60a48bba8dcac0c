/** `npm start`: prepares a fresh clone, builds what has changed, starts the cloud service and the application. */
import { spawn } from "node:child_process";
import { createConnection } from "node:net";
import { join } from "node:path";
import { build } from "./build.mjs";
import { fail, onPath, prepare, root } from "./prepare.mjs";

const CLOUD_PORT = Number(process.env.CORVANE_CLOUD_PORT ?? 4000);

if (process.platform === "linux" && !process.env.DISPLAY)
  fail(
    "Corvane Desktop opens a window, and this session has no display. Start it from a desktop session, or set DISPLAY. On a machine without a screen: xvfb-run npm start.",
  );

prepare();
try {
  await build();
} catch (failure) {
  fail(`Corvane Desktop could not be built: ${failure.message}. The lines above say why.`);
}

const answers = (port) =>
  new Promise((resolve) => {
    const socket = createConnection({ host: "127.0.0.1", port });
    socket.on("connect", () => {
      socket.destroy();
      resolve(true);
    });
    socket.on("error", () => resolve(false));
  });

const cloud = (await answers(CLOUD_PORT))
  ? undefined
  : spawn(process.execPath, [join(root, "dist/cloud/serve.js")], {
      cwd: root,
      // The channel says nothing: its end tells the service that this program has gone, however it went.
      stdio: ["ignore", "inherit", "inherit", "ipc"],
      env: { ...process.env, CORVANE_CLOUD_PORT: String(CLOUD_PORT) },
    });

// Keys live in the system's credential store, which is reached over the session bus.
const launch = [
  process.execPath,
  "--enable-source-maps",
  join(root, "dist/core/launch.js"),
  ...process.argv.slice(2),
];
const [command, ...args] =
  process.platform !== "linux" || process.env.DBUS_SESSION_BUS_ADDRESS || !onPath("dbus-run-session")
    ? launch
    : ["dbus-run-session", "--", ...launch];
const application = spawn(command, args, { cwd: root, stdio: "inherit", detached: true });

// The program that brings the bus keeps a signal to itself, so everybody in the group gets it.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.on(signal, () => application.pid && process.kill(-application.pid, signal));
application.on("error", (failure) => {
  cloud?.kill();
  fail(`Corvane Desktop could not be started: ${failure.message}`);
});
application.on("exit", (code) => {
  cloud?.kill();
  process.exitCode = code ?? 1;
});
