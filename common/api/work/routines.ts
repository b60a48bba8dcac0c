/** Routines: prompts that run on a schedule, each at the service or on the computer where it was imported. */
import { z } from "zod";
import type { RoutineInputKind } from "../../dwp/document.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { pageLimit, requiredText } from "../schemas.ts";
import { timeZone } from "../settings/preferences.ts";

export interface RoutineRunner {
  /** The SHA-256 of a key that only that computer has, so nobody else can give it a routine to run. */
  readonly id: string;
  readonly name: string;
}

export interface Routine {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly enabled: boolean;
  /** Anything but "success" is a failure. */
  readonly last_status: string | null;
  readonly schedule_cron: string;
  readonly timezone: string;
  readonly next_run_at: string | null;
  readonly last_run_at: string | null;
  /** At the service. */
  readonly is_running: boolean;
  readonly dwp_id: string;
  readonly budget_cents_per_run: number;
  /** The computer that keeps its schedule; null when the service does. */
  readonly runner: RoutineRunner | null;
  /** What goes into its question. */
  readonly reads: readonly RoutineInputKind[];
  /** The hosts that it asks for that. */
  readonly asks: readonly string[];
  /** The host that gets each result. */
  readonly sends_to: string | null;
}

/** What a computer needs to run a routine. */
export interface RoutineSource {
  readonly yaml: string;
  /** What the user's ratings add to the question. */
  readonly instructions: string;
}

export interface RoutineRunNowResult {
  readonly run_id: string;
  readonly output: string;
  readonly cost_cents: number | null;
}

export interface RoutineRun {
  readonly id: string;
  readonly status: string;
  readonly started_at: string;
  readonly cost_cents: number | null;
  readonly output_preview?: string;
  readonly error_message?: string;
}

/** A finished run with all of its text. */
export interface RoutineRunResult extends Omit<RoutineRun, "output_preview" | "error_message"> {
  readonly routine_id: string;
  /** The output, or why there is none. */
  readonly text: string;
  /** The host that gets it once the user has read it: it shows what their account knows. */
  readonly waits_to_be_sent_to?: string | null;
}

export type FeedbackSignal = "thumbs_up" | "thumbs_down";

export interface InterestTopic {
  readonly topic: string;
  readonly weight: number;
  readonly signals: number;
}

const access = "account";
const runnerKey = requiredText(128);

const computerRun = z.object({
  id: z.uuid(),
  status: z.enum(["success", "error"]),
  started_at: z.iso.datetime(),
  cost_cents: z.number().min(0).max(1_000_000),
  /** The output, or why there is none. */
  text: z.string().max(50_000),
  /** Only a scheduled run is delivered. */
  is_scheduled: z.boolean(),
});
export type ComputerRun = z.infer<typeof computerRun>;

const routineReply = reply<{ routine: Routine }>();

export const routinesApi = {
  "GET /v1/routines": { access, reply: reply<{ routines: Routine[] }>() },
  "POST /v1/routines/import": {
    access,
    body: z.object({
      yaml: z.string().min(1).max(200_000),
      runner: z.object({ key: runnerKey, name: requiredText(80) }).optional(),
      /** Holds for a document that names none. */
      timezone: z.string().max(80).optional(),
      /** False refuses with 409 `id_taken` what would take the place of another text. */
      replaces: z.boolean().default(true),
    }),
    reply: reply<{ routine: Routine; outbound_hosts: string[] }>(),
  },
  "PATCH /v1/routines/:id/enable": { access, reply: routineReply },
  "PATCH /v1/routines/:id/disable": { access, reply: routineReply },
  "PATCH /v1/routines/bulk-timezone": {
    access,
    body: z.object({ timezone: timeZone, routine_ids: z.array(z.string().max(128)).max(500) }),
    reply: emptyReply,
  },
  "DELETE /v1/routines/:id": { access, reply: emptyReply },
  "POST /v1/routines/:id/run-now": { access, reply: reply<RoutineRunNowResult>() },
  /** Ends the run that is under way at the service, if there is one. */
  "POST /v1/routines/:id/stop": { access, isIdempotent: true, reply: emptyReply },
  "GET /v1/routines/:id/source": { access, reply: reply<RoutineSource>() },
  /** Hands a due run to the routine's computer, once. Null when it is off, not due, or another's by now. */
  "POST /v1/routines/:id/claim": {
    access,
    body: z.object({ runner_key: runnerKey }),
    reply: reply<{ source: RoutineSource | null }>(),
  },
  /** A run that is posted again is stored once. Its cost reaches the ledger with the computer's calls, not here. */
  "POST /v1/routines/:id/runs": { access, body: computerRun, reply: emptyReply },
  "GET /v1/routines/:id/history": {
    access,
    query: z.object({ limit: pageLimit(10, 100) }),
    reply: reply<{ runs: RoutineRun[] }>(),
  },
  "GET /v1/routines/runs/:runId": { access, reply: reply<RoutineRunResult>() },
  "POST /v1/routines/runs/:runId/send": { access, reply: emptyReply },
  "POST /v1/routines/feedback": {
    access,
    body: z.object({ run_id: requiredText(128), signal: z.enum(["thumbs_up", "thumbs_down"]) }),
    reply: emptyReply,
  },
  "GET /v1/routines/feedback/memory": { access, reply: reply<{ topics: InterestTopic[] }>() },
  "DELETE /v1/routines/feedback/memory": { access, reply: emptyReply },
} satisfies Contract;
