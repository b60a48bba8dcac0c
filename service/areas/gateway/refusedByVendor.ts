/** A vendor's refusal, for the program that asked. */

import { parseJson } from "#common/normalise.ts";
import { isCodedError } from "#node/errors.ts";
import { modelOf } from "#node/models/askModels.ts";
import {
  hideCredential,
  isClosedHere,
  isClosedToKey,
  isTooLong,
  parseRefusal,
  readErrorReason,
} from "#node/vendors/refusals.ts";
import { readRefusal } from "#node/vendors/replies.ts";
import { spentOn } from "#node/vendors/spent.ts";
import { describeFailure } from "../../dialectErrors.ts";
import { Refusal, refuse } from "../../errors.ts";
import { explainVendorFailure } from "../../services/assistant/refusals.ts";
import type { Relay } from "../../services/assistant/relay.ts";
import { passHeaders } from "./answers.ts";
import { FORMS } from "./forms.ts";
import { revealTexts } from "./texts.ts";
import type { Form } from "./vendorRequest.ts";

/** These words start the program's own way out, such as making its conversation shorter. */
const TOO_LONG_WORDS = "prompt is too long";

export interface ExplainedRefusal {
  readonly reply: Response;
  /** The vendor no longer has the model. */
  readonly isModelGone: boolean;
  /** It has the model, and may not offer it in this country. */
  readonly isBarred: boolean;
  /** The key can't ask the model without billing, or no more today, or it has no room for more questions. */
  readonly isNotFree: boolean;
  /** Somebody else's key, which the program's user can't mend. */
  readonly isKeyDead: boolean;
}

/** `isPassed`: the program speaks the vendor's own dialect, and reads its own words. */
export async function explainRefusal(
  relay: Relay,
  form: Form,
  response: Response,
  isPassed: boolean,
): Promise<ExplainedRefusal> {
  const { candidate, screen } = relay;
  const { connection, modelId } = candidate;
  const { vendor, credential, source } = connection;
  const text = hideCredential(await response.text(), credential);
  const failure = await readRefusal(connection, new Response(text, response));
  relay.finish({ inputTokens: 0, outputTokens: 0, costUsd: 0, errorCode: failure.code });
  const headers = passHeaders(response);
  const isModelGone = failure.code === "PROVIDER_MODEL_GONE";
  const isBarred = isModelGone && isClosedHere(failure.message);
  const isNotFree = ["PROVIDER_QUOTA", "PROVIDER_RATE_LIMITED"].includes(failure.code) && isClosedToKey(text);

  // The key is the service's, so the program's user could not make sense of the vendor's own words.
  const isAboutKey = failure.code === "PROVIDER_AUTH" || failure.code === "PROVIDER_QUOTA";
  const isKeyDead = isAboutKey && !isNotFree && source !== "own";
  if (isPassed && !isAboutKey && parseJson(text) !== undefined)
    return {
      reply: new Response(await revealTexts(text, screen.reveal), { status: response.status, headers }),
      ...{ isModelGone, isBarred, isNotFree, isKeyDead },
    };

  const booked = {
    vendor,
    modelId,
    keySource: source,
    errorCode: failure.code,
    role: "answer",
    latencyMs: 0,
  };
  const explained = explainVendorFailure(failure, [
    { ...booked, inputTokens: 0, outputTokens: 0, costUsd: 0 },
  ]);
  let refusal =
    explained instanceof Refusal ? explained : refuse(502, "provider_unavailable", failure.message);
  const reason = readErrorReason(parseRefusal(text), credential) ?? "";
  if (isTooLong(reason) || isTooLong(failure.message))
    refusal = refuse(
      400,
      "context_length_exceeded",
      reason.includes(TOO_LONG_WORDS) ? reason : `${TOO_LONG_WORDS}: ${reason}`,
    );
  else if (isModelGone) refusal = refuse(404, refusal.code, refusal.message);
  else if (failure.code === "PROVIDER_REFUSED") refusal = refuse(400, refusal.code, refusal.message);
  const retryAfter = headers["retry-after"];
  const reply = Response.json(describeFailure(FORMS[form].name, refusal), {
    status: refusal.status,
    headers: { ...(retryAfter && { "retry-after": retryAfter }) },
  });
  return { reply, isModelGone, isBarred, isNotFree, isKeyDead };
}

/** For a request that got no answer. `sentLength` is missing where it did not even leave. */
export const explainFailedRequest = (relay: Relay, failure: unknown, sentLength = 0): unknown => {
  if (failure instanceof Refusal) {
    relay.finish();
    return failure;
  }
  const isStopped = relay.signal.aborted;
  const code = isStopped ? "ABORTED" : "PROVIDER_UNAVAILABLE";
  const workedMs = performance.now() - relay.startedAt;
  const traffic = { counts: {}, sentLength, receivedLength: 0, isWhole: false, isStopped, workedMs };
  relay.finish({ ...spentOn(modelOf(relay.candidate), traffic), errorCode: code });
  if (isStopped) return refuse(408, "cancelled", "The request was stopped.");
  if (isCodedError(failure)) return failure;
  return refuse(502, "provider_unavailable", "The model's vendor cannot be reached.");
};
