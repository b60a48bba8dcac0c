/** What the clients report about themselves, also before anybody has signed in. */
import { type Contract, reply } from "./contract.ts";
import { jsonObject } from "./schemas.ts";

const report = { access: "public", body: jsonObject, reply: reply<{ tracked: boolean }>() } as const;

export const telemetryApi = {
  "GET /health": { access: "public", reply: reply<{ ok: true; service: "corvane" }>() },
  "POST /v1/consent": report,
  "POST /v1/analytics/event": report,
  "POST /v1/events/track": report,
  "POST /v1/telemetry/event": report,
  "POST /v1/telemetry/routing": report,
} satisfies Contract;
