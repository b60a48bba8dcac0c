/** One memory in a list: what it says, where it came from, how often it was used, and the way to correct it. */

import { useId } from "react";
import { Link } from "react-router";
import { formatDecimal } from "#common/figures.ts";
import { type MemoryRecord, memoryBodyText, tellersOf } from "#common/memory.ts";
import { Badge, cx } from "#ui/index.ts";
import { memoryAgeLabel, memoryProvenanceRows, memoryTitle, memoryUseLabel } from "../lib/memory/labels.ts";
import { MemoryCorrectionMenu, type MemoryCorrectionMenuProps } from "./MemoryCorrectionMenu.tsx";
import "./MemoryCard.css";

/**
 * Lays out one memory record from top to bottom and hands the correction props through to the menu
 * at its side. The record's body is split into title and remainder so that no words appear twice,
 * and the user's quote is left out when it equals the body.
 */
export interface MemoryCardProps extends Pick<MemoryCorrectionMenuProps, "projectScopeId" | "onCorrected"> {
  memory: MemoryRecord;
}

export function MemoryCard({ memory, ...correction }: MemoryCardProps) {
  // Describes the menu's button, whose label is the same on each card, by this card's title.
  const titleId = useId();
  const [title, body] = [memoryTitle(memory), memoryBodyText(memory.body)];
  // A short memory, or the first line of a longer one, is its own title.
  const isOwnTitle = body === title || body.startsWith(`${title}\n`);
  // With the title "Likes tea" and the body "Likes tea\nGreen, no sugar", slice(9) and trim leave
  // "Green, no sugar". A body equal to its title leaves an empty string, and no paragraph is
  // drawn. A title that is not the whole first line counts as a separate one, so the full body
  // stands below it.
  const rest = isOwnTitle ? body.slice(title.length).trim() : body;
  // Takes the first conversation among the tellers. Its evidence need not be a string, which is
  // why the type is checked before it is shown as a quote.
  const quote = tellersOf(memory.sources ?? []).find(
    ({ source_type }) => source_type === "conversation",
  )?.evidence_json;
  // Counts all sources, not just the tellers searched above. A record without any reads "0
  // evidence sources".
  const sourceCount = memory.sources?.length ?? 0;
  // A missing trust leaves false here, which the filter drops before joining, so no stray
  // separator appears. Testing the type rather than the value keeps a trust of 0 visible.
  const facts = [
    `${sourceCount} evidence ${sourceCount === 1 ? "source" : "sources"}`,
    typeof memory.trust === "number" && `trust ${formatDecimal(memory.trust, 2)}`,
    memoryAgeLabel(memory),
  ];
  return (
    <article className="memory-card">
      <div className="memory-card__text">
        <p className="row note">
          {memory.scope_type} · {memory.status}
          {memory.pinned && <Badge>Pinned</Badge>}
        </p>
        <p className="memory-card__line">
          <strong
            id={titleId}
            dir="auto"
            className={cx("named", isOwnTitle ? "memory-card__whole" : "memory-card__cut")}
          >
            <Link className="memory-card__link" to={`/app/memory/library/${encodeURIComponent(memory.id)}`}>
              {title}
            </Link>
          </strong>
          {memory.current_revision !== undefined && (
            <span className="note">revision {memory.current_revision}</span>
          )}
        </p>
        {rest && (
          <p className="memory-card__body" dir="auto">
            {rest}
          </p>
        )}
        {typeof quote === "string" && quote !== body && (
          <p className="memory-card__body">
            You said: “<bdi>{quote}</bdi>”
          </p>
        )}
        {Boolean(memory.topics_json?.length) && (
          <p className="row">
            {memory.topics_json?.map((topic) => (
              <Badge key={topic}>{topic}</Badge>
            ))}
          </p>
        )}
        <dl className="memory-card__origin note">
          {memoryProvenanceRows(memory).map(({ label, value }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd className="memory-card__cut">{value}</dd>
            </div>
          ))}
        </dl>
        <p className="memory-card__line memory-card__foot note">
          <span>{facts.filter(Boolean).join(" · ")}</span>
          <span>{memoryUseLabel(memory)}</span>
        </p>
      </div>
      <MemoryCorrectionMenu
        describedBy={titleId}
        memoryId={memory.id}
        revision={memory.current_revision}
        scope={memory}
        disabled={memory.can_mutate === false}
        {...correction}
      />
    </article>
  );
}
