/** An account's budget rules, each with its switch, "Edit" and "Delete". */
import type { BudgetRule, BudgetStanding } from "#common/api/budgets.ts";
import { capitalize } from "#common/text.ts";
import { Button, Chip, type Column, DataTable } from "#ui/index.ts";
import { Term } from "../../../components/Term.tsx";
import { formatDollars } from "../../../lib/format.ts";
import { METRIC_LABELS } from "./ruleForm.ts";
import { StandingMeter } from "./StandingMeter.tsx";

export interface BudgetRuleTableProps {
  rules: readonly BudgetRule[];
  standings: readonly BudgetStanding[];
  /**
   * The rule whose deletion is under way, or undefined when there is none. Only the row with this
   * id shows its "Delete" button as busy.
   */
  deletingId: string | undefined;
  onToggle(rule: BudgetRule): void;
  onEdit(rule: BudgetRule): void;
  onDelete(rule: BudgetRule): void;
}

/**
 * A quota that is missing or 0 is falsy and drops out. A rule with both quotas shows them joined
 * by a slash, a rule with one shows that one alone, and with neither the joined text is empty,
 * which gives the dash.
 */
const formatQuota = ({ quota_tokens, quota_usd }: BudgetRule) =>
  [quota_tokens && `${quota_tokens.toLocaleString()} tokens`, quota_usd && formatDollars(quota_usd, 2)]
    .filter(Boolean)
    .join(" / ") || "—";

export function BudgetRuleTable({
  rules,
  standings,
  deletingId,
  onToggle,
  onEdit,
  onDelete,
}: BudgetRuleTableProps) {
  const columns: Column<BudgetRule>[] = [
    { key: "scope", header: <Term k="budget-scope">Period</Term>, cell: (rule) => capitalize(rule.scope) },
    {
      key: "metric",
      header: <Term k="budget-metric">Metric</Term>,
      cell: (rule) => METRIC_LABELS[rule.metric],
    },
    {
      key: "warn",
      header: <Term k="budget-warn">Warn</Term>,
      numeric: true,
      cell: (rule) => `${rule.warn_pct}%`,
    },
    {
      key: "hard",
      header: <Term k="budget-hard">Hard</Term>,
      numeric: true,
      cell: (rule) => `${rule.hard_pct}%`,
    },
    { key: "quota", header: "Quota", numeric: true, cell: formatQuota },
    {
      key: "used",
      header: "Used",
      // A rule can have more than one standing, for instance one for tokens and one for cost, and
      // each gets its own meter. The metric is the key, so it must be unique within a rule. A rule
      // without a standing gets an empty cell.
      cell: (rule) =>
        standings
          .filter(({ rule_id }) => rule_id === rule.id)
          .map((standing) => <StandingMeter key={standing.metric} standing={standing} />),
    },
    {
      key: "status",
      header: "Status",
      // The chip shows rule.enabled and keeps no state of its own, so it changes only once the
      // parent passes the updated rules.
      cell: (rule) => (
        <Chip checked={rule.enabled} onClick={() => onToggle(rule)}>
          {rule.enabled ? "Enabled" : "Disabled"}
        </Chip>
      ),
    },
    {
      key: "actions",
      header: "Actions",
      headerHidden: true,
      numeric: true,
      cell: (rule) => (
        <>
          <Button variant="quiet" small onClick={() => onEdit(rule)}>
            Edit
          </Button>{" "}
          <Button variant="danger" small busy={deletingId === rule.id && "…"} onClick={() => onDelete(rule)}>
            Delete
          </Button>
        </>
      ),
    },
  ];
  // An empty table has two texts. Standings without any rules mean that some limit is in force
  // which the user didn't set here, so the invitation to start tracking would mislead.
  return (
    <DataTable
      label="Budget rules"
      className="budget-rules"
      columns={columns}
      rows={rules}
      rowKey={(rule) => rule.id}
      empty={
        standings.length > 0
          ? "You have set no budget rules yourself."
          : "No budget rules yet. Add one to start tracking spend."
      }
    />
  );
}
