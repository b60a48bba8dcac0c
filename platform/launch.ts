/** The application's entry. */
import { isSmokeTest } from "../core/selfCheck.ts";
import { messageOf } from "../core/shared/errors.ts";
import { startApplication } from "./application.ts";

/** A self-check runs at full speed, also while its window is covered. */
const UNTHROTTLED = [
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];

try {
  await startApplication(isSmokeTest() ? { flags: UNTHROTTLED, temporary: true } : {});
} catch (failure) {
  console.error(`[corvane-desktop] Corvane Desktop could not start: ${messageOf(failure)}`);
  process.exit(1);
}
