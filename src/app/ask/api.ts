/** What the Ask widget asks of the service. */
import type { AskedQuestion, BugReport, helpApi } from "#common/api/help.ts";
import type { telemetryApi } from "#common/api/telemetry.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { withOwnKeys } from "../../lib/vault/ownKeys.ts";

/**
 * One client, typed by the help and telemetry routes together, carries all the requests here.
 * Nothing is caught, so a failed call is left to whoever made it.
 */
const call = clientFor<typeof helpApi & typeof telemetryApi>();

export const askDocs = (body: AskedQuestion & { session_id: string | null }) =>
  withOwnKeys(call)("POST /v1/public/docs-chat", { body });

export const askAboutUsage = (body: AskedQuestion) => call("POST /v1/private/data-chat", { body });

export const postBugReport = (body: BugReport) => call("POST /v1/feedback/bug", { body });

/**
 * The verdict travels as a signal: a helpful docs answer sends "copy" with the class "docs-chat",
 * an unhelpful one "abandon".
 */
export const sendRoutingFeedback = (mode: "docs" | "data", helpful: boolean) =>
  call("POST /v1/telemetry/routing", {
    body: { signal: helpful ? "copy" : "abandon", task_class: `${mode}-chat` },
  });
