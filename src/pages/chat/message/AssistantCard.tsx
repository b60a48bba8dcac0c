/** A reply: who answered, the answer, and when it is finished, what it used and what can be done with it. */

import { Suspense } from "react";
import { Link } from "react-router";
import { formatFixedUsd, markEstimate } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, Button, cx, Notice, textDirection } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { findPromptMessage } from "../../../lib/chat/messages.ts";
import { formatAnsweringModel, modelOfPin } from "../../../lib/chat/models.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { NextActionHints } from "../hints/NextActionHints.tsx";
import { AnswerMetaLine } from "./AnswerMetaLine.tsx";
import { AnswerSummaryLine } from "./AnswerSummaryLine.tsx";
import { reportFeedback } from "./Feedback.tsx";
import { LeftOutNotes } from "./LeftOutNotes.tsx";
import { answeringVendor, comparedAnswers, degradedText, relativeTime } from "./labels.ts";
import type { MessageItemProps } from "./props.ts";
import { ReplyActions } from "./ReplyActions.tsx";

/**
 * The module exports the component by name, so it is wrapped to look like one with a default
 * export, as the parts below have.
 */
const ComparedAnswers = lazyPart(async () => ({
  default: (await import("./ComparedAnswers.tsx")).ComparedAnswers,
}));
/**
 * This part and the other lazy ones each sit in a Suspense of their own, so the rest of the card
 * doesn't wait while one loads.
 */
const PlanStepsView = lazyPart(() => import("../plan/PlanStepsView.tsx"));
const LearnedFromTurn = lazyPart(() => import("./LearnedFromTurn.tsx"));
const ReplyAppendix = lazyPart(() => import("./ReplyAppendix.tsx"));

/**
 * Shows one of three bodies: the steps of a plan if there are any, else the compared answers, else
 * the text. What belongs to a finished reply is added below once streaming is over. A reply that
 * was cut off offers Continue where that is possible, else Retry, and no button where neither
 * handler is given.
 */
export function AssistantCard(props: MessageItemProps) {
  const { msg, onRetry, onContinue, onTryAnother } = props;
  const compared = comparedAnswers(msg);
  // Either the caller or the message itself can say that the reply is still coming.
  const streaming = Boolean(props.isStreaming || msg._streaming);
  // While a reply streams it keeps the ordinary card, even if a rule is already named on it. The
  // switch comes when streaming ends.
  if (msg.blocked_by && !streaming) return <BlockedReply message={msg} rule={msg.blocked_by} />;
  return (
    <article
      className={cx("turn reply", props.chatDesign === "clean" && "reply--clean")}
      aria-busy={streaming}
    >
      <h2 className="turn__mark">Corvane</h2>
      <ReplyHeader {...props} />
      {msg.degraded && (
        <Notice
          kind="warning"
          title="Response was limited"
          action={
            msg.degraded_reason === "budget_exceeded" ? (
              <Link to="/app/settings/budgets">Open budgets →</Link>
            ) : (
              <Link to="/app/vendors">Open vendor keys →</Link>
            )
          }
        >
          <p>{degradedText(msg.degraded_reason)}</p>
        </Notice>
      )}
      {msg.interrupted && (
        <Notice
          kind="warning"
          role="status"
          action={
            onContinue ? (
              <Button small onClick={() => onContinue()}>
                Continue
              </Button>
            ) : (
              onRetry && (
                <Button small onClick={() => onRetry()}>
                  Retry
                </Button>
              )
            )
          }
        >
          This reply was cut off. {msg.interrupted}
        </Notice>
      )}
      {msg.plan_steps?.length ? (
        <Suspense>
          <PlanStepsView steps={msg.plan_steps} onReplan={onTryAnother && (() => onTryAnother(null))} />
        </Suspense>
      ) : compared ? (
        <Suspense>
          <ComparedAnswers
            answers={compared}
            modelNames={props.modelNames}
            continuedWith={msg.continued_with}
            onContinueWith={props.onContinueWith}
          />
        </Suspense>
      ) : (
        // While it streams, looking through the whole text for its direction would cost more in every frame.
        <div
          dir={streaming ? undefined : textDirection(msg.content)}
          onCopy={() => reportFeedback(msg, "copied")}
        >
          <Prose text={msg.content} streaming={streaming} />
        </div>
      )}
      {!streaming && <FinishedReply {...props} />}
    </article>
  );
}

/** The words are the rule's, so no model is named for them, and nothing can be done with them. */
function BlockedReply({
  message,
  rule: { id, name },
}: {
  /**
   * Its content is shown as plain text in a paragraph, not as Markdown.
   */
  message: MessageItemProps["msg"];
  /**
   * With an id the notice links to the rule, and the id is encoded since it becomes part of a
   * path. Without one there is nothing to open, so the rule is only named as the team's.
   */
  rule: { id?: string; name: string };
}) {
  return (
    <article className="turn reply">
      <h2 className="turn__mark">Corvane</h2>
      <Notice
        kind="warning"
        title="Stopped by a rule"
        action={
          id ? (
            <Link to={`/app/artifacts/${encodeURIComponent(id)}`}>Open “{name}” →</Link>
          ) : (
            <span>“{name}” is a rule of your team.</span>
          )
        }
      >
        <p dir="auto">{message.content}</p>
      </Notice>
    </article>
  );
}

/**
 * Each item is left out when its value is missing. Tokens and cost are tested for being numbers,
 * so a 0 is still shown.
 */
function ReplyHeader({ msg, switchedFrom, modelNames }: MessageItemProps) {
  const { attribution, usage, _receivedAt } = msg;
  // A comparison has several vendors, so no single one is named up here; each answer carries its
  // own badge.
  const vendor = comparedAnswers(msg) ? null : answeringVendor(msg);
  return (
    // The answer is news; when it came and what it cost is there for who looks for it, as are its buttons.
    <header className="turn__by" aria-live="off">
      {vendor && (
        <span title={`Answered by ${formatAnsweringModel(msg.model, attribution) ?? "unknown model"}`}>
          <Badge>{vendorLabel(vendor)}</Badge>
        </span>
      )}
      {_receivedAt && <time dateTime={_receivedAt}>{relativeTime(_receivedAt)}</time>}
      {switchedFrom && <span>← {modelNames?.get(switchedFrom) ?? modelOfPin(switchedFrom)}</span>}
      <span className="reply__end">
        {typeof usage?.total_tokens === "number" && <span>{usage.total_tokens.toLocaleString()} tokens</span>}
        {typeof usage?.cost_usd === "number" && (
          <span className="cost">{markEstimate(formatFixedUsd(usage.cost_usd), usage.cost_unknown)}</span>
        )}
      </span>
    </header>
  );
}

/**
 * Mounted only after streaming has ended, so its parts work on the whole text.
 */
function FinishedReply(props: MessageItemProps) {
  // Hints and what was learned need both modes to be smart: the one chosen now and the one the
  // reply was made in. Changing either condition alone could send a private exchange to the
  // service. What was learned is further limited to the last message, and to one that has a time
  // of receipt.
  const { msg, allMessages, privacyMode } = props;
  // The message is found by identity, so msg has to be the very object in allMessages. A copy
  // would give -1, and the prompt would be sought from there.
  const prompt = findPromptMessage(allMessages, allMessages.indexOf(msg));
  // This is the first filled value, not a boolean, and can come out as 0 when the lists are empty.
  // That is why the appendix is chosen with a ternary below: with && React would print the 0. For
  // council answers and sources the length counts, while stages and the verification result count
  // by being there.
  const hasAppendix =
    msg.council_responses?.length || msg.stages || msg.verify_result || msg.search_results?.sources?.length;
  return (
    <>
      {msg.cutoff_flagged && (
        <p className="turn__foot">
          Model knowledge cutoff: {msg.cutoff_date}. Enable web search for current information.
        </p>
      )}
      <LeftOutNotes message={msg} />
      <AnswerSummaryLine message={msg} modelName={props.modelName} onOpenTrace={props.onOpenTrace} />
      {props.showsCost && <AnswerMetaLine usage={msg.usage} model={msg.model} />}
      {msg._rewritten && (
        <div dir={textDirection(msg._rewritten)}>
          <Prose className="reply__rewritten" text={msg._rewritten} />
        </div>
      )}
      <ReplyActions {...props} />
      {hasAppendix ? (
        <Suspense>
          <ReplyAppendix
            msg={msg}
            prompt={prompt}
            allMessages={allMessages}
            privacyMode={privacyMode}
            modelNames={props.modelNames}
          />
        </Suspense>
      ) : null}
      {privacyMode === "smart" &&
        msg._privacy === "smart" &&
        msg._receivedAt &&
        msg === allMessages.at(-1) && (
          <Suspense>
            <LearnedFromTurn conversationId={msg.session_id} answeredAt={msg._receivedAt} />
          </Suspense>
        )}
      {/* A reply read from history may have been private, so only this visit's smart replies get hints. */}
      {privacyMode === "smart" && msg._privacy === "smart" && msg.content && (
        <NextActionHints msg={msg} prompt={prompt} messages={allMessages} onHintAction={props.onHintAction} />
      )}
    </>
  );
}
