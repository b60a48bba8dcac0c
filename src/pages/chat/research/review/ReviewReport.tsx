/** The three reviewers side by side, and below them all their findings together. */
import { Badge, Card, Disclosure, Skeleton } from "#ui/index.ts";
import { ResultSection } from "../ResultSection.tsx";
import { parseReviewFindings, SEVERITIES, splitReviewerSections } from "./parseReview.ts";

const REVIEWER_LABELS = ["Reviewer A", "Reviewer B", "Reviewer C"];
/**
 * `FindingsList` looks a label up for each entry of `SEVERITIES`, so the keys here have to match
 * that list.
 */
const SEVERITY_LABELS = { critical: "Critical", major: "Major", minor: "Minor", praise: "Good" };

/** Without a report the reviewers are still at work. */
export function ReviewReport({ report }: { report: string }) {
  // A report with fewer than two reviewer headings comes back as two empty texts and the whole
  // report, so the findings then stand in the third card while the first two show none.
  const sections = splitReviewerSections(report);
  return (
    <>
      <div className="research-cards">
        {REVIEWER_LABELS.map((label, place) => (
          <Card key={label} as="section" className="research-card" aria-label={label}>
            <div className="row">
              <h2 className="heading">{label}</h2>
              {report ? <Badge tone="good">Done</Badge> : <span className="thinking">Reviewing…</span>}
            </div>
            {report ? <FindingsList text={sections[place] ?? ""} /> : <Skeleton />}
          </Card>
        ))}
      </div>
      {report && (
        <ResultSection title="Synthesized Report" label="Synthesized Report">
          <FindingsList text={report} />
          <Disclosure summary="Raw output">
            {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a box that scrolls must be reachable by keyboard */}
            <pre className="review-raw" tabIndex={0}>
              {report}
            </pre>
          </Disclosure>
        </ResultSection>
      )}
    </>
  );
}

/**
 * Gives a heading and a list for each severity that has findings, and nothing for a text without
 * markers. Given the whole report, it gathers the findings of all reviewers. The place serves as
 * key because two findings may have the same words.
 */
function FindingsList({ text }: { text: string }) {
  const findings = parseReviewFindings(text);
  return SEVERITIES.filter((severity) => findings[severity].length > 0).map((severity) => (
    <div key={severity}>
      <h3 className={`heading review-finding--${severity}`}>{SEVERITY_LABELS[severity]}</h3>
      <ul className="research-points">
        {Array.from(findings[severity].entries(), ([place, finding]) => (
          <li key={place}>{finding}</li>
        ))}
      </ul>
    </div>
  ));
}
