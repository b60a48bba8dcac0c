/** Routines: prompts that the service runs on a schedule. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { pageLimit, requiredText } from "../schemas.ts";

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

export type FeedbackSignal = "thumbs_up" | "thumbs_down";

export interface InterestTopic {
  readonly topic: string;
  readonly weight: number;
  readonly signals: number;
}

const access = "account";
const routineReply = reply<{ routine: Routine }>();

export const routinesApi = {
  "GET /v1/routines": { access, reply: reply<{ routines: Routine[] }>() },
  "POST /v1/routines/import": {
    access,
    body: z.object({ yaml: z.string().min(1).max(200_000) }),
    reply: reply<{ routine: Routine; outbound_hosts: string[] }>(),
  },
  "PATCH /v1/routines/:id/enable": { access, reply: routineReply },
  "PATCH /v1/routines/:id/disable": { access, reply: routineReply },
  "PATCH /v1/routines/bulk-timezone": {
    access,
    body: z.object({ timezone: requiredText(80), routine_ids: z.array(z.string().max(128)).max(500) }),
    reply: emptyReply,
  },
  "DELETE /v1/routines/:id": { access, reply: emptyReply },
  "POST /v1/routines/:id/run-now": { access, reply: reply<RoutineRunNowResult>() },
  "GET /v1/routines/:id/history": {
    access,
    query: z.object({ limit: pageLimit(10, 100) }),
    reply: reply<{ runs: RoutineRun[] }>(),
  },
  "POST /v1/routines/feedback": {
    access,
    body: z.object({ run_id: requiredText(128), signal: z.enum(["thumbs_up", "thumbs_down"]) }),
    reply: emptyReply,
  },
  "GET /v1/routines/feedback/memory": { access, reply: reply<{ topics: InterestTopic[] }>() },
  "DELETE /v1/routines/feedback/memory": { access, reply: emptyReply },
} satisfies Contract;
