/** Answers questions about an account's own use from its ledger. No model is asked, so nothing is guessed or sent. */
import type { AskedQuestion } from "#common/api/help.ts";
import { vendorLabel } from "#common/vendors.ts";
import type { ServiceContext } from "../../context.ts";
import { describeUse as describeCapUse } from "../../services/budgets/budgetCaps.ts";
import { createBudgets } from "../../services/budgets/budgets.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createProjects } from "../../services/projects.ts";
import { readAskedPeriod } from "./askedPeriod.ts";
import { type AskedUsage, readAskedUsage, type UsageTopic } from "./askedUsage.ts";

/**
 * A row of `selectUse`: the totals of one model of one vendor within the period asked for.
 */
interface ModelUse {
  vendor: string;
  model: string;
  calls: number;
  tokens: number;
  costUsd: number;
}

/**
 * The tab of the usage page that shows the figures behind an answer. The type demands an entry for
 * each topic, so a new one can't be left without a link.
 */
const TABS: Readonly<Record<UsageTopic, string>> = {
  limits: "budgets",
  models: "usage",
  vendors: "usage",
  cost: "spend",
  tokens: "spend",
  calls: "spend",
};

const WHAT_CAN_BE_ASKED =
  'I can tell you what you spent, how many calls and tokens you used, which models you used most, and where you stand with your spending limits. Name a time, a model, a vendor or a project if you like, such as "last month" or "the last 7 days". Questions about Corvane itself are answered under Docs.';

/** Whoever asks so may mean a team, whose costs are not their own. "The US" and "us dollars" are nobody's. */
const SPEAKS_OF_TEAM = /\b(?:[Ww]e|us(?! dollars?\b)|[Oo]ur|[Tt]eams?|[Ee]very(?:body|one))\b/;
/**
 * Added to the account's own figures, or put before the hint when the question wasn't understood.
 */
const WHERE_TEAMS_STAND =
  "What a team has used stands under Usage, Spend: choose it there beside “Workspace”.";

/**
 * Single calls often cost less than a cent: 0.0042 is shown as $0.0042, where two decimals would
 * give $0.00. Zero itself stays $0.00, and from 0.1 on two decimals do.
 */
const dollars = (usd: number) => `$${usd.toFixed(usd > 0 && usd < 0.1 ? 4 : 2)}`;
const counted = (count: number, noun: string) =>
  `${count.toLocaleString("en")} ${noun}${count === 1 ? "" : "s"}`;

export function createUsageChat({ db, now, use }: ServiceContext) {
  // Called for its effect, before the statements below: `prepare` fails if the table `calls`
  // doesn't exist yet.
  use(createCalls);
  const [budgets, projects] = [use(createBudgets), use(createProjects)];
  const { teams } = use(createAccountPeople);
  // The period includes `from` and excludes `until`, so a call on the border of two periods is
  // counted once. Calls blocked by a policy are left out, and a null project means any. `total`
  // gives 0 where `sum` would give null.
  const selectUse = db.prepare<
    { accountId: string; from: number; until: number; projectId: string | null },
    ModelUse
  >(
    `SELECT vendor, model, count(*) AS calls, total(input_tokens + output_tokens) AS tokens, total(cost_usd) AS costUsd
     FROM calls WHERE account_id = $accountId AND at >= $from AND at < $until AND status != 'policy-blocked'
       AND ($projectId IS NULL OR project_id = $projectId)
     GROUP BY vendor, model ORDER BY calls DESC, costUsd DESC`,
  );
  // In lower case, because `describeUse` compares the model asked for with the lower-cased name of
  // each row.
  const selectModels = db
    .prepare<[string], string>("SELECT DISTINCT lower(model) FROM calls WHERE account_id = ?")
    .pluck();

  // Rows that share a label are merged before they are sorted: a vendor with two models of 3 and 2
  // calls ranks with 5. Equal ones keep the order of the query, as the sort is stable.
  function describeRanking(used: readonly ModelUse[], { topic, byCost }: AskedUsage, when: string): string {
    const ranked = new Map<string, ModelUse>();
    for (const row of used) {
      const name =
        topic === "vendors" ? vendorLabel(row.vendor) : `${row.model} (${vendorLabel(row.vendor)})`;
      const { calls = 0, costUsd = 0 } = ranked.get(name) ?? {};
      // Calls and cost are added up, being what the lines show; `tokens` is just that of the last
      // row.
      ranked.set(name, { ...row, calls: calls + row.calls, costUsd: costUsd + row.costUsd });
    }
    const lines = [...ranked]
      .sort(([, one], [, other]) => (byCost ? other.costUsd - one.costUsd : other.calls - one.calls))
      .slice(0, 3)
      .map(([name, { calls, costUsd }]) => `- ${name}: ${counted(calls, "call")}, ${dollars(costUsd)}`);
    return [`The ${topic} that ${byCost ? "cost you" : "you used"} most ${when}:`, ...lines].join("\n");
  }

  // Expects any topic but "limits", which `answer` handles before.
  function describeUse(accountId: string, asked: AskedUsage): string {
    const { topic, vendor, model, project } = asked;
    const { from, until, name } = asked.period ?? lastThirtyDays();
    const used = selectUse
      .all({ accountId, from, until, projectId: project?.id ?? null })
      .filter((row) => (!vendor || row.vendor === vendor) && (!model || row.model.toLowerCase() === model));
    const when = `${project ? `in the project ${project.title} ` : ""}${name}`;
    // The model is named rather than its vendor, being the narrower of the two.
    const whom = model ?? (vendor && vendorLabel(vendor));
    // Must come before the ranking, which would otherwise be a headline with no lines under it.
    if (used.length === 0) return `You made no calls to ${whom ?? "a model"} ${when}.`;
    if (topic === "models" || topic === "vendors") return describeRanking(used, asked, when);
    const sum = (figure: "calls" | "tokens" | "costUsd") =>
      used.reduce((total, row) => total + row[figure], 0);
    const [cost, calls] = [dollars(sum("costUsd")), counted(sum("calls"), "call")];
    const tokens = counted(sum("tokens"), "token");
    if (topic === "tokens")
      return `You used ${tokens} ${when}, in ${calls} to ${whom ?? "all models"} for ${cost}.`;
    if (topic === "calls")
      return `You made ${calls} to ${whom ?? "all models"} ${when}, with ${tokens} for ${cost}.`;
    return `You spent ${cost} on ${whom ?? "all models"} ${when}, for ${calls} with ${tokens}.`;
  }

  // Read from words like a user's own period, so it brings a `name` that fits into the sentences.
  const lastThirtyDays = () =>
    readAskedPeriod("the last 30 days", now()) as NonNullable<AskedUsage["period"]>;

  function describeLimits(accountId: string): string {
    const standings = [...budgets.listStandings(accountId), ...budgets.listSharedStandings(accountId)];
    const lines = standings.map(({ cap, used }) => {
      // Reaching the limit exactly counts: 50 used of 50 is reached. A cap without `blockAt`
      // blocks nothing and is never reported as reached.
      const isReached = cap.blockAt !== null && used >= cap.blockAt;
      return `${describeCapUse(cap, used)} Its limit is ${isReached ? "reached" : "not reached"}.`;
    });
    return lines.join("\n") || "You have no budget or spending limit, so none can be reached.";
  }

  return {
    answer(accountId: string, { question, history }: AskedQuestion) {
      // Read anew for each question, so a model is recognised as soon as the account has called
      // it.
      const known = { models: selectModels.all(accountId), projects: projects.list(accountId) };
      const read = (text: string) => readAskedUsage(text, known, now());
      // "And last month?" goes on with what was asked before.
      const before = history.filter(({ role }) => role === "user").map(({ content }) => read(content));
      const asked = read(question) ?? goOn(read(`${question} usage`), before.findLast(Boolean));
      // A guest sees no team's costs.
      const hasTeam = teams.list(accountId).some(({ role }) => role !== "guest");
      const mayMeanTeam = hasTeam && SPEAKS_OF_TEAM.test(question);
      if (!asked) {
        const answer = mayMeanTeam ? `${WHERE_TEAMS_STAND} ${WHAT_CAN_BE_ASKED}` : WHAT_CAN_BE_ASKED;
        return { answer, references: [], model: "" };
      }
      const references = [{ url: `/app/usage?tab=${TABS[asked.topic]}` }];
      // Returns before the remark about teams, since the standings include shared limits already.
      if (asked.topic === "limits") return { answer: describeLimits(accountId), references, model: "" };
      const own = describeUse(accountId, asked);
      const answer = mayMeanTeam ? `${own}\n\nThis is your own use. ${WHERE_TEAMS_STAND}` : own;
      return { answer, references, model: "" };
    },
  };
}

/** What the new question names replaces what the earlier one named; its subject stays. */
function goOn(next: AskedUsage | undefined, earlier: AskedUsage | undefined): AskedUsage | undefined {
  // Limits are described without period, model or project, so there is nothing in them to replace.
  if (!next || !earlier || earlier.topic === "limits") return undefined;
  const { period, vendor, model, project } = next;
  // Without this, a mere "thanks" would repeat the earlier answer.
  if (!period && !vendor && !model && !project) return undefined;
  // Vendor and model are replaced together, even by `undefined`. If the earlier question named a
  // model and the new one names just another vendor, keeping the old model would ask for a pair
  // that matches no calls.
  return {
    ...earlier,
    period: period ?? earlier.period,
    ...(vendor || model ? { vendor, model } : {}),
    project: project ?? earlier.project,
  };
}
