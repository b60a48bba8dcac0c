/**
 * Spending by vendor, model, persona, task class or member, as sums and over time. What single members of a team spend
 * is for those who manage it; the others see their own share.
 */
import type { Breakdown, Dimension, SpendBucket, SpendFigures } from "#common/api/usage/costs.ts";
import { groupBy, roundAmounts, roundUsd, sumBy, sumByKey } from "#common/figures.ts";
import { DAY_MS, dayKey, listSteps, startOfDay, startOfWeek } from "#common/periods.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { type CallKey, type CallScope, createCallReports } from "../../../services/ledger/callReports.ts";
import { createPersonas } from "../../../services/personas.ts";

/**
 * Turns grouped sums from the call ledger into two answers for one viewer: a table of rows along a
 * single dimension, and a series of day or week buckets. Both fetch groups by raw key, put names
 * to the keys through a namer made for that viewer, and only then add up the groups that share a
 * name. Because naming comes before adding, whatever the viewer may not tell apart falls into one
 * row while the totals stay whole.
 */
export const SPEND_FIGURES = [
  "tokens",
  "tokens_saved",
  "cost_usd",
  "cost_saved_usd",
  "calls",
  "unpriced_calls",
] as const;

const KEYS = {
  vendor: "vendor",
  model: "model",
  persona: "persona_id",
  task_class: "task_class",
  workspace_member: "account_id",
} as const satisfies Record<Dimension, CallKey>;
const DIMENSIONS = Object.keys(KEYS) as Dimension[];

const STEPS = {
  day: { startOf: startOfDay, length: DAY_MS },
  week: { startOf: startOfWeek, length: 7 * DAY_MS },
};

/**
 * The rounding comes after the adding, so small amounts are not rounded away one by one.
 */
function addFigures(rows: readonly SpendFigures[]): SpendFigures {
  const sums = SPEND_FIGURES.map((figure) => [figure, sumBy(rows, (row) => row[figure])]);
  return roundAmounts(Object.fromEntries(sums));
}

export interface Viewer {
  readonly accountId: string;
  readonly seesMembers: boolean;
}

const OTHER_MEMBERS = "Other members";
/** Deleted ones too, and in a team those of the other members. */
const OTHER_PERSONAS = "Other personas";
/** The ledger names a deleted account by its pseudonym. */
const nameDeleted = (actor: string) => `Deleted account ${actor.slice(0, 8)}`;

export function createSpend({ now, use }: ServiceContext) {
  const [reports, accounts, personas] = [use(createCallReports), use(createAccounts), use(createPersonas)];

  /** Names a dimension's values for one viewer, who knows only their own personas. */
  function createNamer(viewer: Viewer) {
    // Lives for one answer. Persona and account ids share this map, so the two kinds must never
    // coincide.
    const known = new Map<string, string>();
    const lookUp = (id: string, find: () => string): string => {
      const name = known.get(id) ?? find();
      known.set(id, name);
      return name;
    };
    return (dimension: Dimension, value: string | null): string => {
      if (value === null) return "No persona";
      // Looks among the viewer's own personas alone, so even a viewer who sees members gets one
      // shared name for the personas of others.
      if (dimension === "persona")
        return lookUp(value, () => personas.find(viewer.accountId, value)?.name ?? OTHER_PERSONAS);
      if (dimension !== "workspace_member") return value;
      if (!viewer.seesMembers && value !== viewer.accountId) return OTHER_MEMBERS;
      return lookUp(value, () => accounts.findById(value)?.email ?? nameDeleted(value));
    };
  }

  return {
    breakDown(viewer: Viewer, scope: CallScope, dimension: Dimension): Breakdown {
      const [key, nameOf] = [KEYS[dimension], createNamer(viewer)];
      const groups = reports.group(scope, [key], SPEND_FIGURES, { top: "cost_usd" });
      // Distinct ids can come out with one name: for a plain member, two colleagues with 1 and 2
      // dollars become a single row of 3.
      const byName = groupBy(groups, (group) => nameOf(dimension, group[key]));
      return {
        rows: [...byName]
          .map(([name, rows]) => ({ dimension: name, ...addFigures(rows) }))
          .sort((a, b) => b.cost_usd - a.cost_usd),
        totals: addFigures(groups),
      };
    },

    listBuckets(
      viewer: Viewer,
      scope: CallScope & { since: number },
      metric: "cost_usd" | "tokens",
      granularity: keyof typeof STEPS,
    ): SpendBucket[] {
      // Grouping by the day and all the keys at once lets one query serve every dimension; each
      // bucket then sums the same rows once per dimension.
      const groups = reports.group(scope, ["day", ...Object.values(KEYS)], [metric]);
      if (groups.length === 0) return [];
      const [{ startOf, length }, nameOf] = [STEPS[granularity], createNamer(viewer)];
      const byStart = groupBy(groups, ({ day }) => startOf(day));
      // `until` is exclusive, hence the minus 1, and no bucket starts after now. The first step is
      // the start of the day or week that holds `since`, so that the starts match the keys of
      // `byStart`.
      return listSteps(startOf(scope.since), Math.min(now(), (scope.until ?? Infinity) - 1), length).map(
        (start) => {
          const rows = byStart.get(start) ?? [];
          const shares = DIMENSIONS.flatMap((dimension) => [
            ...sumByKey(
              rows,
              (row) => nameOf(dimension, row[KEYS[dimension]]),
              (row) => row[metric],
            ),
          ]);
          // The names are spread first, so that a model called "date" or "tokens" cannot replace
          // the bucket's own fields.
          return {
            ...Object.fromEntries(shares.map(([name, sum]) => [name, roundUsd(sum)])),
            date: dayKey(start),
            [metric]: roundUsd(sumBy(rows, (row) => row[metric])),
          };
        },
      );
    },
  };
}
