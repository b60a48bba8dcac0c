/** The daemon as a process: settings from the environment, an orderly end on SIGTERM. */

import { DEFAULT_TOKEN_FILE, resolveEndpoint } from "#node/daemonAddress.ts";
import { isCodedError, messageOf, NEWER_DATA, NEWER_DATA_EXIT } from "#node/errors.ts";
import { followTimeZone } from "#node/followTimeZone.ts";
import { createInMemoryKeystore } from "#node/keystore.ts";
import { outlastFailures } from "#node/outlastFailures.ts";
import { isSmokeTest } from "#node/selfCheckMode.ts";
import { settings } from "#node/settings.ts";
import { endWithHost } from "./hostWatch.ts";
import { startDaemon } from "./index.ts";
import { LOCAL_PORT } from "./localHttp.ts";
import { createSystemKeystore } from "./services/secrets.ts";

// Comes before anything is written, so that files and folders created from here on are closed to
// the group and to others.
process.umask(0o077);
process.title = "dw-daemon";
outlastFailures(console.error);
followTimeZone();

const webOrigin = process.env.CORVANE_AUTH_ORIGIN || new URL(settings.webAppUrl).origin;

// A smoke test keeps its secrets in memory and asks for port 0, which lets the system pick a free
// one, so it does not collide with a running daemon.
startDaemon({
  endpoint: resolveEndpoint(),
  accountOrigin: webOrigin,
  secrets: isSmokeTest() ? createInMemoryKeystore() : createSystemKeystore(),
  tokenFile: DEFAULT_TOKEN_FILE,
  importPage: {
    origins: [
      webOrigin,
      // The same app inside the desktop window.
      `https://web.${settings.site}`,
    ],
    port: isSmokeTest() ? 0 : LOCAL_PORT,
  },
}).then(
  ({ server, stop }) => {
    // The process exits even if stopping fails. Each signal is handled once, so a second one of
    // the same kind does not start another stop.
    const end = () => void stop().finally(() => process.exit(0));
    process.once("SIGTERM", end);
    process.once("SIGINT", end);
    if (process.env.DRIFTWELL_HOST) endWithHost({ server, end });
  },
  (failure) => {
    console.error(`The runtime could not start: ${messageOf(failure)}`);
    // Data from a newer version has its own exit code, so that whoever launched the daemon can
    // tell it from other failures, which give 1.
    process.exit(isCodedError(failure) && failure.code === NEWER_DATA ? NEWER_DATA_EXIT : 1);
  },
);
