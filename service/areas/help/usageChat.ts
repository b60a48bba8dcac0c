/** Answers questions about an account's own use from its ledger. No model is asked, so nothing is guessed or sent. */
import type { AskedQuestion } from "#common/api/help.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import type { ServiceContext } from "../../context.ts";
import { describeUse as describeCapUse } from "../../services/budgets/budgetCaps.ts";
import { createBudgets } from "../../services/budgets/budgets.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { type AskedPeriod, readAskedPeriod } from "./askedPeriod.ts";

interface ModelUse {
  vendor: string;
  model: string;
  calls: number;
  tokens: number;
  costUsd: number;
}

/** The first that a question's words fit. */
const TOPICS = [
  { topic: "limits", words: /\b(budget|cap|limit)s?\b/i, tab: "budgets" },
  { topic: "models", words: /\b(which|most|favou?rite|models?|vendors?|providers?)\b/i, tab: "usage" },
  {
    topic: "totals",
    words: /\b(spen[dt]|spending|costs?|pa(y|id)|bill|tokens?|calls?|us(e|ed|age)|much|many)\b/i,
    tab: "spend",
  },
] as const;

const WHAT_CAN_BE_ASKED =
  'I can tell you what you spent, how many calls and tokens you used, which models you used most, and where you stand with your spending limits. Name a time if you like, such as "last month" or "the last 7 days".';

const VENDOR_BY_NAME: ReadonlyMap<string, string> = new Map([
  // "Together" is more often a plain word than a vendor.
  ...VENDOR_IDS.filter((id) => id !== "together").map((id) => [id, id] as const),
  ...Object.entries({ claude: "anthropic", chatgpt: "openai", gpt: "openai", gemini: "google", grok: "xai" }),
]);

const findNamedVendor = (question: string) =>
  question
    .toLowerCase()
    .split(/\W+/)
    .map((word) => VENDOR_BY_NAME.get(word))
    .find(Boolean);

const dollars = (usd: number) => `$${usd.toFixed(usd > 0 && usd < 0.1 ? 4 : 2)}`;
const counted = (count: number, noun: string) =>
  `${count.toLocaleString("en")} ${noun}${count === 1 ? "" : "s"}`;

export function createUsageChat({ db, now, use }: ServiceContext) {
  use(createCalls);
  const budgets = use(createBudgets);
  const selectUse = db.prepare<[string, number, number], ModelUse>(
    `SELECT vendor, model, count(*) AS calls, total(input_tokens + output_tokens) AS tokens, total(cost_usd) AS costUsd
     FROM calls WHERE account_id = ? AND at >= ? AND at < ? AND status != 'policy-blocked'
     GROUP BY vendor, model ORDER BY calls DESC, costUsd DESC`,
  );

  function describeUse(accountId: string, period: AskedPeriod, question: string, byModel: boolean): string {
    const rows = selectUse.all(accountId, period.from, period.until);
    const vendor = findNamedVendor(question);
    const used = rows.filter((row) => !vendor || row.vendor === vendor);
    if (used.length === 0) return `You made no calls to ${vendor ?? "a model"} ${period.name}.`;
    if (byModel) {
      const byCost = /cost|spen|expensive/i.test(question);
      const ranked = byCost ? used.toSorted((one, other) => other.costUsd - one.costUsd) : used;
      const lines = ranked
        .slice(0, 3)
        .map(
          (row) => `- ${row.model} (${row.vendor}): ${counted(row.calls, "call")}, ${dollars(row.costUsd)}`,
        );
      return [`The models that ${byCost ? "cost you" : "you used"} most ${period.name}:`, ...lines].join(
        "\n",
      );
    }
    const sum = (figure: "calls" | "tokens" | "costUsd") =>
      used.reduce((total, row) => total + row[figure], 0);
    return `You spent ${dollars(sum("costUsd"))} on ${vendor ?? "all models"} ${period.name}, for ${counted(sum("calls"), "call")} with ${counted(sum("tokens"), "token")}.`;
  }

  function describeLimits(accountId: string): string {
    const lines = budgets.listStandings(accountId).map(({ cap, used }) => {
      const isReached = cap.blockAt !== null && used >= cap.blockAt;
      return `${describeCapUse(cap, used)} Its limit is ${isReached ? "reached" : "not reached"}.`;
    });
    return lines.join("\n") || "You have no budget or spending limit, so none can be reached.";
  }

  return {
    answer(accountId: string, { question, history }: AskedQuestion) {
      const topicOf = (text: string) => TOPICS.find(({ words }) => words.test(text));
      const period = readAskedPeriod(question, now());
      // "And last month?" goes on with what was asked before.
      const earlier =
        period && history.findLast(({ role, content }) => role === "user" && topicOf(content))?.content;
      const subject = topicOf(question) || !earlier ? question : earlier;
      const asked = topicOf(subject);
      if (!asked) return { answer: WHAT_CAN_BE_ASKED, references: [], model: "" };
      const answer =
        asked.topic === "limits"
          ? describeLimits(accountId)
          : describeUse(
              accountId,
              period ?? (readAskedPeriod("30 days", now()) as AskedPeriod),
              subject,
              asked.topic === "models",
            );
      return { answer, references: [{ url: `/app/usage?tab=${asked.tab}` }], model: "" };
    },
  };
}
