/** The claims of a checked answer with their evidence, and what the check found odd. */
import { Check, CircleHelp, X } from "lucide-react";
import type { ReplyVerification } from "#common/chat/wire.ts";
import { Badge, Button, Dialog, Disclosure, Notice, StatGrid, StatTile, SvgIcon } from "#ui/index.ts";
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import type { Verdict } from "./verdicts.ts";
import "./details.css";

/**
 * The list is optional on the wire type, so `NonNullable` has to strip `undefined` before one
 * element's type can be taken from it.
 */
type Claim = NonNullable<ReplyVerification["claims"]>[number];

/**
 * "verified" and "corroborated" share icon and tone. What tells them apart is the status itself,
 * which the row sets as the icon's `aria-label`. A status without an entry here gets
 * `UNVERIFIED_MARK`.
 */
const CLAIM_MARKS = new Map([
  ["verified", { icon: Check, tone: "good" }],
  ["corroborated", { icon: Check, tone: "good" }],
  ["contradicted", { icon: X, tone: "bad" }],
]);
const UNVERIFIED_MARK = { icon: CircleHelp, tone: "muted" };

/**
 * The key type admits `undefined` so that an evidence item without a type can be looked up
 * directly. A type that has no label is shown as it came.
 */
const EVIDENCE_LABELS = new Map<string | undefined, string>([
  ["cross_vendor", "Cross-vendor agreement"],
  ["numerical", "Numerical check"],
  ["citation", "Citation"],
  ["web", "Web source"],
]);

/**
 * The order matters: `severityRank` uses the position as sort key, so moving an entry changes
 * which flags come first.
 */
const SEVERITIES = ["error", "warning", "info"] as const;
/**
 * Narrows a free string to one of the known severities, or gives `undefined`. The sorting relies
 * on it, and so does the `kind` of each notice, which falls back to "info".
 */
const knownSeverity = (severity?: string) => SEVERITIES.find((known) => known === severity);
/**
 * Ranks error 0, warning 1 and info 2. An unknown or missing severity gets 3, so it sorts behind
 * "info" although its notice looks the same.
 */
const severityRank = (severity?: string) => {
  const known = knownSeverity(severity);
  return known ? SEVERITIES.indexOf(known) : SEVERITIES.length;
};

export default function VerificationDetails({
  verification,
  verdict,
  onClose,
  onRerun,
}: {
  verification: ReplyVerification;
  verdict: Verdict;
  onClose(): void;
  onRerun: (() => void) | undefined;
}) {
  const { claims = [], evidence_summary } = verification;
  // The upgrade has its own badge in the title, so its flag is left out here. `filter` returns a
  // new array, which lets `sort` work in place without reordering the caller's flags. Severities
  // info, none, error have ranks 2, 3, 0 and come out as error, info, none.
  const flags = (verification.flags ?? [])
    .filter(({ code }) => code !== "auto_upgraded")
    .sort((a, b) => severityRank(a.severity) - severityRank(b.severity));
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={
        <>
          {verdict.title} <Badge tone={verdict.tone}>{verification.score}%</Badge>{" "}
          {verification.auto_upgraded && <Badge>Auto-upgraded to full</Badge>}
        </>
      }
      description="Verification details"
      foot={
        <>
          <span className="note start">Verify level: {verification.verify_level}</span>
          {onRerun && <Button onClick={() => onRerun()}>Re-run verification</Button>}
        </>
      }
    >
      {evidence_summary && <EvidenceTiles summary={evidence_summary} />}
      {claims.length > 0 && (
        <section className="details-section">
          <h3>Claims ({claims.length})</h3>
          <ul className="details-list">
            {Array.from(claims.entries(), ([place, claim]) => (
              <VerificationClaimRow key={place} claim={claim} />
            ))}
          </ul>
        </section>
      )}
      {flags.length > 0 && (
        <section className="details-section">
          <h3>Flags</h3>
          {Array.from(flags.entries(), ([place, { severity, details }]) => (
            <Notice key={place} kind={knownSeverity(severity) ?? "info"}>
              {details}
            </Notice>
          ))}
        </section>
      )}
    </Dialog>
  );
}

/**
 * A figure that is missing or zero gets no tile. The agreement is the exception: it is turned into
 * text first, so 0 becomes "0%", which is truthy and stays.
 */
function EvidenceTiles({ summary }: { summary: NonNullable<ReplyVerification["evidence_summary"]> }) {
  const tiles = [
    ["Vendor agreement", summary.agreement_pct != null && `${Math.round(summary.agreement_pct)}%`],
    ["Web corroborated", summary.web_corroborated],
    ["Numerical verified", summary.numerical_verified],
    ["Citations validated", summary.citations_validated],
  ] as const;
  const shown = tiles.filter(([, value]) => value);
  // Without this an empty grid would be drawn for a summary that has no figure to show.
  if (shown.length === 0) return null;
  return (
    <StatGrid>
      {shown.map(([label, value]) => (
        <StatTile key={label} label={label} value={value} />
      ))}
    </StatGrid>
  );
}

/**
 * The defaults let a sparse claim through: no status counts as "unverified", and no evidence as an
 * empty list.
 */
function VerificationClaimRow({
  claim: { status = "unverified", text, type, evidence = [] },
}: {
  claim: Claim;
}) {
  const { icon, tone } = CLAIM_MARKS.get(status) ?? UNVERIFIED_MARK;
  // Built once because both kinds of row use it: as the whole content of a plain row, or as the
  // part of a `Disclosure` that stays visible.
  const line = (
    <span className="details-claim">
      <span className={`details-claim__mark--${tone}`} role="img" aria-label={status}>
        <SvgIcon of={icon} small />
      </span>
      <span>{text}</span>
      <span className="note">{type}</span>
    </span>
  );
  // There is nothing to unfold without evidence, so the row gets no control that would open on an
  // empty space.
  if (evidence.length === 0) return <li className="details-claim--plain">{line}</li>;
  return (
    <li>
      <Disclosure summary={line}>
        {Array.from(evidence.entries(), ([place, item]) => (
          <p key={place} className="note details-evidence">
            <strong>{EVIDENCE_LABELS.get(item.type) ?? item.type}:</strong>{" "}
            {item.supports != null && `agreement = ${item.supports} `}
            {item.verdict} <ExternalLink href={item.url}>{item.url}</ExternalLink>
          </p>
        ))}
      </Disclosure>
    </li>
  );
}
