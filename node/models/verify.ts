/**
 * A second look at an answer. "basic" costs nothing: it checks whether the links that the answer cites stand in
 * what the model was given. "full" also has another model review it.
 */
import { asRecord, capList, clampNumber, cutText, oneOf } from "#common/normalise.ts";
import type { VerifyLevel } from "#common/vocabulary.ts";
import { extractJson } from "./jsonReply.ts";
import { wrapInTag } from "./wrapInTag.ts";

export interface Verification {
  readonly level: VerifyLevel;
  readonly verdict: "high" | "medium" | "low" | "unknown";
  /** 0 to 100. */
  readonly score: number;
  readonly flags: readonly { readonly code: string; readonly severity: string; readonly details: string }[];
  /**
   * Counts distinct links of the answer that stand in the question or the given material. It is
   * also 0 where those hold no link at all.
   */
  readonly citationsValidated: number;
  /** The answer's main statements as the reviewer judged them. */
  readonly claims: readonly { readonly text: string; readonly status: (typeof CLAIM_STATUSES)[number] }[];
}

const CLAIM_STATUSES = ["corroborated", "contradicted", "unverified"] as const;

/**
 * Stops at closing brackets and quotes, so that a Markdown link or one in parentheses is taken
 * without what surrounds it.
 */
const LINK = /https?:\/\/[^\s<>"')\]]+/g;
const linksIn = (text: string) =>
  new Set((text.match(LINK) ?? []).map((link) => link.replace(/(?<![.,;:!?])[.,;:!?]+$/, "")));

/**
 * verifyAnswer reads the reply by these field names, so the two must change together. "unknown" is
 * not offered here: it stands for a reply without a usable verdict.
 */
const REVIEW = `Review the answer to the question for errors. Reply with one JSON object and nothing else:
{"verdict": "high" | "medium" | "low", "score": 0 to 100, "issues": [{"code": "short-name", "severity": "info" | "warning" | "error", "details": "one sentence"}], "claims": [{"text": "a main statement of the answer", "status": "corroborated" | "contradicted" | "unverified"}]}
"high" means that you found nothing wrong. Name only real errors, claims without support and contradictions.`;

/**
 * Answers undefined where there is nothing to report: at level "off", and at "basic" when no cited
 * link could be compared. At "full" a result comes back even if the review itself fails.
 */
export async function verifyAnswer(options: {
  level: VerifyLevel;
  question: string;
  answer: string;
  /** Everything the model was given besides the question. */
  given: string;
  /** Puts the review to a model and answers its words. */
  review: (prompt: string) => Promise<string>;
}): Promise<Verification | undefined> {
  const { level, question, answer, given, review } = options;
  if (level === "off") return undefined;
  // A link that the user wrote in the question counts as a source too, so an answer may repeat it
  // without a flag.
  const sources = linksIn(`${question}\n${given}`);
  // Without a single source there is nothing to compare with. The answer's links are then left out
  // of account instead of all being flagged.
  const cited = sources.size > 0 ? [...linksIn(answer)] : [];
  const unknown = cited.filter((link) => !sources.has(link));
  // Only the flags are capped, not the count: with 15 cited links of which 12 are unknown, 10 are
  // flagged and 3 count as validated.
  const flags = unknown.slice(0, 10).map((link) => ({
    code: "unknown-source",
    severity: "warning",
    details: `Not among the given sources: ${link}`.slice(0, 240),
  }));
  const citationsValidated = cited.length - unknown.length;

  if (level === "basic") {
    // The share below divides by this number, so it must not be 0.
    if (cited.length === 0) return undefined;
    // Two known links of three give 67 and "medium", one of three gives 33 and "low".
    const score = Math.round((100 * citationsValidated) / cited.length);
    const verdict = score === 100 ? "high" : score >= 50 ? "medium" : "low";
    return { level, verdict, score, flags, citationsValidated, claims: [] };
  }

  // The reviewer sees the question and the answer, but not the given material. A review that fails
  // counts as an empty reply, so that the outcome of the link check is not lost with it.
  const reply = await review(
    `${REVIEW}\n\n${wrapInTag("question", question)}\n\n${wrapInTag("answer", answer)}`,
  ).catch(() => "");
  const found = extractJson(reply);
  // The reply is a model's free text, so each field is forced into its range or list, and texts
  // are cut to length. The flags of the link check come first and have their own limit of ten
  // beside the reviewer's ten.
  return {
    level,
    verdict: oneOf(found.verdict, ["high", "medium", "low"], "unknown"),
    score: clampNumber(found.score, 0, 100),
    flags: [
      ...flags,
      ...capList(found.issues, 10, (issue) => {
        const { code, severity, details } = asRecord(issue);
        return {
          code: cutText(code, 80) || "issue",
          severity: cutText(severity, 24),
          details: cutText(details, 240),
        };
      }),
    ],
    citationsValidated,
    claims: capList(found.claims, 12, (claim) => {
      // A claim is worth nothing without its text, while a status outside the list merely makes it
      // "unverified".
      const { text, status } = asRecord(claim);
      return typeof text === "string"
        ? { text: text.slice(0, 400), status: oneOf(status, CLAIM_STATUSES, "unverified") }
        : undefined;
    }),
  };
}

/** The verification with every text of the reviewer passed through `change`. */
export const mapVerificationTexts = (
  verification: Verification,
  change: (text: string) => string,
): Verification => ({
  ...verification,
  flags: verification.flags.map((flag) => ({ ...flag, details: change(flag.details) })),
  claims: verification.claims.map((claim) => ({ ...claim, text: change(claim.text) })),
});

/** As the clients read it. */
export const verificationReply = ({
  level,
  verdict,
  score,
  flags,
  citationsValidated,
  claims,
}: Verification) => ({
  verify_level: level,
  verdict,
  score,
  flags: [...flags],
  claims: claims.map((claim, at) => ({ id: `claim-${at + 1}`, ...claim })),
  evidence_summary: { citations_validated: citationsValidated },
});
