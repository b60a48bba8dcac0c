/** The answers of a comparison, side by side and of equal rank. */
import type { ModelPin, ModelResponse } from "#common/chat/wire.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, Button, Card } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { formatMilliseconds } from "../../../lib/format.ts";
import { costInWords } from "./labels.ts";

export function ComparedAnswers({
  answers,
  modelNames,
  continuedWith,
  onContinueWith,
}: {
  /**
   * Shown in the order given. One without content shows its error, or a set phrase if that is
   * empty too, and can't be continued with.
   */
  answers: readonly ModelResponse[];
  /**
   * Keyed by "vendor:model". A model that isn't in it goes by its own id.
   */
  modelNames: ReadonlyMap<string, string> | undefined;
  /** The model whose answer alone goes along with later questions. */
  continuedWith: ModelPin | undefined;
  /**
   * Without it the cards have no button, though the chosen answer is still marked.
   */
  onContinueWith: ((pin: ModelPin) => void) | undefined;
}) {
  return (
    <div className="compared">
      {answers.map(({ vendor = "", model = "", content, error, cost_usd, latency_ms }) => {
        // A cost without words and a latency that is missing or 0 drop out here, so the joined
        // line has no stray dots.
        const facts = [costInWords(cost_usd), latency_ms && formatMilliseconds(latency_ms)].filter(Boolean);
        // The same "vendor:model" form serves as the card's key, for this lookup, for the
        // comparison with continuedWith and as the pin handed to onContinueWith. Changing it in
        // one place would break the match.
        const name = modelNames?.get(`${vendor}:${model}`) ?? model;
        return (
          <Card key={`${vendor}:${model}`} as="article" className="compared__answer" aria-label={name}>
            <h3 className="heading">
              {name} <Badge>{vendorLabel(vendor)}</Badge>
            </h3>
            {facts.length > 0 && <p className="note">{facts.join(" · ")}</p>}
            {content ? <Prose text={content} /> : <p className="note">{error || "It gave no answer."}</p>}
            {content &&
              (continuedWith === `${vendor}:${model}` ? (
                <p className="note">The chat goes on with this answer.</p>
              ) : (
                onContinueWith && (
                  <Button small onClick={() => onContinueWith(`${vendor}:${model}`)}>
                    Continue with this model
                  </Button>
                )
              ))}
          </Card>
        );
      })}
    </div>
  );
}
