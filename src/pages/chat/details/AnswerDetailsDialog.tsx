/** The side panel with what one answer used and cost. It is modal, so only one is ever open. */
import type { ReactNode } from "react";
import { Button, Dialog, RedactionBadge } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { formatAnsweringModel } from "../../../lib/chat/models.ts";
import { useNamedSources } from "../../../lib/chat/namedSources.ts";
import { AnswerMetaLine } from "../message/AnswerMetaLine.tsx";
import { answerOriginParts, hiddenItemLabel, hiddenItems } from "../message/labels.ts";
import { ContextQualityBadge } from "./ContextQualityBadge.tsx";
import { MemoryUsedList } from "./MemoryUsedList.tsx";
import "./details.css";

/**
 * Gathers what is known of one message into four sections: model and cost, memory, privacy and
 * trace. The values are worked out first, from the message and the names of its sources, and each
 * section then chooses between showing them and saying that there are none. This text stands for
 * the third case, in which the answer carries no record, so that missing knowledge is not shown as
 * "none".
 */
const UNKNOWN = <p className="note">Not known for this answer.</p>;

export default function AnswerDetailsDialog({
  message,
  modelName,
  onClose,
  onOpenTrace,
}: {
  message: ChatMessage;
  modelName: string | undefined;
  onClose(): void;
  /**
   * Undefined means that there is no trace to open; a note then takes the button's place.
   */
  onOpenTrace: (() => void) | undefined;
}) {
  // A hook, so it runs on each render, also for a message without context, where it gets
  // undefined.
  const sources = useNamedSources(message.context_meta?.sources);
  // Null and undefined pass through unchanged, and the difference counts below: null still gets a
  // quality badge, which reports an answer captured elsewhere, while undefined gets none.
  const contextMeta = message.context_meta && { ...message.context_meta, sources };
  // A name from the caller wins over the one formed from the message.
  const model = modelName ?? formatAnsweringModel(message.model, message.attribution);
  // Without parts this is an empty string, which is falsy and so leaves out the whole paragraph.
  const origin = answerOriginParts(message).join(" · ");
  // Items found here are listed even if the answer's origin is unknown. Only an empty list needs
  // the check below, to tell "nothing was hidden" from "not known".
  const hidden = hiddenItems(message).map(hiddenItemLabel);
  // Of an answer that was given in the window or in another app, nobody has said what went along or was hidden.
  const isKnown = message.picked_model !== undefined;
  // The dialog has no closed state of its own: it is open as long as it is rendered, so `onClose`
  // must make the parent remove it.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Answer details"
      closeLabel="Close answer details"
      placement="right"
      className="answer-details"
    >
      <DetailsSection title="Model and cost">
        {model && <p>Answered by {model}</p>}
        {origin && <p className="note">{origin}</p>}
        {message.cache_hit ? (
          <p className="note">Served from cache</p>
        ) : (
          <AnswerMetaLine
            usage={message.usage}
            model={message.model}
            latencyMs={message.latency_ms}
            expanded
          />
        )}
      </DetailsSection>
      <DetailsSection title="Memory used">
        {isKnown || contextMeta ? <MemoryUsedList contextMeta={contextMeta} /> : UNKNOWN}
        {contextMeta !== undefined && <ContextQualityBadge meta={contextMeta} />}
      </DetailsSection>
      <DetailsSection title="Privacy">
        {hidden.length > 0 ? (
          <p className="details-badges">
            {Array.from(hidden.entries(), ([place, type]) => (
              <RedactionBadge key={place} type={type} />
            ))}
          </p>
        ) : isKnown ? (
          <p className="note">No items were hidden from the model.</p>
        ) : (
          UNKNOWN
        )}
      </DetailsSection>
      <DetailsSection title="Trace">
        {onOpenTrace ? (
          <Button
            small
            onClick={() => {
              // The trace opens in the inspector, which this panel would cover.
              onClose();
              onOpenTrace();
            }}
          >
            Open execution trace
          </Button>
        ) : (
          <p className="note">The execution trace is not available for this answer.</p>
        )}
      </DetailsSection>
    </Dialog>
  );
}

function DetailsSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="details-section">
      <h3>{title}</h3>
      {children}
    </section>
  );
}
