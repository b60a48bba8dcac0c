/** What the protections did this month across all accounts, and which built features bear on which regulation. */
import { Link } from "react-router";
import type { PolicyComplianceSnapshot } from "#common/api/admin/compliance.ts";
import { INJECTION_CHECK } from "#common/usage.ts";
import { Badge, DescriptionList, StatGrid, StatTile, StatusDot, useLoad } from "#ui/index.ts";
import { ReportColumns, ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { formatDateTime } from "../../lib/format.ts";
import { loadPolicyCompliance } from "./api.ts";

/** Names only what is built. */
const EU_REGULATORY_MATRIX = [
  ["EU AI Act (Art. 12 & 14)", "Automatic logging of model calls + approval gates for agents' actions"],
  [
    "GDPR (Art. 15, 17, 25, 30)",
    "Pre-prompt IBAN/email/secret PII scrubbing (with a saved DLP profile) + DSAR export & account erasure",
  ],
  ["NIS2 & DORA", "SHA-256 hash-chained tamper-evident audit ledger"],
  [
    "ISO/IEC 27001 (Annex A)",
    "Encryption at rest, optional end-to-end encryption, and role-based access controls",
  ],
];

/**
 * The figures, templates and locked fields come from the snapshot. The rows of the regulatory
 * matrix are constant text from the list above, keyed by their first entry, so two rows must not
 * share the same one. A change to what is built has to be entered there by hand.
 */
function Snapshot({ snapshot }: { snapshot: PolicyComplianceSnapshot }) {
  // `Object.entries` turns the locked fields into pairs of name and value, which gives them a
  // length to test and the shape that the description list is fed with.
  const [templates, lockedFields] = [snapshot.policy_templates, Object.entries(snapshot.locked_fields)];
  // The columns appear if either list has entries, and each section then tests its own: two
  // templates and no locked fields show the templates alone. Templates pass through a `Set`
  // because the name is the badge's key and a double would clash. Locked values go through
  // `String`, since React renders a bare `false` as nothing.
  return (
    <>
      <StatGrid>
        <StatTile label="Redaction hits" value={snapshot.redaction_hits_month} />
        <StatTile
          label="Injection blocks"
          value={snapshot.injection_quarantines_month}
          note={INJECTION_CHECK}
        />
        <StatTile label="Policy blocks" value={snapshot.policy_blocks_month} />
      </StatGrid>
      <ReportSection
        title="European Regulatory Readiness Matrix"
        note="This lists what is built. It certifies nothing."
      >
        <ul className="report-list report-list--tight">
          {EU_REGULATORY_MATRIX.map(([entry, detail]) => (
            <li key={entry}>
              <p className="report-line">
                <span className="report-line__grow">{entry}</span>
                <StatusDot /> Active
              </p>
              <p className="note">{detail}</p>
            </li>
          ))}
        </ul>
      </ReportSection>
      {templates.length + lockedFields.length > 0 && (
        <ReportColumns>
          {templates.length > 0 && (
            <ReportSection
              title="Active policy templates"
              note="Those of your own account: each account has its own."
            >
              <p className="row">
                {[...new Set(templates)].map((template) => (
                  <Badge key={template}>{template}</Badge>
                ))}
              </p>
            </ReportSection>
          )}
          {lockedFields.length > 0 && (
            <ReportSection title="Locked fields" note="Those of your team.">
              <DescriptionList pairs={lockedFields.map(([field, value]) => [field, String(value)])} />
            </ReportSection>
          )}
        </ReportColumns>
      )}
      <div className="report-toolbar">
        <p className="note">Last updated: {formatDateTime(snapshot.last_updated)}</p>
        <Link className="button" to="/app/admin/compliance-export">
          Export compliance logs
        </Link>
      </div>
    </>
  );
}

/**
 * Loads one snapshot and hands it to `Snapshot` once it is there. If the load fails, the error's
 * own message is shown, or the fixed text when that message is missing or empty. The page offers
 * no choice of period: the figures are those of the current month.
 */
export default function PolicyCompliance() {
  const loaded = useLoad(loadPolicyCompliance);
  return (
    <ReportPage title="Policy Compliance" lead="Current month snapshot">
      <ReportState of={loaded} failure={loaded.error?.message || "Failed to load"}>
        {(snapshot) => <Snapshot snapshot={snapshot} />}
      </ReportState>
    </ReportPage>
  );
}
