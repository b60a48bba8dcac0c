/** The three tiers of redaction. The one that finds names needs a model, which the operator provides. */
import type { DlpProfile } from "#common/api/admin/dlp.ts";
import { Badge, Switch } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";

/**
 * The parent owns the list of active tiers. Each switch shows whether its tier is in that list and
 * answers a change with a whole new list. Whether the service can find names alters the semantic
 * tier's text and locks its switch, except while that tier is still on.
 */
type Tiers = DlpProfile["tiers"];

/**
 * `fixed` does two things: its text is shown as a badge, and its presence locks the switch.
 */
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
    description: "Local AI model — names, locations, organizations. Adds ~80ms latency.",
  },
];

const NO_MODEL = "Names, locations, organizations. The service has no model for this.";

export interface DlpTiersProps {
  readonly tiers: Tiers;
  readonly findsNames: boolean;
  onChange(tiers: Tiers): void;
}

export function DlpTiers({ tiers, findsNames, onChange }: DlpTiersProps) {
  // The tier is copied, not changed, because the constant is shared by all renders. With
  // `findsNames` false and the tiers "regex" and "semantic" active, the semantic switch still
  // works although its badge says "unavailable". Once it is off, it is locked and cannot be turned
  // on again.
  const shown = DLP_TIERS.map((tier) =>
    tier.id === "semantic" && !findsNames ? { ...tier, description: NO_MODEL, fixed: "unavailable" } : tier,
  );
  return (
    <ReportSection title="Active tiers">
      <ul className="report-list report-list--tight">
        {shown.map(({ id, label, description, fixed }) => (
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
                // A tier whose model is gone holds every message back, so it can be switched off.
                disabled={fixed !== undefined && !(id === "semantic" && tiers.includes(id))}
                onChange={(on) => onChange(on ? [...tiers, id] : tiers.filter((other) => other !== id))}
              />
            </div>
          </li>
        ))}
      </ul>
    </ReportSection>
  );
}
