/** The application as one call: makes the desktop shell on Chromium and hands it to the core process. */
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { startCore } from "#core/main.ts";
import { rendererFile } from "#core/paths.ts";
import { messageOf } from "#node/errors.ts";
import { followTimeZone } from "#node/followTimeZone.ts";
import { log } from "#node/log.ts";
import { findLocalPageFile } from "#node/serviceDataFolder.ts";
import { settings } from "#node/settings.ts";
import { requireDatabase } from "./requireDatabase.ts";
import { superviseService } from "./serviceSupervisor.ts";
import { type ChromiumShellOptions, createChromiumShell } from "./shell/index.ts";

function applicationFolder(): string {
  let folder = import.meta.dirname;
  while (!existsSync(join(folder, "package.json")) && folder !== dirname(folder)) folder = dirname(folder);
  return folder;
}

function userDataFolder({ env, platform } = process): string {
  if (platform === "win32") return join(env.APPDATA || join(homedir(), "AppData/Roaming"), "Corvane Desktop");
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Corvane Desktop");
  return join(env.XDG_CONFIG_HOME || join(homedir(), ".config"), "corvane-desktop");
}

/** Flags for a window that runs at full speed also while it is covered: nobody looks at that of a check. */
export const UNTHROTTLED = [
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];

export interface ApplicationOptions extends Pick<ChromiumShellOptions, "flags" | "network" | "temporary"> {
  /** Without it, whoever starts the application brings the account service. */
  readonly withService?: boolean;
}

export async function startApplication({ withService = false, ...options }: ApplicationOptions = {}) {
  followTimeZone();
  const application = applicationFolder();
  // A packaged application lies in `resources/app`, with the runtime beside it.
  const packaged = basename(dirname(application)) === "resources";
  const { version } = JSON.parse(readFileSync(join(application, "package.json"), "utf8")) as {
    version: string;
  };
  const shell = await createChromiumShell({
    application,
    resources: packaged ? dirname(application) : application,
    userData: userDataFolder(),
    packaged,
    // Node.js always gets the entry script first.
    developmentLaunch: true,
    rendererFolder: dirname(rendererFile({ paths: { application, resources: "", userData: "" } })),
    site: settings.site,
    apiOrigin: settings.apiOrigin,
    ...options,
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => shell.quit());
  // Whoever started the application through a channel has gone, or wants it to end.
  process.once("disconnect", () => shell.quit());
  if (process.connected === false) shell.quit();
  await startCore({
    shell,
    appVersion: version,
    ...(withService && {
      async startService() {
        requireDatabase(application);
        // A window that belongs to a team's service needs none of its own.
        if (settings.apiOrigin !== settings.localServiceOrigin) return;
        await superviseService({
          program: join(application, "dist/cloud/serve.js"),
          origin: settings.apiOrigin,
          // Who names a service means it, whosever it is.
          ...(process.env.CORVANE_APP_URL && { ownerOf: async () => undefined }),
          showFailure: (message) =>
            void shell
              .showError({ title: "The account service could not start", message })
              .catch((failure) => log.warn(`A message could not be shown: ${messageOf(failure)}`)),
        });
      },
    }),
    localMailsUrl: pathToFileURL(findLocalPageFile()).href,
    loadPeerEngine: async () => (await import("./wsp3/engine.ts")).peerEngine,
  });
}
