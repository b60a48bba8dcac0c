/** The check of an answer by other models, summed up by the claim that they agree on least. */
import { ShieldCheck, ShieldQuestion } from "lucide-react";
import { useState } from "react";
import type { VerifyResult } from "#common/chat/wire.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Disclosure, LinkButton, SvgIcon } from "#ui/index.ts";
import { modelOfPin } from "../../../lib/chat/models.ts";

/** From best to worst. */
const AGREEMENT_LEVELS = [
  { id: "strong_consensus", label: "Models agree", tone: "good" },
  { id: "majority_view", label: "Broadly consistent", tone: undefined },
  { id: "contested", label: "Some disagreement detected", tone: "warning" },
  { id: "minority", label: "Significant disagreement", tone: "danger" },
] as const;
/**
 * Taken by position, the first and the fourth. The order of the list above matters twice, here and
 * in the search for the worst level, so a new level must be put in its rank and this line
 * adjusted.
 */
const [STRONG_CONSENSUS, , , MINORITY] = AGREEMENT_LEVELS;

/**
 * A claim without a level, or with an empty one, counts as the worst, so that missing data never
 * looks like agreement.
 */
const agreementOf = (claim: { agreement?: string }) => claim.agreement || MINORITY.id;

export function worstAgreement(claims: readonly { agreement?: string }[]) {
  // Without claims nothing was compared.
  if (claims.length === 0) return null;
  // A set is enough, as it matters which levels occur and not how often.
  const found = new Set(claims.map(agreementOf));
  // Searches from the worst end. With two claims of "strong_consensus" and one of "contested",
  // "minority" is not found and "contested" is, so one disputed claim decides the whole result.
  return AGREEMENT_LEVELS.findLast(({ id }) => found.has(id)) ?? STRONG_CONSENSUS;
}

export function CouncilResult({
  result: { claims = [], sources = [], synthesis, meta },
  modelNames,
}: {
  /**
   * Its lists may be missing and then count as empty, so the panel still renders and says that
   * nothing could be checked.
   */
  result: VerifyResult;
  /** By vendor and id, as "openai:gpt-4o". */
  modelNames?: ReadonlyMap<string, string> | undefined;
}) {
  // A pin that the map doesn't know, or a missing map, falls back to the name taken from the pin
  // itself. A missing pin is treated as an empty one.
  const nameOf = (pin = "") => modelNames?.get(pin) ?? modelOfPin(pin);
  const [open, setOpen] = useState(false);
  // Null here means no claims, and it changes both the icon and the text of the head row.
  const overall = worstAgreement(claims);
  // These are shown even while the details are closed, since a contradiction is what the reader
  // should not miss.
  const contradicted = claims.filter(({ contradiction }) => contradiction);
  return (
    <div className="reply-panel">
      <div className="reply-panel__row">
        <SvgIcon of={overall ? ShieldCheck : ShieldQuestion} small />{" "}
        {overall ? (
          <>
            Verified by {pluralize(meta?.models_used ?? sources.length, "model")} ·
            <Badge tone={overall.tone}>{overall.label}</Badge>
          </>
        ) : (
          "Could not be checked"
        )}
        <LinkButton className="reply__end" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? "hide" : "details"}
        </LinkButton>
      </div>
      {contradicted.map(({ text, contradiction }) => (
        <p key={text} dir="auto">
          The answer says: “{text}”
          <br />
          {nameOf(contradiction?.model)} says: “{contradiction?.quote}”
        </p>
      ))}
      {open && synthesis && (
        <>
          <h3 className="heading">Synthesis</h3>
          <p className="reply-text" dir="auto">
            {synthesis}
          </p>
        </>
      )}
      {open && claims.length > 0 && <h3 className="heading">Claims ({claims.length})</h3>}
      {open &&
        Array.from(claims.entries(), ([place, claim]) => {
          // The same rule as for the overall result, so a claim without a level reads "MINORITY"
          // here too.
          const agreement = agreementOf(claim);
          // A level that the list doesn't hold gets the tone of the worst one, while the badge
          // still shows the level's own words.
          const { tone } = AGREEMENT_LEVELS.find(({ id }) => id === agreement) ?? MINORITY;
          // The level becomes its label by way of its id: "majority_view" turns into "MAJORITY
          // VIEW". The claim's words come from the first of three fields that isn't empty.
          return (
            <p key={place}>
              <Badge tone={tone}>{agreement.replace("_", " ").toUpperCase()}</Badge>{" "}
              {claim.text || claim.canonical_text || claim.representative}
            </p>
          );
        })}
      {open && sources.length > 0 && <h3 className="heading">Per-model responses</h3>}
      {open &&
        Array.from(sources.entries(), ([place, { model, ok, text }]) => (
          <Disclosure
            key={place}
            summary={
              <>
                {nameOf(model)} {!ok && <Badge tone="danger">failed</Badge>}
              </>
            }
          >
            {ok && (
              <p className="reply-excerpt reply-text" dir="auto">
                {text}
              </p>
            )}
          </Disclosure>
        ))}
    </div>
  );
}
