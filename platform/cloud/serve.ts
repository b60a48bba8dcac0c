/** The cloud service as a process of its own, for this computer only. */
import { homedir } from "node:os";
import { join } from "node:path";
import { settings } from "../../core/settings.ts";
import { openDatabase } from "../database.ts";
import { originsFromEnvironment } from "../models/vendors.ts";
import { createCloud } from "./app.ts";
import { listen } from "./listen.ts";

/**
 * An explicit folder wins over the platform's usual place. `||` makes an empty variable count as
 * unset, so an empty `XDG_DATA_HOME` still leads to `.local/share` in the home folder.
 */
function dataFolder({ env, platform } = process): string {
  if (env.CORVANE_CLOUD_DATA) return env.CORVANE_CLOUD_DATA;
  if (platform === "win32")
    return join(env.LOCALAPPDATA || join(homedir(), "AppData/Local"), "Corvane Cloud");
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Corvane Cloud");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "corvane-cloud");
}

// Must run before the database is opened: files created from here on lose all rights for group and
// others, so a usual mode of 0o666 becomes 0o600.
process.umask(0o077);
process.title = "corvane-cloud";
// The terminal or the pipe that the application was started from may go before this process does.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});

const db = openDatabase(dataFolder(), "cloud.sqlite");
const webOrigin = new URL(settings.webAppUrl).origin;
const cloud = createCloud({
  db,
  webOrigin,
  webFolder: join(import.meta.dirname, "../web"),
  desktopOrigins: [`https://desktop.${settings.site}`, `https://web.${settings.site}`],
  vendorOrigins: originsFromEnvironment(process.env),
  env: process.env,
  log: (line) => console.log(`[corvane-cloud] ${line}`),
});

const server = listen(cloud, Number(new URL(webOrigin).port));
// Waits for the port to be taken, so no address is announced for a service that failed to start.
server.once("listening", () => {
  console.log(`[corvane-cloud] The web app is at ${webOrigin}`);
  console.log(`[corvane-cloud] First steps, and the mails it would send: ${webOrigin}${cloud.localPath}`);
});
server.on("error", (failure: NodeJS.ErrnoException) => {
  const reason = failure.code === "EADDRINUSE" ? "another program uses its port" : failure.message;
  console.error(`The cloud service could not start: ${reason}.`);
  process.exit(1);
});

/**
 * The order matters: no new connections, then the cloud finishes, and only then does the database
 * that it works with close.
 */
async function end() {
  server.close();
  await cloud.close();
  db.close();
  process.exit(0);
}
// "disconnect": whoever started the service through a channel has gone.
for (const event of ["SIGINT", "SIGTERM", "disconnect"]) process.once(event, () => void end());
// If the channel closed before the listener above was attached, its event will not come again. The
// strict comparison matters, because `connected` is undefined without a channel, and a service
// started from a terminal must keep running.
if (process.connected === false) void end();
