/** The requests of a reply's actions. */
import type { InputOf, ReplyOf } from "#common/api/contract.ts";
import type { replyActionsApi } from "#common/api/replyActions.ts";
import type { sharingApi } from "#common/api/sharing.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { withOwnKeys } from "../../../lib/vault/ownKeys.ts";

export type { Hint, RewriteEstimate } from "#common/api/replyActions.ts";

/**
 * Both contracts are imported as types only, so this file adds none of their code to the bundle.
 */
type Api = typeof replyActionsApi & typeof sharingApi;
/**
 * Looks up the body by the route's key, so a wrong route or field fails at compile time.
 */
type Body<Key extends keyof Api> = InputOf<Api[Key], "body">;

export type RewriteRequest = Body<"POST /v1/chat/reformat">;
export type RewriteResult = ReplyOf<Api["POST /v1/chat/reformat"]>;
export type HintResult = ReplyOf<Api["POST /v1/hints/run"]>;

const call = clientFor<Api>();
/**
 * The same client, wrapped with the user's own vendor keys. Here the rewrite and its estimate go
 * through it, while the other requests use the plain client.
 */
const callModel = withOwnKeys(call);

export const estimateRewrite = (body: RewriteRequest) =>
  callModel("POST /v1/chat/reformat/estimate", { body });
/**
 * A failure rejects, and RewriteMessage depends on that to read the usage from it.
 */
export const rewriteReply = (body: RewriteRequest) => callModel("POST /v1/chat/reformat", { body });

export const createReceipt = (body: Body<"POST /v1/shares/receipt">) =>
  call("POST /v1/shares/receipt", { body });

/**
 * The promise is returned, so the caller deals with a failure, unlike in sendFeedback below.
 */
export const rateAnswer = (body: Body<"POST /v1/metering/rate">) => call("POST /v1/metering/rate", { body });
/** Only reports, so a failure shows nothing. */
export const sendFeedback = (body: Body<"POST /v1/telemetry/feedback">): void =>
  void call("POST /v1/telemetry/feedback", { body }).catch(() => {});

export const matchHints = (body: Body<"POST /v1/hints/match">) => call("POST /v1/hints/match", { body });
export const runHint = (body: Body<"POST /v1/hints/run">) => call("POST /v1/hints/run", { body });
