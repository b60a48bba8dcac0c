/** One stored message, with what a multi-model answer was made of and the snapshot of its turn. */

import type { TurnSnapshot } from "#common/api/history.ts";
import { asRecord, asText } from "#common/normalise.ts";
import { vendorLabel } from "#common/vendors.ts";
import { cx, Disclosure, Mark, QuestionText } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import type { HistoryMessage } from "../../../lib/history/record.ts";
import { SnapshotPill } from "./SnapshotPill.tsx";

/** A stored record may come from any writer, so no field is trusted to have its type. */
const items = (value: unknown) => (Array.isArray(value) ? value.map(asRecord) : []);

/**
 * Missing fields get a general word, so a step is never blank: vendor "a", model "b" and action
 * "search" without a role give "EXECUTOR · a/b · search". Without a model the slash goes too. The
 * action name is read in both spellings.
 */
function describeStep(step: Record<string, unknown>): string {
  const by = [asText(step.vendor) || "vendor", asText(step.model)].filter(Boolean).join("/");
  const action = asText(step.action_name) || asText(step.actionName) || "action";
  return `${(asText(step.role) || "executor").toUpperCase()} · ${by} · ${action}`;
}

function NamedTexts({
  summary,
  texts,
}: {
  summary: string;
  texts: (readonly [name: string, text: string])[];
}) {
  return (
    <Disclosure summary={summary}>
      <div className="viewer-parts">
        {[...texts.entries()].map(([at, [name, content]]) => (
          <div key={at}>
            <p className="note">{name}</p>
            <Prose text={content} />
          </div>
        ))}
      </div>
    </Disclosure>
  );
}

/**
 * Each part appears only if the message has something for it, so an ordinary answer adds nothing
 * here. A field that is no array counts as an empty list.
 */
function AnswerParts({ message }: { message: HistoryMessage }) {
  const responses = items(message.council_responses);
  const steps = items(message.tool_chain ?? message.toolChain);
  // The fixed list sets the order, whatever order the record has. Stages without text are dropped:
  // a draft and a refined text alone give two entries.
  const stages = ["draft", "critique", "refined"]
    .map((name) => [name, asText(asRecord(message.stages)[name])] as const)
    .filter(([, content]) => content);
  return (
    <>
      {responses.length > 0 && (
        <NamedTexts
          summary={`View individual responses (${responses.length})`}
          texts={responses.map(({ vendor, content }) => [vendorLabel(asText(vendor)), asText(content)])}
        />
      )}
      {stages.length > 0 && (
        <NamedTexts summary="View drift stages (draft → critique → refined)" texts={stages} />
      )}
      {steps.length > 0 && (
        <Disclosure summary={`View multi-vendor tool chain (${steps.length} Brel steps)`}>
          <ol className="steps viewer-parts">
            {[...steps.entries()].map(([at, step]) => (
              <li key={at}>{describeStep(step)}</li>
            ))}
          </ol>
        </Disclosure>
      )}
    </>
  );
}

/** The service notes what the answer's own turn has used. The message also knows of earlier tries, checks and rewrites. */
function withWholeUsage(snapshot: TurnSnapshot, { usage }: HistoryMessage): TurnSnapshot {
  // The message and the snapshot name the token counts differently, so they are renamed here to
  // match the snapshot's keys.
  const { input_tokens: tokens_in, output_tokens: tokens_out, cost_usd } = asRecord(usage);
  const figures = Object.entries({ tokens_in, tokens_out, cost_usd });
  // Only numbers replace the snapshot's figures. If the snapshot has a cost of 0.002 and the usage
  // holds a cost of 0.005 but no tokens, the cost becomes 0.005 and the snapshot's token counts
  // stay. Spreading an undefined figure would have wiped them. The result is a new object, and the
  // snapshot passed in isn't changed.
  return { ...snapshot, ...Object.fromEntries(figures.filter(([, figure]) => typeof figure === "number")) };
}

export function MessageBubble({
  message,
  snapshot,
}: {
  message: HistoryMessage;
  snapshot?: TurnSnapshot | undefined;
}) {
  // Any role other than "user" is drawn as an answer, with its notes and parts.
  const byUser = message.role === "user";
  // A missing or unreadable timestamp gives an invalid Date, and the time is then left out rather
  // than letting toISOString throw and break the whole message.
  const time = new Date(asText(message.timestamp) || Number.NaN);
  return (
    <article className={cx("turn", byUser && "turn--you")} aria-label={byUser ? "You" : "AI"}>
      <span className="turn__mark">{byUser ? <Mark of="U" mine /> : <Mark of="AI" letters={2} />}</span>
      {byUser ? (
        <QuestionText text={message.content} />
      ) : (
        <>
          <Prose text={message.content} />
          {Boolean(message.canceled) && <p className="note">This answer was stopped before its end.</p>}
          {asText(message.interrupted) && (
            <p className="note">This answer broke off. {asText(message.interrupted)}</p>
          )}
          {asText(message._rewritten) && (
            <>
              <p className="note">Rewritten:</p>
              <Prose text={asText(message._rewritten)} />
            </>
          )}
          <AnswerParts message={message} />
        </>
      )}
      {!Number.isNaN(time.getTime()) && (
        <time className="note" dateTime={time.toISOString()}>
          {time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })}
        </time>
      )}
      {snapshot && <SnapshotPill snapshot={withWholeUsage(snapshot, message)} />}
    </article>
  );
}
