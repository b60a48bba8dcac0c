/** The result of a comparison or a debate: the synthesis, its claims, and what each model said. */
import { useNavigate } from "react-router";
import type { EngineResponse, ResearchClaim, ResearchResult } from "#common/chat/research.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button, Card, Disclosure } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { continueModelInNewChats } from "../../../../lib/chat/conversationSettings.ts";
import { type AskedIn, beginChatWith } from "../../controller/beginChatWith.ts";
import { ResultSection } from "../ResultSection.tsx";
import { formatCost, formatDuration, joinFigures, researchStats } from "./figures.ts";

/**
 * A debate shows its transcript and a comparison its answer cards; the synthesis and the claims
 * are common to both. The synthesis falls back to the text of `response`, then to an empty string.
 * Claims and sources are keyed by position, which holds as long as a finished result is not
 * reordered.
 */
export function ResearchResultView({
  result,
  mode,
  prompt,
  asked,
}: {
  result: ResearchResult;
  mode: "compare" | "debate";
  /** Results that earlier releases have kept don't name it. */
  prompt: string | undefined;
  /**
   * Passed through to `beginChatWith`, so that a chat continued from a card belongs to the
   * circumstances of the question and not to those of the click.
   */
  asked: AskedIn | undefined;
}) {
  // The defaults stand in only for undefined, so the length checks below need no further guard
  // when a result lacks either list.
  const { claims = [], sources = [] } = result;
  const stats = researchStats(result);
  return (
    <>
      <ResultSection title="Synthesis">
        <Prose text={result.synthesis ?? result.response?.text ?? ""} />
        {stats && <p className="note">{stats}</p>}
      </ResultSection>
      {claims.length > 0 && (
        <ResultSection title={`Claim breakdown (${claims.length})`}>
          {Array.from(claims.entries(), ([place, claim]) => (
            <ClaimCard key={place} claim={claim} />
          ))}
        </ResultSection>
      )}
      {mode === "debate" && <Transcript result={result} />}
      {mode === "compare" && sources.length > 0 && (
        <ResultSection title="Per-model responses">
          <div className="research-cards">
            {Array.from(sources.entries(), ([place, source]) => (
              <EngineCard key={place} source={source} prompt={prompt} asked={asked} />
            ))}
          </div>
        </ResultSection>
      )}
    </>
  );
}

/**
 * Keyed by plain string so that a level without an entry can be looked up too; it yields
 * undefined, and the badge then shows the raw value without a tone.
 */
const AGREEMENT_LABELS = new Map<string, { label: string; tone?: "good" | "warning" }>([
  ["strong_consensus", { label: "Strong consensus", tone: "good" }],
  ["majority_view", { label: "Majority view" }],
  ["contested", { label: "Contested", tone: "warning" }],
  ["minority", { label: "Minority" }],
]);

function ClaimCard({ claim }: { claim: ResearchClaim }) {
  // A claim without an agreement level is shown as a minority one, the weakest claim to support.
  const { agreement = "minority", asserting_models = [], quotes = [] } = claim;
  const level = AGREEMENT_LABELS.get(agreement);
  // Only an explicit false brings the "Unverified" badge; a claim that was never checked has
  // undefined there and stays unmarked. The text is chosen with `||`, so an empty string also
  // moves on to the next candidate and at last to "(claim)".
  const summary = (
    <span className="compare-claim">
      <span className="compare-claim__badges">
        <Badge tone={level?.tone}>{level?.label ?? agreement}</Badge>
        {claim.verified === false && (
          <span title="No asserting model's response contained a passage matching this claim. May be a synthesizer drift or extractor over-abstraction.">
            <Badge tone="danger">Unverified</Badge>
          </span>
        )}
      </span>
      <span>{claim.text || claim.canonical_text || claim.representative || "(claim)"}</span>
      {asserting_models.length > 0 && <span className="note">{asserting_models.join(" · ")}</span>}
    </span>
  );
  return (
    <Disclosure summary={summary}>
      {Array.from(quotes.entries(), ([place, { model, score, quote }]) => (
        <div key={place}>
          <p className="note">
            {model} · score {score}
          </p>
          <i>"{quote}"</i>
        </div>
      ))}
    </Disclosure>
  );
}

function Transcript({
  result: { transcript, rounds_completed = 0, converged_at_round },
}: {
  result: ResearchResult;
}) {
  // A debate result may come without a transcript, and then the whole section is left out, heading
  // included.
  if (!transcript) return null;
  // `joinFigures` drops false parts, so a debate that did not converge simply has a shorter title.
  const title = joinFigures(
    "Debate transcript",
    pluralize(rounds_completed, "round"),
    Boolean(converged_at_round) && `converged @ round ${converged_at_round}`,
  );
  // Rounds count from 0, the initial answers. The round to open is found by comparing its number
  // with the last index, so numbers must run without gaps: with three rounds, 0 to 2, the answers
  // of round 2 start open.
  return (
    <ResultSection title={title}>
      {transcript.map(({ round, answers }) => (
        <div key={round}>
          <h3 className="note">
            Round {round} · {round === 0 ? "initial answers" : "critique & revise"}
          </h3>
          {Array.from(answers.entries(), ([place, { model, ok, text = "", error }]) => (
            <Disclosure
              key={place}
              open={round === transcript.length - 1}
              summary={
                <>
                  {model}{" "}
                  {ok ? (
                    <span className="note">ok</span>
                  ) : (
                    <span className="research-failed">failed · {error}</span>
                  )}
                </>
              }
            >
              {ok && <Prose text={text} />}
            </Disclosure>
          ))}
        </div>
      ))}
    </ResultSection>
  );
}

function EngineCard({
  source,
  prompt,
  asked,
}: {
  source: EngineResponse;
  prompt: string | undefined;
  asked: AskedIn | undefined;
}) {
  // Missing token counts are shown as 0, so the line keeps its "in / out" form.
  const { model, ok, input_tokens = 0, output_tokens = 0 } = source;
  const navigate = useNavigate();
  // The model is set for new chats first, then the page changes. With a prompt, `beginChatWith`
  // runs while the address is being built and its return value becomes the `thread` parameter.
  // Without one there is no question to carry over, so an empty chat page opens with just the
  // model chosen.
  const continueInChat = () => {
    continueModelInNewChats(model ?? null);
    void navigate(prompt ? `/app/chat?thread=${beginChatWith(prompt, source, asked)}` : "/app/chat");
  };
  return (
    <Card as="article" className="research-card" aria-label={model}>
      <h3 className="heading">
        {model} {!ok && <Badge tone="danger">failed</Badge>}
      </h3>
      {ok ? (
        <>
          <p className="note">
            {joinFigures(
              `${input_tokens} in / ${output_tokens} out tokens`,
              formatDuration(source.latency_ms),
              formatCost(source.cost_usd),
            )}
          </p>
          <Prose text={source.text ?? ""} />
          <Button small onClick={continueInChat}>
            Continue with this model →
          </Button>
        </>
      ) : (
        <p className="research-failed">{source.error}</p>
      )}
    </Card>
  );
}
