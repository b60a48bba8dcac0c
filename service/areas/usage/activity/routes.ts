/** An account's single calls: to models from the ledger, to tools from the audit log. */
import { setImmediate as nextTurn } from "node:timers/promises";
import { activityApi, type ToolAuditEvent } from "#common/api/usage/activity.ts";
import { sumBy } from "#common/figures.ts";
import { readPeriodStart } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { CSV, fileReply, JSON_LINES, toCsv, toJsonLines } from "../../../files.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccessLog } from "../../../services/accessLog.ts";
import { type AuditEntry, type AuditQuery, createAudit } from "../../../services/audit.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createToolCounts } from "../../../services/toolCounts.ts";
import { listMonthCosts } from "../months.ts";
import { createCallLog } from "./callLog.ts";

/**
 * The columns of a session's CSV file, in their order. Apart from `call_index` they are named as
 * in the calls table, so a renamed column there has to be renamed here too.
 */
const SESSION_COLUMNS = [
  "call_index",
  "at",
  "vendor",
  "model",
  "role",
  "input_tokens",
  "output_tokens",
  "cache_read_tokens",
  "cost_usd",
  "latency_ms",
  "status",
] as const;

/** Of the file with all tool calls. Others are answered between the pieces. */
const READ_AT_ONCE = 1_000;

export default defineRoutes(activityApi, ({ now, use }) => {
  const [callLog, audit] = [use(createCallLog), use(createAudit)];
  const [reports, toolCounts] = [use(createCallReports), use(createToolCounts)];

  // The audit log knows an account by its actor; one without an actor has no tool calls. The fixed
  // conditions come after the query's, so a request cannot override them.
  function findToolCalls(accountId: string, query: AuditQuery): AuditEntry[] {
    const actor = audit.findActor(accountId);
    return actor ? audit.list({ ...query, actor, kind: "tool_call", notInPrivacyMode: "incognito" }) : [];
  }
  // The programs are looked up for all entries at once, not one by one. Missing vendors and
  // actions become empty strings.
  function describeToolCalls(accountId: string, entries: readonly AuditEntry[]): ToolAuditEvent[] {
    const ids = entries.map(({ id }) => id);
    const programs = audit.programsOf(accountId, ids);
    return entries.map(({ id, occurred_at, vendor, action, status }) => ({
      occurred_at,
      vendor: vendor ?? "",
      tool_name: action ?? "",
      program: programs.get(id),
      status,
    }));
  }
  const listToolCalls = (accountId: string, query: AuditQuery) =>
    describeToolCalls(accountId, findToolCalls(accountId, query));

  // Writes the whole log piece by piece, so that it never sits in memory at once. Of 2,500 entries
  // it yields 1,000, 1,000 and 500, and a fourth, empty read ends it.
  async function* writeToolCalls(accountId: string): AsyncGenerator<Buffer> {
    // Pieces are found by id and not by offset, so entries added meanwhile do not shift them. The
    // wait before each further piece lets other requests in.
    for (let beforeId: number | undefined; ; await nextTurn()) {
      const entries = findToolCalls(accountId, { beforeId, limit: READ_AT_ONCE });
      if (entries.length === 0) return;
      yield Buffer.from(toJsonLines(describeToolCalls(accountId, entries)));
      // Entries come newest first, so the last one is the oldest read so far, and the next piece
      // starts below it.
      beforeId = entries.at(-1)?.id;
    }
  }

  return {
    "GET /v1/account/access-log": ({ account }) => ({ events: use(createAccessLog).list(account.id) }),

    "GET /v1/analytics/activity": ({ account, query: { limit, since, ...query } }) => {
      // One path with two answers: a page of single calls if there is a limit, and otherwise the
      // totals by tool and month.
      if (limit)
        return callLog.listActivity(account.id, { ...query, limit, since: readPeriodStart(since, now()) });
      // Pairs of a tool and its count, which serve both the sum and the object below.
      const tools = toolCounts.list(account.id);
      return {
        total_conversations: sumBy(tools, ([, count]) => count),
        by_tool: Object.fromEntries(tools),
        monthly: listMonthCosts(reports, account.id, now()),
      };
    },
    "GET /v1/analytics/traces": ({ account, query }) => callLog.listTraces(account.id, query.limit),

    "GET /v1/metering/sessions/:id/events": ({ account, params }) =>
      callLog.sumSession(account.id, params.id),
    "GET /metering/sessions/:id/events.csv": ({ account, params }) => {
      // The new `at` has to follow the spread, as it replaces the milliseconds with a readable
      // date. Numbering starts at 1, as in the JSON form, but costs are left unrounded here.
      const rows = callLog
        .listOfSession(account.id, params.id)
        .map((call, index) => ({ ...call, call_index: index + 1, at: isoDate(call.at) }));
      return fileReply(`session-${params.id}-events.csv`, CSV, toCsv(SESSION_COLUMNS, rows));
    },

    "GET /v1/tool-audit/events": ({ account, query }) => listToolCalls(account.id, query),
    "GET /v1/tool-audit/export": ({ account }) =>
      fileReply("tool-audit.jsonl", JSON_LINES, ReadableStream.from(writeToolCalls(account.id))),

    "GET /v1/trace": ({ account, query }) =>
      [
        ...callLog.listEvents(account.id, query.vendor, query.limit),
        ...listToolCalls(account.id, query).map(({ tool_name, ...event }) => ({
          ...event,
          action: tool_name,
        })),
      ]
        .sort((a, b) => b.occurred_at.localeCompare(a.occurred_at))
        .slice(0, query.limit),
  };
});
