/** The application's entry. */

import { DISK_FULL_TEXT, isDiskFull, messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { isSmokeTest } from "#node/selfCheckMode.ts";
import { isolateSelfCheck } from "./selfCheckEnvironment.ts";
import { findNamedService } from "./shell/desktop/scheme.ts";

const { env } = process;
try {
  if (isSmokeTest()) await isolateSelfCheck();
  else if (env.CORVANE_APP_URL === undefined && !env.CORVANE_CLOUD_PORT && !env.CORVANE_CLOUD_DATA) {
    // After an update people type a plain `npm start`, which must not lead a team's member to an empty service.
    const service = await findNamedService();
    if (service) {
      env.CORVANE_APP_URL = service;
      log.info(
        `Opens ${service}, as the last start did. For this computer's own: CORVANE_APP_URL= npm start`,
      );
    }
  }
  const { startApplication, UNTHROTTLED } = await import("./application.ts");
  await startApplication({
    withService: true,
    ...(isSmokeTest() && { flags: UNTHROTTLED, temporary: true }),
  });
} catch (failure) {
  log.error(`Corvane Desktop could not start: ${isDiskFull(failure) ? DISK_FULL_TEXT : messageOf(failure)}`);
  process.exit(1);
}
