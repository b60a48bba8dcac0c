/** Grades how well the retrieved context fitted the question. */

import { ChevronDown, ChevronUp } from "lucide-react";
import { useState } from "react";
import type { ContextMeta } from "#common/chat/wire.ts";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { SvgIcon } from "#ui/index.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { type ContextQuality, contextQuality, percent, sourceTitle } from "./memoryUsed.ts";

/**
 * Turns the figures of one retrieval into a coloured dot and a line that opens to show more. The
 * grade comes from `contextQuality` and selects both the dot's class and its words here, so the
 * two can't disagree. Without figures a plain note appears instead, with nothing to open. The list
 * of sources is built only while the badge is open.
 */
const QUALITY_LABELS: Record<ContextQuality, string> = {
  green: "Good context",
  amber: "Partial context",
  grey: "No retrieval",
  red: "Poor context",
};

/**
 * The colour alone says nothing to a screen reader, so the span is announced as an image with the
 * grade as its label.
 */
const QualityDot = ({ quality }: { quality: ContextQuality }) => (
  <span className={`details-dot details-dot--${quality}`} role="img" aria-label={QUALITY_LABELS[quality]} />
);

export function ContextQualityBadge({ meta }: { meta: ContextMeta | null }) {
  const [open, setOpen] = useState(false);
  // Null stands for an answer that was captured outside, which is not the same as a retrieval that
  // found nothing: that one has figures and gets the button.
  if (!meta) {
    return (
      <p className="note" title="No context retrieval — passively captured">
        <QualityDot quality="grey" /> captured externally
      </p>
    );
  }

  // The defaults cover fields that are left out. A score of 0 is then treated as none, and its
  // part of the text is omitted.
  const { chunk_count = 0, top_score = 0, mean_score = 0, tokens_used = 0, sources = [] } = meta;
  // Grades the figures as they came, without the defaults above.
  const quality = contextQuality(meta);
  const toggle = () => {
    // Counts openings only: `open` still holds the state before the press, so closing sends no
    // event.
    if (!open) trackProductEvent("memory_used_expanded", { chunk_count });
    setOpen(!open);
  };
  return (
    <div>
      <button
        type="button"
        className="details-toggle"
        title={`${QUALITY_LABELS[quality]}: ${chunk_count} chunks, top relevance ${formatDecimal(top_score, 2)}`}
        aria-expanded={open}
        onClick={toggle}
      >
        <span>
          <QualityDot quality={quality} /> {pluralize(chunk_count, "context chunk")}
          {top_score > 0 && ` · ${percent(top_score)}`}
        </span>
        <SvgIcon of={open ? ChevronUp : ChevronDown} small />
      </button>
      {open && (
        <>
          <p className="row note">
            <span>chunks: {chunk_count}</span>
            {mean_score > 0 && <span>average: {percent(mean_score)}</span>}
            <span>tokens: {tokens_used}</span>
          </p>
          {Array.from(sources.entries(), ([place, source]) => (
            <p key={place} className="details-line note">
              <span>
                {percent(source.score ?? 0)} {sourceTitle(source)}
              </span>
              <span className="number">{source.tokens ?? 0}t</span>
            </p>
          ))}
        </>
      )}
    </div>
  );
}
