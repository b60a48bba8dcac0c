/** The application's entry. */

import { DISK_FULL_TEXT, isDiskFull, messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { isSmokeTest } from "#node/selfCheckMode.ts";
import { isolateSelfCheck } from "./selfCheckEnvironment.ts";

try {
  if (isSmokeTest()) await isolateSelfCheck();
  const { startApplication, UNTHROTTLED } = await import("./application.ts");
  await startApplication({
    withService: true,
    ...(isSmokeTest() && { flags: UNTHROTTLED, temporary: true }),
  });
} catch (failure) {
  log.error(`Corvane Desktop could not start: ${isDiskFull(failure) ? DISK_FULL_TEXT : messageOf(failure)}`);
  process.exit(1);
}
