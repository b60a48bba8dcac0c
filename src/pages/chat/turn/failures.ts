/** What the user sees when a turn is stopped, refused or fails. */
import type { CapViolation, CapViolationAction } from "#common/chat/wire.ts";
import { asRecord } from "#common/normalise.ts";
import { ApiError, failureCode, failureText, isRetryable } from "../../../lib/api/errors.ts";
import { continueModelInNewChats } from "../../../lib/chat/conversationSettings.ts";
import { PrivacyRedactionError, restorePseudonyms } from "../../../lib/chat/privacy/pseudonymize.ts";
import { usageOfFailure } from "../../../lib/chat/usage.ts";
import { formatStart } from "../../../lib/format.ts";
import { changeSettings } from "../state/conversation.ts";
import { keepQuestion } from "../state/history.ts";
import { changePrefs } from "../state/page.ts";
import { findOther } from "./fallback.ts";
import { fetchFigures, listLocalRedactions, saveTurn } from "./finish.ts";
import { markChatPerf } from "./perfMarks.ts";
import { putBack } from "./putBack.ts";
import { areSavedKeysLocked } from "./savedKeys.ts";
import { endStages, hasVendorFailed, reportedStages, routedModel } from "./stages.ts";
import type { Turn } from "./turn.ts";

const BUDGET_SETTINGS: CapViolationAction = {
  label: "View budget settings",
  target_web: "/app/settings/budgets",
  kind: "navigate",
};

/** The refusals that are shown as a card, with what stands in for a missing message or action. */
const LIMIT_DEFAULTS = new Map<string, { message?: string; primary?: CapViolationAction }>([
  ["budget_exceeded", { message: "Monthly budget limit reached.", primary: BUDGET_SETTINGS }],
  ["cost_cap_exceeded", { primary: BUDGET_SETTINGS }],
  [
    "byok_key_missing",
    {
      message: "Add an API key to send this message.",
      primary: { label: "Add API key", target_web: "/app/vendors", kind: "navigate" },
    },
  ],
  ["keyless_email_unverified", {}],
  ["quota_exceeded", {}],
  ["stays_here", {}],
  [
    "vendor_blocked",
    {
      primary: {
        label: "Open vendor preferences",
        target_web: "/app/settings/vendor-preferences",
        kind: "navigate",
      },
    },
  ],
]);

/**
 * Takes the place of "byok_key_missing" when keys are saved but locked, since asking the user to
 * add one would mislead.
 */
const VAULT_LOCKED: CapViolation = {
  error: "byok_vault_locked",
  message: "Your API keys are saved but the vault is locked. Unlock it to continue.",
  action: { primary: { label: "Unlock vault", kind: "unlock" } },
};

/**
 * Null means that the failure is no limit, and showFailure goes on to treat it as an ordinary
 * error. Both the status and the code must match: a 429 whose code is not in LIMIT_DEFAULTS gives
 * null.
 */
export function toCapViolation(failure: unknown, areKeysLocked: boolean): CapViolation | null {
  if (!(failure instanceof ApiError) || ![402, 403, 429].includes(failure.status ?? 0)) return null;
  const defaults = LIMIT_DEFAULTS.get(failure.code ?? "");
  if (!defaults) return null;
  if (failure.code === "byok_key_missing" && areKeysLocked) return VAULT_LOCKED;
  const { budget, action, ...body } = failure.body as CapViolation;
  // With a budget, its parts make up the message and the body's own is ignored. Missing advice
  // joins as an empty string, and trim() removes the space it leaves.
  const message = budget
    ? [budget.reason, `It starts anew on ${formatStart(budget.starts_anew)}.`, budget.advice].join(" ").trim()
    : (body.message ?? defaults.message);
  // `action` is spread first, so its other entries survive and the default fills in only a missing
  // primary one.
  return {
    error: failure.code,
    message,
    action: { ...action, primary: action?.primary ?? defaults.primary },
  };
}

/** What browsers say of a request that got no answer. */
const isUnreachable = (failure: unknown): boolean =>
  failure instanceof TypeError && /fetch|network|load failed/i.test(failure.message);

/** A failure's words without the raw JSON that vendors put into them. */
export function cleanFailureText(failure: unknown): string {
  if (isUnreachable(failure)) return "Corvane can't be reached. Check your connection, and try again.";
  const raw = failureText(failure, "");
  // Cuts from the first "{" to the last "}" in one piece, with whatever stands between two
  // objects. 'Refused {"code":1} by vendor' becomes "Refused by vendor" once the spaces are
  // collapsed.
  const [start, end] = [raw.indexOf("{"), raw.lastIndexOf("}")];
  const text = (start >= 0 && end > start ? raw.slice(0, start) + raw.slice(end + 1) : raw)
    .replace(/\s+/g, " ")
    .trim();
  // Text that was nothing but JSON is empty by now, and gets the general sentence, as does
  // anything of 200 characters or more.
  return text && text.length < 200 ? text : "Something went wrong. Please try again in a moment.";
}

/** What had arrived stays, marked, so that neither the reader nor history takes it for the whole answer. */
export function showStopped(turn: Turn, received: string): void {
  const { conversation } = turn;
  markChatPerf("abort");
  turn.log("info", "⏹ Generation stopped");
  // Kept in a variable because the answer below takes its model and its trace from these same
  // ended stages.
  const liveStages = endStages(conversation.getState().liveStages, "cancelled");
  conversation.setState({ notice: null, liveStages });
  if (!received) {
    // A question without an answer is no context for the next one.
    turn.markUnsent();
    putBack(turn.page, conversation, turn.plan);
    return;
  }
  // The reader sees the real values again, while `_wireText` keeps the text as it arrived,
  // placeholders included.
  turn.putAnswer({
    content: restorePseudonyms(received, conversation.reversalMap),
    canceled: true,
    model: routedModel(liveStages),
    trace_stages: reportedStages(liveStages),
    redactions: listLocalRedactions(turn),
    _wireText: received,
    _receivedAt: new Date().toISOString(),
  });
  saveTurn(turn);
  // The part is saved without waiting for its figures; if they are found, fetchFigures adds the
  // cost and saves once more.
  void fetchFigures(turn);
}

/**
 * Changes only what later questions use; the refused one is not sent again from here.
 */
function switchToAllowedModel({ page, conversation }: Turn, failure: unknown): void {
  if (!(failure instanceof ApiError) || failure.code !== "keyless_model_not_allowed") return;
  // A body without a list gives no pin, and then no setting is touched.
  const [modelPin] = Array.isArray(failure.body.allowed_models) ? failure.body.allowed_models : [];
  if (!modelPin) return;
  // Whoever has chosen no default gets the shared key's without this, and only until they add a key of their own.
  if (page.getState().prefs.modelPinExplicit) changePrefs(page, { modelPin });
  continueModelInNewChats(null);
  changeSettings(conversation, { model: null, modelOptions: {} });
}

/**
 * Ends in one of three ways: a notice when redaction failed, a limit card, or an error text. The
 * first two return early, so no error answer is written for them.
 */
export function showFailure(turn: Turn, failure: unknown): void {
  const { conversation, page, plan } = turn;
  // Must read the stages before the next statement rewrites them as ended.
  const other = hasVendorFailed(conversation.getState().liveStages) ? findOther(turn) : undefined;
  conversation.setState(({ liveStages }) => ({ liveStages: endStages(liveStages, "failed") }));
  if (failure instanceof PrivacyRedactionError) {
    const notice = `${failure.message}\nWhat finds personal data on this device could not be loaded or run.`;
    conversation.setState({ notice });
    putBack(page, conversation, plan);
    return;
  }
  const retryable = isRetryable(failure);
  const violation = toCapViolation(failure, areSavedKeysLocked(page));
  // A question that was refused would be refused again as the context of every later turn.
  if (violation || !retryable) turn.markUnsent();
  if (violation) {
    // The plan is kept beside the violation, so the card still knows which question is waiting.
    conversation.setState({ waitsFor: { kind: "limit", violation, plan } });
    putBack(page, conversation, plan);
    return;
  }

  // Reached by "keyless_model_not_allowed" because that code is not in LIMIT_DEFAULTS.
  switchToAllowedModel(turn, failure);
  const text = cleanFailureText(failure);
  turn.log("error", `✗ ${text}`);
  const cause = failureCode(failure) === "policy_blocked" ? "Stopped by a rule" : "Error";
  const rule = failure instanceof ApiError ? asRecord(failure.body.blocked_by) : {};
  // A rule with an id is named as the user's own, one without as the team's.
  const owner = rule.id ? "your" : "your team's";
  // The name is added only if the text lacks it: "Not allowed" with the user's rule "No exports"
  // ends in (your rule “No exports”).
  const named =
    typeof rule.name === "string" && !text.includes(rule.name) ? ` (${owner} rule “${rule.name}”)` : "";
  const content = `${cause}: ${text}${named}`;
  const hasAnswer = conversation.getState().messages.some(({ id }) => id === turn.answerId);
  // The order of the conditions matters, because putBack acts as well as answers: it may run only
  // when a retry is pointless and no answer stands in the conversation yet.
  const isBack = !retryable && !hasAnswer && putBack(page, conversation, plan);
  const usage = usageOfFailure(failure);
  // A question that was not put back gets the error in its answer's place, with the plan that a
  // retry needs.
  if (!isBack) turn.putAnswer({ content, error: true, retryable, plan, other, usage });
  // A failure that reports its own usage needs no lookup. The lookup adds the cost but does not
  // save an answer that is an error.
  if (!usage) void fetchFigures(turn);
  // The error has taken the place of what had come.
  if (conversation.answering) keepQuestion(conversation, plan.id, turn.projectId);
  // The text shows up once: as a notice if the question went back, otherwise in the answer, and
  // then any older notice is cleared.
  conversation.setState({ notice: isBack ? content : null });
}
