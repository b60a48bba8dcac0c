/** The account service as a process of its own. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCheckpoints, keepLogYoung } from "#node/checkpoints.ts";
import type { Database } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { outlastFailures } from "#node/outlastFailures.ts";
import { findDataFolder, findLocalPageFile } from "#node/serviceDataFolder.ts";
import { settings } from "#node/settings.ts";
import { originsFromEnvironment } from "#node/vendors/vendors.ts";
import { type Cloud, createCloud } from "./app.ts";
import { confirmRemoval, openControl, sendCommand } from "./control.ts";
import { type Deployment, readDeployment, UnusableSetting } from "./deployment.ts";
import { listen } from "./listen.ts";
import { explainFileFailure, lockServiceFolder, openServiceDatabase } from "./serviceData.ts";
import { createLostFactor } from "./services/auth/lostFactor.ts";
import { compilePatterns } from "./services/compilePatterns.ts";
import { createDeparture } from "./services/departure.ts";
import { createDiskReserve, makeRoomToStart } from "./services/diskReserve.ts";
import { createOutgoingMail } from "./services/outgoingMail.ts";
import { findSettingFaults } from "./settingFaults.ts";

/** For whoever starts the service again when it ends: the same start would fail the same way. */
const NO_USE_TO_RESTART = 78;
/** For an end that hangs. After it, another signal ends the process at once. */
const END_PATIENCE_MS = 3_000;

// Takes every right from group and others on files created from here on: one asked for with mode
// 666 gets 600. It has to stand before run(), which makes the files in the data folder.
process.umask(0o077);
process.title = "corvane-cloud";
const log = (line: string) => console.log(`[corvane-cloud] ${line}`);
outlastFailures(log);

/**
 * Handles what run() throws before it returns. A fault with a known sentence ends with status 78,
 * since a new start would meet it again; anything else ends with 1 and may be tried again.
 */
function giveUp(failure: unknown): void {
  const unusable =
    failure instanceof UnusableSetting ? failure : explainFileFailure(failure, findDataFolder());
  const message = `The account service could not start: ${unusable?.message ?? messageOf(failure)}`;
  console.error(message);
  // Where a channel to the starter exists, this runs as the callback of send, because an exit
  // right after sending could lose the message.
  const end = () => process.exit(unusable ? NO_USE_TO_RESTART : 1);
  // The application shows the sentence.
  if (unusable && process.send) process.send({ startFailure: unusable.message }, end);
  else end();
}

function start(deployment: Deployment, db: Database, writeBack: () => Promise<void>): Cloud {
  return createCloud({
    db,
    webOrigin: deployment.webOrigin,
    webFolder: join(import.meta.dirname, "../web"),
    desktopOrigins: [`https://desktop.${settings.site}`, `https://web.${settings.site}`],
    vendorOrigins: originsFromEnvironment(process.env),
    env: process.env,
    writeBack,
    heavyThread: new URL("thread.js", import.meta.url),
    log,
  });
}

function run(): void {
  // Settings are read first, so an unusable one ends the start before the data folder is locked or
  // changed.
  const deployment = readDeployment(process.env, settings.localServiceOrigin);
  const folder = findDataFolder();
  // The lock precedes all other work in the folder. A second service fails here and never opens
  // the database that the first one is using.
  const lock = lockServiceFolder(folder);
  makeRoomToStart(folder);
  const db = openServiceDatabase(folder);
  const checkpoints = createCheckpoints(db);
  const cloud = start(deployment, db, checkpoints.writeBack);

  cloud.use(createDiskReserve).keep();
  cloud.use(createDeparture).repeatAll();
  // The router sorts its thousand paths with the first request, which then need not be somebody's.
  void cloud.request(`${deployment.webOrigin}/api/health`);
  // The listeners for "listening" and "error" must be attached without an await in between, or the
  // event could pass unheard.
  const server = listen(cloud, deployment.port, { hostname: deployment.hostname });
  server.once("listening", () => {
    void compilePatterns();
    for (const fault of findSettingFaults(process.env)) log(fault);
    log(`The web app is at ${deployment.webOrigin}`);
    if (cloud.firstAccountPath)
      log(`Create the first account with this link: ${deployment.webOrigin}${cloud.firstAccountPath}`);
    if (!cloud.localPath) {
      if (!process.env.CORVANE_SMTP_URL)
        log("No mail is sent: set CORVANE_SMTP_URL. Until then this log has the mails' links.");
      // A mail server that doesn't answer is only logged; the service goes on.
      cloud
        .use(createOutgoingMail)
        .verify()
        .catch((failure) => log(`No mail can be sent: the mail server says "${messageOf(failure)}"`));
      return;
    }
    const localPage = deployment.webOrigin + cloud.localPath;
    log(`First steps, and the mails it would send: ${localPage}`);
    // Written once the port is open, so that whoever opens the file finds the service answering.
    writeFileSync(
      findLocalPageFile(),
      `<!doctype html><meta http-equiv="refresh" content="0; url=${localPage}">`,
    );
  });
  // This event comes after run() has returned, so giveUp never sees it. The status is 1, as a port
  // in use may be free at the next start.
  server.on("error", (failure: NodeJS.ErrnoException) => {
    const reason =
      failure.code === "EADDRINUSE" ? `another program uses port ${deployment.port}` : failure.message;
    console.error(`The account service could not start: ${reason}.`);
    process.exit(1);
  });

  const control = openControl(
    folder,
    { remove: cloud.use(createDeparture).remove, "end-second-factor": cloud.use(createLostFactor) },
    cloud.use(createDiskReserve).spend,
  );
  control.catch((failure) => log(`No command can reach this service: ${messageOf(failure)}`));
  let endingSince: number | undefined;
  // Closes in the reverse order of opening: requests and commands first, then the checkpoints,
  // then the database they write to. The lock goes last, so that the next service finds the files
  // closed.
  async function end(reason: string) {
    // A Ctrl+C comes twice, from the terminal and through npm. The second must not close the database under the first.
    if (endingSince !== undefined) {
      // With 3,000 ms of patience, a second signal after 500 ms is ignored and one after 4,000 ms
      // ends the process with 1. A "disconnect" never forces the end.
      if (reason !== "disconnect" && performance.now() - endingSince > END_PATIENCE_MS) process.exit(1);
      return;
    }
    // Set before the first await; otherwise a second signal would start the same closing again.
    endingSince = performance.now();
    server.close();
    // A control that never opened rejects here too. The failure is swallowed so that the database
    // is still closed.
    await control.then((closeControl) => closeControl()).catch(() => {});
    await cloud.close();
    await checkpoints.close();
    db.close();
    keepLogYoung(db.name);
    lock.close();
    process.exit(0);
  }
  // "disconnect": whoever started the service through a channel has gone.
  for (const event of ["SIGINT", "SIGTERM", "disconnect"]) process.on(event, () => void end(event));
  // The channel may have closed before the listener was attached, and "disconnect" doesn't come
  // twice. Without a channel the value is undefined, hence the strict comparison.
  if (process.connected === false) void end("disconnect");
}

const COMMANDS = ["remove", "end-second-factor"];
const USAGE = `"remove ada@example.org" deletes the account of whoever has left, and "end-second-factor ada@example.org" lets in who has lost phone and recovery codes. Without a command, the service starts.`;

/** What the operator wants of the service that runs already. */
async function runCommand([name = "", address, ...more]: readonly string[]): Promise<void> {
  try {
    // "remove ada" fails here for want of an "@", and so does a third word: the usage is shown and
    // nothing is sent.
    if (!COMMANDS.includes(name) || !address?.includes("@") || more.length > 0) throw new Error(USAGE);
    // A script has nobody to ask.
    if (name === "remove" && process.stdin.isTTY) await confirmRemoval(address);
    for (const line of await sendCommand(findDataFolder(), name, address)) console.log(line);
  } catch (failure) {
    console.error(messageOf(failure));
    // Sets the status without exiting, so that the output can still be written.
    process.exitCode = 1;
  }
}

const command = process.argv.slice(2);
// With arguments the process is only a messenger to the running service: it takes no lock and
// opens no database.
if (command.length > 0) void runCommand(command);
else
  try {
    run();
  } catch (failure) {
    giveUp(failure);
  }
