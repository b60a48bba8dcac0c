/** An account's single calls to models, in the forms of the activity log, the traces and a session's costs. */
import type {
  ActivityPage,
  ActivityRow,
  RecentTrace,
  SessionCosts,
  StageNote,
  TraceEvent,
} from "#common/api/usage/activity.ts";
import { roundAmounts, roundUsd, sumBy, sumByKey } from "#common/figures.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createCalls, DESKTOP_PURPOSE } from "../../../services/ledger/calls.ts";
import { createTurnNotes } from "../../../services/ledger/turnNotes.ts";
import { createProjects } from "../../../services/projects.ts";

/**
 * A row of the calls table as SELECT * returns it. Times are in milliseconds, and `key` settles
 * the order of calls that share the same `at`.
 */
interface Call {
  key: number;
  id: string;
  at: number;
  project_id: string | null;
  conversation_id: string | null;
  /**
   * Null for a call outside any turn, which then counts as a turn of its own.
   */
  turn_id: string | null;
  purpose: string;
  program: string | null;
  task_class: string | null;
  role: string | null;
  vendor: string;
  model: string;
  input_tokens: number;
  output_tokens: number;
  cache_read_tokens: number;
  cost_usd: number;
  /**
   * 0 or 1, as SQLite has no booleans.
   */
  is_price_unknown: number;
  latency_ms: number;
  status: string;
  secret_redactions: number;
  personal_redactions: number;
}

/**
 * What one page of the log is asked for. A filter that is undefined is not applied, whereas an
 * empty list is applied and matches nothing.
 */
export interface ActivityQuery {
  readonly since: number;
  readonly limit: number;
  /** The `next` of the page before. */
  readonly after?: string | undefined;
  readonly vendors?: readonly string[] | undefined;
  readonly task_classes?: readonly string[] | undefined;
  /**
   * Inclusive, while `cost_below` is exclusive, so that neighbouring ranges share no call: 0.01
   * belongs to the range from 0.01, not to the one below it.
   */
  readonly cost_from?: number | undefined;
  readonly cost_below?: number | undefined;
  /**
   * A project's id, "desktop" or "personal".
   */
  readonly context?: string | undefined;
  readonly redacted?: "true" | undefined;
}

/** A project that still stands, by its id; else where the call was made. */
const CONTEXT = `CASE WHEN project_id IN (SELECT value FROM json_each($projects)) THEN project_id
  WHEN purpose = '${DESKTOP_PURPOSE}' THEN 'desktop' ELSE 'personal' END`;

/** The conditions of the log's filters. Their values are bound. */
const FILTERS: Partial<Record<keyof ActivityQuery, string>> = {
  vendors: "vendor IN (SELECT value FROM json_each($vendors))",
  task_classes: "task_class IN (SELECT value FROM json_each($task_classes))",
  cost_from: "cost_usd >= $cost_from",
  cost_below: "cost_usd < $cost_below",
  context: `${CONTEXT} = $context`,
  redacted: "secret_redactions + personal_redactions > 0",
};

const pinOf = ({ vendor, model }: Call) => `${vendor}:${model}`;

/**
 * Empty parts drop out together with their gap: a stage "generate" without detail that took 120 ms
 * reads "✓  generate  120ms". A duration of 0 is still shown, as only null counts as absent.
 */
const describeStage = ({ label, skipped, detail, duration_ms }: StageNote) =>
  [skipped ? "—" : "✓", label, detail, duration_ms !== null && `${duration_ms}ms`].filter(Boolean).join("  ");

/** An escalation is a call that took over from a failed one. */
const countEscalations = (turn: readonly Call[]) =>
  turn.slice(0, -1).filter(({ status }) => status === "error").length;

export function createCallLog({ db, use }: ServiceContext) {
  // The result is not needed, but the ledger has to be set up first: SQLite refuses to prepare a
  // statement on a table that does not exist.
  use(createCalls);
  const [notes, projects, conversations] = [
    use(createTurnNotes),
    use(createProjects),
    use(createConversations),
  ];
  // Every statement here builds on this condition, which keeps an account to its own calls and
  // incognito calls out of all lists.
  const LISTED = "account_id = $accountId AND privacy_mode != 'incognito'";
  const SENT = `${LISTED} AND status != 'policy-blocked'`;
  // `key` breaks ties within a millisecond. The cursor of listActivity compares the same two
  // columns, so the two must change together.
  const NEWEST = "ORDER BY at DESC, key DESC LIMIT $limit";
  const selectNewest = db.prepare<[object], Call>(`SELECT * FROM calls WHERE ${SENT} ${NEWEST}`);
  // With $vendor null the comparison becomes vendor = vendor, which lets every vendor through.
  const selectWithBlocked = db.prepare<[object], Call>(
    `SELECT * FROM calls WHERE ${LISTED} AND vendor = coalesce($vendor, vendor) ${NEWEST}`,
  );
  // In the order of booking, which countEscalations relies on when it sets the last call apart.
  const selectOfTurn = db.prepare<[object], Call>(
    `SELECT * FROM calls WHERE ${SENT} AND turn_id = $id ORDER BY key`,
  );
  const selectOfSession = db.prepare<[object], Call>(
    `SELECT * FROM calls WHERE ${SENT} AND conversation_id = $id ORDER BY at, key`,
  );

  function toActivityRow(
    accountId: string,
    call: Call,
    projectTitles: Map<string | null, string>,
  ): ActivityRow {
    // The whole turn, even where filters or the page's limit left some of its calls out, so each
    // row of a turn has the same summary. It holds at least the call itself, as the rows come from
    // a query with the same SENT conditions; the minimum and maximum below need that.
    const turn = call.turn_id ? selectOfTurn.all({ accountId, id: call.turn_id }) : [call];
    const note = notes.find(accountId, call.turn_id);
    // A call is booked when it ends.
    const startedAt = Math.min(...turn.map(({ at, latency_ms }) => at - latency_ms));
    // Two calls that end at 5,000 and 9,000 after 2,000 and 3,000 ms start at 3,000 and 6,000. The
    // turn's total_ms is then 9,000 - 3,000 = 6,000, including the pause between them.
    return {
      id: call.id,
      at: isoDate(call.at),
      model: pinOf(call),
      attribution: turn.map((part) => ({ model: pinOf(part), role: part.role ?? "answer" })),
      task_class: call.task_class,
      context:
        projectTitles.get(call.project_id) ?? (call.purpose === DESKTOP_PURPOSE ? "desktop" : "personal"),
      ...(call.program !== null && { program: call.program }),
      ...(call.status === "error" && { is_unfinished: true as const }),
      cost: roundUsd(call.cost_usd),
      is_price_unknown: call.is_price_unknown === 1,
      latency_ms: call.latency_ms,
      redactionCount: call.secret_redactions + call.personal_redactions,
      ...(note && { prompt_preview: note.preview, trace_text: note.stages.map(describeStage).join("\n") }),
      summary: {
        model_calls: turn.length,
        escalations: countEscalations(turn),
        total_cost_usd: roundUsd(sumBy(turn, (part) => part.cost_usd)),
        total_ms: Math.max(...turn.map(({ at }) => at)) - startedAt,
      },
    };
  }

  function listOfSession(accountId: string, id: string): Call[] {
    const calls = selectOfSession.all({ accountId, id });
    // A conversation without calls gives an empty list, and calls whose conversation is gone are
    // still listed. Only an id that has neither is an error.
    if (calls.length === 0 && !conversations.find(accountId, id)) throw notFound("There is no such session.");
    return calls;
  }

  return {
    /** The newest first. */
    listActivity(accountId: string, query: ActivityQuery): ActivityPage {
      // Serves twice: its keys tell the SQL which projects still stand, its values label the rows.
      // Null is allowed as a key so that a call without a project can be looked up, and finds
      // nothing.
      const titles = new Map<string | null, string>(
        projects.list(accountId).map(({ id, title }) => [id, title]),
      );
      // "1900000000000-42" becomes the time 1900000000000 and the key 42. Without `after` the
      // numbers mean nothing, and the SQL does not mention them.
      const [at, key] = (query.after ?? "").split("-").map(Number);
      // A parameter holds a single value, so lists travel as JSON and json_each unpacks them.
      const values = {
        ...query,
        ...{ accountId, at, key },
        vendors: JSON.stringify(query.vendors),
        task_classes: JSON.stringify(query.task_classes),
        projects: JSON.stringify([...titles.keys()]),
      };
      // Kept apart from the filters, as the choices below are drawn from the whole period.
      const inPeriod = `${SENT} AND at >= $since`;
      // Only the fixed texts of FILTERS enter the SQL. The query merely decides which of them do.
      const conditions = Object.entries(FILTERS).filter(
        ([name]) => query[name as keyof ActivityQuery] !== undefined,
      );
      const filtered = [inPeriod, ...conditions.map(([, condition]) => condition)].join(" AND ");
      // Prepared for each request, as its text depends on the filters. The cursor compares time
      // and key as a pair, so calls of the same millisecond are neither repeated nor skipped
      // between pages.
      const calls = db
        .prepare<[object], Call>(
          `SELECT * FROM calls WHERE ${filtered} ${query.after ? "AND (at, key) < ($at, $key)" : ""} ${NEWEST}`,
        )
        .all(values);
      const last = calls.at(-1);
      // A full page always names a next one. With a limit of 50 and exactly 50 calls, the
      // following page is empty and ends the list.
      const page: ActivityPage = {
        rows: calls.map((call) => toActivityRow(accountId, call, titles)),
        next: last && calls.length === query.limit ? `${last.at}-${last.key}` : undefined,
      };
      // The count and the choices go out with the first page only.
      if (query.after) return page;
      // total() gives 0 where no call matches; sum() would give null.
      const found = db
        .prepare<[object], { calls: number; cost_usd: number }>(
          `SELECT count(*) AS calls, total(cost_usd) AS cost_usd FROM calls WHERE ${filtered}`,
        )
        .get(values);
      // Without the filters, so that picking one vendor does not remove the others from the menu.
      // A vendor comes once for each of its contexts, hence the sets below.
      const choices = db
        .prepare<[object], { vendor: string; context: string }>(
          `SELECT DISTINCT vendor, ${CONTEXT} AS context FROM calls WHERE ${inPeriod} ORDER BY 1, 2`,
        )
        .all(values);
      return {
        ...page,
        ...(found && { found: roundAmounts(found) }),
        choices: {
          vendors: [...new Set(choices.map(({ vendor }) => vendor))],
          contexts: [...new Set(choices.map(({ context }) => context))].map((id) => ({
            id,
            label: titles.get(id) ?? id,
          })),
        },
      };
    },

    // A call outside a conversation goes by its turn's id, or else by its own. A missing or empty
    // title becomes null.
    listTraces: (accountId: string, limit: number): RecentTrace[] =>
      selectNewest.all({ accountId, limit }).map((call) => ({
        session_id: call.conversation_id ?? call.turn_id ?? call.id,
        name: (call.conversation_id && conversations.find(accountId, call.conversation_id)?.title) || null,
        created_at: isoDate(call.at),
        vendor: call.vendor,
        model: call.model,
        cost_usd: roundUsd(call.cost_usd),
        latency_ms: call.latency_ms,
        tokens_in: call.input_tokens,
        tokens_out: call.output_tokens,
        tokens_from_cache: call.cache_read_tokens,
        stages: notes.find(accountId, call.turn_id)?.stages ?? [],
      })),

    // The one list here that also shows blocked calls. An empty vendor means the same as none: all
    // of them.
    listEvents: (accountId: string, vendor: string | undefined, limit: number): TraceEvent[] =>
      selectWithBlocked.all({ accountId, vendor: vendor || null, limit }).map((call) => {
        const excerpt = notes.find(accountId, call.turn_id)?.preview;
        // An empty purpose or model drops out along with its dot.
        const action = [call.purpose, call.model].filter(Boolean).join(" · ");
        return {
          occurred_at: isoDate(call.at),
          vendor: call.vendor,
          action,
          status: call.status,
          ...(excerpt && { excerpt }),
        };
      }),

    listOfSession,

    sumSession(accountId: string, id: string): SessionCosts {
      const calls = listOfSession(accountId, id);
      // By the model's name alone: the same model from two vendors is added up in one entry.
      const byModel = sumByKey(
        calls,
        (call) => call.model,
        (call) => call.cost_usd,
      );
      // Amounts are added first and rounded afterwards, so the rounded events may not add up
      // exactly to the total.
      return {
        events: calls.map(({ model, role, purpose, vendor, cost_usd, cache_read_tokens }, index) => ({
          call_index: index + 1,
          model,
          description: role ?? purpose,
          type: "model_call",
          vendor,
          tokens_from_cache: cache_read_tokens,
          cost_usd: roundUsd(cost_usd),
        })),
        totals: {
          cost_usd: roundUsd(sumBy(calls, (call) => call.cost_usd)),
          tokens_from_cache: sumBy(calls, (call) => call.cache_read_tokens),
          by_model: Object.fromEntries([...byModel].map(([model, cost]) => [model, roundUsd(cost)])),
        },
      };
    },
  };
}
