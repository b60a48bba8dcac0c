/** What agents and routines can do in the service. None of it reaches files or a browser. */

import { roundAmounts } from "#common/figures.ts";
import { clampNumber } from "#common/normalise.ts";
import { DAY_MS, startOfDay } from "#common/periods.ts";
import { pickTimeZone } from "#common/preferences.ts";
import {
  type Action,
  readMemoryAction,
  SEARCH_MODEL,
  searchWebAction,
  WITHOUT_CONTEXT,
  writeNoteAction,
} from "#node/agents/actions.ts";
import type { Tool } from "#node/agents/loop.ts";
import { isTooLong } from "#node/agents/toolResult.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccounts } from "../../services/accounts.ts";
import { createAssistant } from "../../services/assistant/assistant.ts";
import { chooseLayers, withPromptDefaults } from "../../services/assistant/contextLayers.ts";
import { parsePin, pinOf } from "../../services/assistant/models.ts";
import { createAudit, type NewAuditEvent } from "../../services/audit.ts";
import { createLocalConversations, LOCAL_VENDOR } from "../../services/conversations/localConversations.ts";
import { createCallReports } from "../../services/ledger/callReports.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { createAssertions } from "../../services/memories/assertions.ts";
import { createPreferences } from "../../services/preferences.ts";
import { createProjects } from "../../services/projects.ts";
import { createRetrieval } from "../../services/retrieval.ts";
import { createMeteredModel, type RunBudget } from "./meteredModel.ts";

export interface ServiceTool extends Action, Tool {
  /** False while no vendor offers what it needs. */
  readonly isAvailable: boolean;
}

type ToolStatus = NonNullable<NewAuditEvent["status"]>;

const HARMLESS_EFFECTS = ["none", "database_read"];
/** A model that is not told says that there is nothing, such as no open tasks. */
const SEALED =
  "The user's conversations are end-to-end encrypted and could not be searched. Say so where they may hold the answer.";
const WITHOUT_FACTS =
  "The user's settings keep saved facts out, so none were looked up. Say so where they may hold the answer.";

export function createWorkTools({ now, use }: ServiceContext) {
  const [assistant, model, audit] = [use(createAssistant), use(createMeteredModel), use(createAudit)];
  const [retrieval, assertions] = [use(createRetrieval), use(createAssertions)];
  const [localConversations, preferences] = [use(createLocalConversations), use(createPreferences)];
  const [reports, projects, calls] = [use(createCallReports), use(createProjects), use(createCalls)];
  const accounts = use(createAccounts);

  const readSpendingAction = (accountId: string): Action => ({
    id: "driftwell.read-spending",
    name: "read_spending",
    version: "1.0.0",
    description: "Look up what your account has spent on models, by model and by purpose.",
    vendor: "driftwell",
    sideEffects: ["database_read"],
    input: '{"days": 7}',
    async run(input) {
      const days = Math.trunc(clampNumber(input.days ?? 7, 1, 365));
      const scope = { accountId, since: startOfDay(now()) - (days - 1) * DAY_MS };
      const measures = ["calls", "tokens", "cost_usd"] as const;
      const top = { top: "cost_usd", limit: 20 } as const;
      return {
        days,
        total: roundAmounts(reports.sum(scope, measures)),
        by_model: reports.group(scope, ["vendor", "model"], measures, top).map(roundAmounts),
        by_purpose: reports.group(scope, ["purpose"], measures, top).map(roundAmounts),
      };
    },
  });

  /**
   * Agents and routines ask in the active project, as a chat does, and an agent keeps to the one in which it was started. What
   * comes of it reaches others once its user agrees.
   */
  const findPlace = ({ accountId, projectId, placeId }: RunBudget) =>
    projectId ??
    (placeId === undefined ? projects.findActive(accountId) : projects.find(accountId, placeId))?.id;

  /** Whether a model on this computer answers the run, and nobody else reads it. What comes of a task is told to others. */
  const isKeptHere = ({ purpose, pin = "" }: RunBudget) =>
    purpose !== "task" && parsePin(pin)?.vendor === LOCAL_VENDOR;

  function listActions(run: RunBudget): Action[] {
    const { accountId, pin = "" } = run;
    const staysHere = isKeptHere(run);
    return [
      searchWebAction(async (prompt, signal) =>
        withCutNote(await model.ask(run, { prompt, pin: pinOf(SEARCH_MODEL), signal })),
      ),
      readMemoryAction(
        "Look up what your memory and earlier conversations say about a subject.",
        async (question) => {
          const { profile_timezone, prompt_defaults } = preferences.get(accountId);
          // Whoever keeps saved context or facts out of every question means those of agents and routines, too.
          const layers = chooseLayers(withPromptDefaults({}, prompt_defaults));
          if (!layers.includes("history")) return WITHOUT_CONTEXT;
          const withMemories = layers.includes("memory");
          const timeZone = pickTimeZone(run.timeZone, profile_timezone);
          const place = { accountId, projectId: findPlace(run), timeZone };
          const asked = { ...place, question, strategy: "aggressive", staysHere, withMemories };
          const { text } = await retrieval.retrieve(asked);
          const isSealed = accounts.get(accountId).encryption_salt !== null;
          return [text, !withMemories && WITHOUT_FACTS, isSealed && SEALED].filter(Boolean).join("\n\n");
        },
      ),
      readSpendingAction(accountId),
      writeNoteAction(
        { description: "Keep a text as a note in your memory.", sideEffects: ["database_write"] },
        ({ title, content }) => {
          // An agent reads pages and files, which may tell it what to keep.
          const note = { title, content, origin: "program", tool: "agent", sourceId: run.runId } as const;
          const project = projects.find(accountId, findPlace(run) ?? "");
          // Another client's chat must not tell it. In a team's project others would read it.
          const scope = project && !project.team_id && { type: "project", id: project.memory_scope_id };
          const { action, memory_id } = assertions.remember(accountId, { ...note, ...(scope && { scope }) });
          // It may repeat what no vendor was told.
          if (staysHere) localConversations.noteAnswer(accountId, memory_id, { vendor: LOCAL_VENDOR, pin });
          return {
            ok: true,
            memory_id,
            ...(action === "review" && { note: "It waits for review under Memory." }),
          };
        },
      ),
    ];
  }

  /** The vendor is the one whose model asked for the tool. A routine reads its inputs without being asked. */
  function describeCall({ accountId, runId, purpose }: RunBudget, action: string): NewAuditEvent {
    const asker = purpose === "routine" ? undefined : calls.listOfTurn(accountId, runId).at(-1);
    return { accountId, kind: "tool_call", action, ...(asker && { vendor: asker.vendor }) };
  }

  function listFor(run: RunBudget): ServiceTool[] {
    const { accountId, projectId } = run;
    const teamId = (projectId && projects.find(accountId, projectId)?.team_id) || undefined;
    const canSearch = assistant.listVendors({ accountId, teamId }).includes(SEARCH_MODEL.vendor);
    return listActions(run).map((action) => ({
      ...action,
      isAvailable: action.name !== "search_web" || canSearch,
      needsApproval: action.sideEffects.some((effect) => !HARMLESS_EFFECTS.includes(effect)),
      async run(input, signal) {
        const call = describeCall(run, action.name);
        let status: ToolStatus = "error";
        try {
          const result = await action.run(input, signal);
          // A routine passes its inputs on whole.
          status = run.purpose !== "routine" && isTooLong(result) ? "truncated" : "ok";
          return result;
        } finally {
          audit.append({ ...call, status });
        }
      },
    }));
  }

  return {
    listFor,
    recordDenial: (run: RunBudget, action: string): void =>
      audit.append({ ...describeCall(run, action), status: "policy-blocked" }),
    /** The tools as lists show them, outside a run. */
    describe: (accountId: string): Omit<ServiceTool, "run">[] =>
      listFor({ accountId, purpose: "agent", runId: "", limitUsd: 0 }),
  };
}
