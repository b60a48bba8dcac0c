/** The application's entry. */
import { isSmokeTest } from "../core/selfCheck.ts";
import { messageOf } from "../core/shared/errors.ts";
import { log } from "../core/shared/log.ts";
import { isolateSelfCheck } from "./selfCheckEnvironment.ts";

try {
  // The application is imported only after this, so in a self-check its modules load once the
  // isolation is done. A failure of that import also ends in the catch below.
  if (isSmokeTest()) await isolateSelfCheck();
  const { startApplication, UNTHROTTLED } = await import("./application.ts");
  await startApplication({
    withService: true,
    ...(isSmokeTest() && { flags: UNTHROTTLED, temporary: true }),
  });
} catch (failure) {
  log.error(`Corvane Desktop could not start: ${messageOf(failure)}`);
  process.exit(1);
}
