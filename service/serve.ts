/** The cloud service as a process of its own, for this computer only. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { openDatabase } from "#node/database.ts";
import { findDataFolder, findLocalPageFile } from "#node/serviceDataFolder.ts";
import { settings } from "#node/settings.ts";
import { originsFromEnvironment } from "#node/vendors/vendors.ts";
import { createCloud } from "./app.ts";
import { listen } from "./listen.ts";

process.umask(0o077);
process.title = "corvane-cloud";
// The terminal or the pipe that the application was started from may go before this process does.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});

const db = openDatabase(findDataFolder(), "cloud.sqlite");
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
server.once("listening", () => {
  const localPage = webOrigin + cloud.localPath;
  writeFileSync(
    findLocalPageFile(),
    `<!doctype html><meta http-equiv="refresh" content="0; url=${localPage}">`,
  );
  console.log(`[corvane-cloud] The web app is at ${webOrigin}`);
  console.log(`[corvane-cloud] First steps, and the mails it would send: ${localPage}`);
});
server.on("error", (failure: NodeJS.ErrnoException) => {
  const reason = failure.code === "EADDRINUSE" ? "another program uses its port" : failure.message;
  console.error(`The cloud service could not start: ${reason}.`);
  process.exit(1);
});

async function end() {
  server.close();
  await cloud.close();
  db.close();
  process.exit(0);
}
// "disconnect": whoever started the service through a channel has gone.
for (const event of ["SIGINT", "SIGTERM", "disconnect"]) process.once(event, () => void end());
if (process.connected === false) void end();
