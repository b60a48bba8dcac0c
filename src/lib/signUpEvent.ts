/** Reports a finished sign-up once, unless the visitor has refused measurement. */
import type { telemetryApi } from "#common/api/telemetry.ts";
import { clientFor } from "./api/clientFor.ts";
import { readConsent } from "./consent/record.ts";
import { randomId } from "./randomId.ts";

const call = clientFor<typeof telemetryApi>();

export function reportSignUp(): void {
  const record = readConsent();
  if (record && !record.analytics) return;
  // No record counts as "unknown" and is still reported; a record that allows analytics gives
  // "granted".
  const consent = record ? "granted" : "unknown";
  const event = { event: "signup_completed", session_id: randomId(), props: {}, consent };
  // A failed report is dropped, so it neither disturbs the sign-up nor surfaces as an unhandled
  // rejection.
  call("POST /v1/events/track", { body: event }).catch(() => {});
}
