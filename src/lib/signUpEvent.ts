/** Reports a finished sign-up once, unless the visitor has refused measurement. */
import { apiClient } from "./api/client.ts";
import { readConsent } from "./consent/record.ts";
import { randomId } from "./randomId.ts";

export function reportSignUp(): void {
  const record = readConsent();
  if (record && !record.analytics) return;
  const consent = record ? "granted" : "unknown";
  const event = { event: "signup_completed", session_id: randomId(), props: {}, consent };
  apiClient.post("/v1/events/track", event).catch(() => {});
}
