/**
 * Why a turn gets no answer, as the clients read it. The chat takes a refusal that mentions an API key or a quota for
 * a vendor's, and tries another vendor: only `explainVendorFailure` may use those words.
 */
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { isoDate } from "#node/commands.ts";
import { isCodedError } from "#node/errors.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import { isClosedToKey } from "#node/vendors/refusals.ts";
import { Refusal, refuse } from "../../errors.ts";
import { describeStart } from "../budgets/budgetCaps.ts";
import type { Breach } from "../budgets/budgets.ts";
import { sumUp } from "./ledger.ts";
import type { BookedCall, TurnResult } from "./types.ts";

export const NO_KEY = "byok_key_missing";

export const noKey = (vendorLabel = "a model vendor", orElse = "") =>
  refuse(
    402,
    NO_KEY,
    `The service has no key for ${vendorLabel}. Add yours in the settings, under Models and connections. There you can also let it serve routines and other programs while you are away.${orElse}`,
  );

export const vendorBlocked = (vendorLabel = "Every vendor that could answer") =>
  refuse(
    403,
    "vendor_blocked",
    `${vendorLabel} is blocked or has reached its daily limit. You can change both in the settings, under Vendor preferences, unless a rule blocks it.`,
  );

/** For a text that is acted on, or that others read: what a rule says in an answer's place is none. */
export function requireAnswer(result: TurnResult): TurnResult {
  if (result.reply.blocked_by) throw refuse(403, "policy_blocked", result.text);
  return result;
}

export const filesNotPrivate = () =>
  refuse(400, "files_not_private", "Pictures and PDFs cannot be pseudonymised, so private mode sends none.");

export const START_LOCAL_MODEL =
  " Without a key, start Ollama with a model on the computer that runs Corvane, and try again.";

/** For an account that has no keys of its own, and to which the operator's do not answer yet. */
export const addressNotConfirmed = () =>
  refuse(
    402,
    "keyless_email_unverified",
    "The models of this service answer you once you have confirmed your email address. Open the link in the mail that you got.",
    {
      action: {
        primary: { label: "Send the mail again", target_web: "/verify-email", kind: "navigate" },
      },
    },
  );

/** Thrown when the user may agree to go over the limit for one message; see `isCostConfirmed`. */
export class CostNeedsConfirmation extends Refusal {
  readonly expectedUsd: number;

  constructor(message: string, expectedUsd: number) {
    super(402, "cost_cap_exceeded", message);
    this.expectedUsd = expectedUsd;
  }
}

/** `cheaper` names a model that what is left would still pay for. `asksUser` is false where nothing asks for the user's word. */
export function explainBreach(
  { canConfirm, message, period }: Breach,
  expectedUsd: number,
  cheaper?: string,
  asksUser = true,
): Refusal {
  const fits = cheaper && `${cheaper} would still fit.`;
  const reason = [message, fits].filter(Boolean).join(" ");
  if (canConfirm && !asksUser)
    return refuse(
      402,
      "cost_cap_exceeded",
      `${reason} Corvane asks whether to go on only before an answer in the chat. You can raise the limit under Usage, Budgets.`,
    );
  if (canConfirm) return new CostNeedsConfirmation(reason, expectedUsd);
  if (!period) return refuse(402, "cost_cap_exceeded", reason);
  const advice = [
    fits ?? "Until then everything works that asks no model.",
    period.place === "project" && "Questions outside this project do not count towards it.",
    period.place === "team" &&
      "Questions on a vendor key of your own, or in a project of another team, do not count towards it.",
    period.place === "operators-keys" && "Questions on a vendor key of your own do not count towards it.",
    period.isAdministrators && "An administrator of this service can raise it.",
  ].filter(Boolean);
  const starts_anew = isoDate(period.endsAt);
  const start = `It starts anew on ${describeStart(period.endsAt)}.`;
  // Pages put the user's own time in the place of the start.
  const fields = { budget: { reason: message, starts_anew, advice: advice.join(" ") } };
  return refuse(402, "budget_exceeded", [message, start, ...advice].join(" "), fields);
}

const STATUSES = new Map<string, ContentfulStatusCode>([
  ["PROVIDER_AUTH", 403],
  ["PROVIDER_QUOTA", 402],
  ["PROVIDER_RATE_LIMITED", 429],
  ["PROVIDER_TIMEOUT", 504],
  ["PROVIDER_REFUSED", 422],
  ["PROVIDER_MODEL_GONE", 422],
]);

/** A vendor's failure as a refusal with the code "provider_…" and what it has cost. Any other one stays as it is. */
export function explainVendorFailure(failure: unknown, calls: readonly BookedCall[]): unknown {
  if (!isCodedError(failure) || !failure.code.startsWith("PROVIDER_")) return failure;
  const { code, message } = failure;
  const call = calls.find(({ errorCode }) => errorCode === code);
  const spent = { usage: sumUp(calls) };
  const status = STATUSES.get(code) ?? 502;
  if (call && (code === "PROVIDER_AUTH" || (code === "PROVIDER_QUOTA" && !isClosedToKey(message)))) {
    const { label } = vendorOf(call.vendor);
    if (call.keySource !== "own") {
      const owner = call.keySource === "team" ? "The team's" : "The operator's shared";
      return refuse(
        503,
        "managed_mode_unavailable",
        `${owner} key for ${label} does not work at the moment. Pick another model, or add a key of your own under Settings, Models and connections.`,
        spent,
      );
    }
    if (code === "PROVIDER_AUTH")
      return refuse(
        status,
        "provider_auth",
        `${label} does not accept the API key. Replace it under Settings, Models and connections.`,
        spent,
      );
  }
  return refuse(status, code.toLowerCase(), message, spent);
}
