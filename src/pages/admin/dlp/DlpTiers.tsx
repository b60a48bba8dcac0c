/** The three tiers of redaction. Only the custom one can be switched. */
import type { DlpProfile } from "#common/api/admin/dlp.ts";
import { Badge, Switch } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";

type Tiers = DlpProfile["tiers"];

const DLP_TIERS: readonly { id: Tiers[number]; label: string; description: string; fixed?: string }[] = [
  {
    id: "regex",
    label: "Regex patterns",
    description: "Curated built-in patterns (emails, SSNs, API keys, credit cards, IPs)",
    fixed: "always on",
  },
  { id: "custom", label: "Custom patterns", description: "Your own regex patterns and deny list" },
  {
    id: "semantic",
    label: "Semantic (NER)",
    description: "Names, locations, organizations. The service has no model for this.",
    fixed: "unavailable",
  },
];

export function DlpTiers({ tiers, onChange }: { tiers: Tiers; onChange(tiers: Tiers): void }) {
  return (
    <ReportSection title="Active tiers">
      <ul className="report-list report-list--tight">
        {DLP_TIERS.map(({ id, label, description, fixed }) => (
          <li key={id}>
            <div className="report__head">
              <div>
                <p className="row">
                  {label} {fixed && <Badge>{fixed}</Badge>}
                </p>
                <p className="note">{description}</p>
              </div>
              <Switch
                aria-label={`Toggle ${label}`}
                checked={tiers.includes(id)}
                disabled={fixed !== undefined}
                onChange={(on) => onChange(on ? [...tiers, id] : tiers.filter((other) => other !== id))}
              />
            </div>
          </li>
        ))}
      </ul>
    </ReportSection>
  );
}
