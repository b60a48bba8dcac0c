/**
 * The core process from its first line to its last: one instance, the daemon, the window, and a fixed order
 * in which everything ends. What serves the bridge is put together in `wiring/`.
 */
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { isSmokeTest, selfCheckFolder } from "#node/selfCheckMode.ts";
import { settings } from "#node/settings.ts";
import { createBridgeEventBus } from "./bridge/eventBus.ts";
import { buildIsolationScript } from "./bridge/isolationScript.ts";
import { createBridgeRegistration } from "./bridge/registration.ts";
import { findCorvaneDeepLink, isLocalMailsLink, sanitizeLaunchArgv } from "./deepLinks.ts";
import { createMainWindow } from "./mainWindow.ts";
import { createOsIntegration, type OsIntegration } from "./osIntegration.ts";
import { dataPath } from "./paths.ts";
import { resolveAccountAppUrl } from "./runtime/account/accountSession.ts";
import { installOsErrorLogging, type ProcessLike } from "./runtime/osLog/osLogWiring.ts";
import { createRuntimeSupervisor } from "./runtime/runtimeSupervisor.ts";
import { ensureSharedTray, resolveTrayBinary } from "./runtime/sharedTray.ts";
import type { Shell } from "./shell/types.ts";
import { createStartFailure, type StartFailure } from "./startFailure.ts";
import type { Core } from "./wiring/core.ts";
import { createDialogs } from "./wiring/dialogs.ts";
import { createProviderGroups } from "./wiring/groups.ts";
import { runtimeFile } from "./wiring/runtimeFile.ts";
import { createStores } from "./wiring/stores.ts";
import type { PeerEngineSource } from "./wsp/engineTypes.ts";

export interface CoreOptions {
  shell: Shell;
  appVersion: string;
  loadPeerEngine?: PeerEngineSource;
  /** Runs only in the one instance that stays. */
  startService?: () => Promise<void>;
  /** The address that leads a browser to the mails of that service. */
  localMailsUrl?: string;
  env?: NodeJS.ProcessEnv;
  argv?: string[];
  processLike?: ProcessLike;
}

/** Resolves when the first window exists, or when there will be none. A failed start ends the process. */
export async function startCore(options: CoreOptions): Promise<void> {
  const { shell, env = process.env, processLike = process } = options;
  const smokeTest = isSmokeTest(env);
  const startFailure = createStartFailure({ shell, smokeTest });
  let started = false;
  installOsErrorLogging({ app: shell, processLike });
  // With a window there is work that would be lost; before that nobody could end the process.
  processLike.on("uncaughtException", (failure) => {
    if (!started) void startFailure.report(failure);
  });
  try {
    await run({ ...options, env, smokeTest, startFailure });
    started = true;
  } catch (failure) {
    await startFailure.report(failure);
  }
}

interface RunOptions extends CoreOptions {
  env: NodeJS.ProcessEnv;
  smokeTest: boolean;
  startFailure: StartFailure;
}

async function run({
  shell,
  appVersion,
  loadPeerEngine,
  startService,
  localMailsUrl,
  env,
  argv = process.argv,
  smokeTest,
  startFailure,
}: RunOptions) {
  // Before anything is built: no store may ever see the user's own data in a self-check.
  if (smokeTest) shell.paths.userData = selfCheckFolder();
  const appUrl = resolveAccountAppUrl(env.CORVANE_APP_URL || settings.webAppUrl);
  process.env.CORVANE_AUTH_ORIGIN = new URL(appUrl).origin;
  const devServerUrl = shell.packaged ? undefined : env.CORVANE_DEV_SERVER_URL || undefined;

  const pendingDeepLinks: string[][] = [];
  let osIntegration: OsIntegration | undefined;
  let stopDaemon = () => {};
  let quitting = false;

  const events = createBridgeEventBus();
  const core: Core = {
    shell,
    appVersion,
    appUrl,
    smokeTest,
    events,
    stores: createStores({ shell, smokeTest }),
    dialogs: createDialogs(shell),
    loadPeerEngine,
    osIntegration: () => osIntegration,
  };
  const { groups, providers, runtimeStatus, confirmEnd, finishAnswers } = createProviderGroups(core);
  const registerBridge = createBridgeRegistration({ shell });

  function openLocalMails() {
    if (!localMailsUrl) return;
    shell.openExternal(localMailsUrl).catch((failure) => {
      log.warn(`The service's mails could not be opened: ${messageOf(failure)}`);
    });
  }

  const createWindow = () =>
    createMainWindow({
      shell,
      isolationScript: buildIsolationScript(),
      appUrl,
      devServerUrl,
      smokeTest,
      openLocalMails,
      connect(window, rendererEntry) {
        for (const group of groups) group.attachWindow?.(window);
        registerBridge(window, { ...providers(), eventBus: events, rendererEntry });
        osIntegration?.attachWindow(window);
      },
      onFailure(failure) {
        if (!quitting) void startFailure.report(failure);
      },
    });

  const follow = (links: string[]) => {
    if (osIntegration) osIntegration.routeArgv(links);
    else pendingDeepLinks.push(links);
  };
  shell.on("second-instance", (launchArgv) => {
    if (launchArgv.some(isLocalMailsLink)) openLocalMails();
    else follow(sanitizeLaunchArgv(launchArgv));
  });
  shell.on("open-url", (url) => (isLocalMailsLink(url) ? openLocalMails() : follow([url])));
  shell.on("all-windows-closed", () => {
    if (!smokeTest && osIntegration?.hasSharedTray()) return;
    // A window that never opened closes too, and its reason comes in the same turn.
    setImmediate(() => {
      if (!startFailure.reported()) shell.quit();
    });
  });
  shell.on("before-quit", async () => {
    quitting = true;
    // They need the vaults and the daemon.
    await finishAnswers();
    for (const group of groups.toReversed()) {
      try {
        group.stop?.();
      } catch (failure) {
        log.error(messageOf(failure));
      }
    }
    osIntegration?.beginQuit();
    osIntegration?.dispose();
    stopDaemon();
  });

  if (!(await shell.acquireInstanceLock(argv))) return shell.quit();
  await startService?.();
  // A self-check has settings of its own, which must not get into the user's menu.
  if (!env.PORTABLE_EXECUTABLE_FILE && !smokeTest) {
    const entry = shell.developmentLaunch && argv[1] ? [resolve(argv[1])] : [];
    // A start from the menu or by a link must find the same service, and begins in another folder.
    const { CORVANE_APP_URL, CORVANE_CLOUD_PORT, CORVANE_CLOUD_DATA: data } = env;
    const serviceSettings = Object.entries({
      CORVANE_APP_URL,
      CORVANE_CLOUD_PORT,
      CORVANE_CLOUD_DATA: data && resolve(data),
    }).flatMap(([name, value]) => (value ? [`${name}=${value}`] : []));
    const prefix = serviceSettings.length > 0 ? ["env", ...serviceSettings] : [];
    shell.registerScheme("corvane", [...prefix, process.execPath, ...entry, "--"]).catch((failure) => {
      log.warn(`corvane:// links could not be registered: ${messageOf(failure)}`);
    });
  }

  await shell.ready();
  if (quitting) return;
  const logPath = dataPath(shell, "daemonLog");
  const supervisor = createRuntimeSupervisor({
    runtimePath: runtimeFile(shell, "dw-daemon", env.DRIFTWELL_RUNTIME_BINARY),
    logPath,
    statusProvider: runtimeStatus,
  });
  stopDaemon = supervisor.stop;
  const runtime = await supervisor.ensureStarted();
  // No pause from here to the window: a link that came in between would make a second one.
  if (quitting) return;
  log.info(`runtime: ${runtime.state}${runtime.owned ? " (managed)" : ""}`);
  if (!runtime.daemonConnected) {
    const itsLog = existsSync(logPath) ? ` Its log is ${logPath}` : "";
    log.warn(`${runtime.message}${itsLog}`);
  }
  osIntegration = createOsIntegration({
    shell,
    ensureTray: () => ensureSharedTray({ trayBinary: resolveTrayBinary() }),
    createWindow,
    confirmEnd,
    smokeTest,
  });
  if (smokeTest) log.info("os-integration:created");
  osIntegration.start();
  if (smokeTest) log.info("os-integration:started");
  for (const group of groups) group.beforeWindow?.();
  createWindow();
  if (argv.some(isLocalMailsLink)) openLocalMails();
  if (findCorvaneDeepLink(argv)) osIntegration.routeArgv(argv);
  for (const links of pendingDeepLinks.splice(0)) osIntegration.routeArgv(links);
  shell.on("activate", () => {
    if (shell.windows().length === 0) createWindow();
  });
}
