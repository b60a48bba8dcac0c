/** The application's entry. */
import { isSmokeTest } from "../core/selfCheck.ts";
import { messageOf } from "../core/shared/errors.ts";
import { log } from "../core/shared/log.ts";
import { startApplication, UNTHROTTLED } from "./application.ts";

try {
  await startApplication(isSmokeTest() ? { flags: UNTHROTTLED, temporary: true } : {});
} catch (failure) {
  log.error(`Corvane Desktop could not start: ${messageOf(failure)}`);
  process.exit(1);
}
