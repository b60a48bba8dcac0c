/** Routines: their schedules, their runs on the service or on a computer of the account's, and what came of them. */
import { type RoutineRun, routinesApi } from "#common/api/work/routines.ts";
import { fitAnswer } from "#node/vendors/stopReasons.ts";
import { notFound, refuse } from "../../../errors.ts";
import { createInTurns } from "../../../loopTurns.ts";
import { defineRoutes } from "../../../routes.ts";
import { createRoutineDelivery } from "./delivery.ts";
import { createRoutines } from "./routines.ts";
import { createRoutineStore, type RoutineRunRecord } from "./store.ts";

const PREVIEW_LENGTH = 4_000;

/**
 * A run has one `text`, which holds either its result or the reason for its failure. Only a result
 * is cut to the preview's length; the reason goes out whole.
 */
const presentRun = ({ id, status, startedAt, costCents, text }: RoutineRunRecord): RoutineRun => ({
  id,
  status,
  started_at: startedAt,
  cost_cents: costCents,
  ...(status === "success" ? { output_preview: fitAnswer(text, PREVIEW_LENGTH) } : { error_message: text }),
});

/**
 * Routes that name a routine look it up under the account first, so the id of somebody else's
 * routine is answered like one that does not exist.
 */
export default defineRoutes(routinesApi, ({ use }) => {
  const [routines, store, delivery] = [
    use(createRoutines),
    use(createRoutineStore),
    use(createRoutineDelivery),
  ];
  const mapInTurns = use(createInTurns);

  return {
    "GET /v1/routines": ({ account }) => ({ routines: routines.list(account.id) }),
    "POST /v1/routines/import": ({ account, body }) => routines.add(account.id, body),
    "PATCH /v1/routines/:id/enable": ({ account, params }) => ({
      routine: routines.save({ ...store.get(account.id, params.id), enabled: true }),
    }),
    "PATCH /v1/routines/:id/disable": ({ account, params }) => ({
      routine: routines.save({ ...store.get(account.id, params.id), enabled: false }),
    }),
    "PATCH /v1/routines/bulk-timezone": async ({ account, body: { timezone, routine_ids } }) => {
      // An id that is named twice moves once: [a, b, a] becomes [a, b].
      const ids = [...new Set(routine_ids)];
      // Where one is missing, none moves.
      for (const id of ids) store.get(account.id, id);
      // Other requests get their turn between two routines and may delete one that was checked
      // above. Hence `find` and a skip here: `get` would throw halfway and leave some routines
      // moved and others not.
      await mapInTurns(account.id, ids, (id) => {
        const routine = store.find(account.id, id);
        if (routine) routines.moveTo(timezone, routine);
      });
      return {};
    },
    "DELETE /v1/routines/:id": async ({ account, params }) => {
      await routines.remove(store.get(account.id, params.id));
      return {};
    },

    "POST /v1/routines/:id/run-now": async ({ account, params }) => {
      // The request stays open until the run has ended. A failed run becomes a 422 that carries
      // the run's own reason.
      const { id, status, text, costCents } = await routines.run(store.get(account.id, params.id));
      if (status !== "success") throw refuse(422, "routine_failed", text);
      return { run_id: id, output: text, cost_cents: costCents };
    },
    "POST /v1/routines/:id/stop": async ({ account, params }) => {
      // The lookup is there for its check; only the id goes on to `stop`.
      await routines.stop(store.get(account.id, params.id).id);
      return {};
    },
    "GET /v1/routines/:id/source": ({ account, params }) =>
      routines.readSource(store.get(account.id, params.id)),
    "POST /v1/routines/:id/claim": ({ account, params, body }) => ({
      source: routines.claimDueRun(store.get(account.id, params.id), body.runner_key),
    }),
    "POST /v1/routines/:id/runs": ({ account, params, body }) => {
      routines.addComputerRun(store.get(account.id, params.id), body);
      return {};
    },
    "GET /v1/routines/:id/history": ({ account, params, query }) => ({
      runs: store.listRuns(store.get(account.id, params.id), query.limit).map(presentRun),
    }),

    "GET /v1/routines/runs/:runId": ({ account, params }) => {
      // A run that is still under way has no result yet, and gets the same 404 as one that is not
      // found.
      const run = store.findRun(account.id, params.runId);
      if (!run || run.status === "running") throw notFound("The result of this run is no longer kept.");
      // A later version may send nothing any more.
      const { webhookUrl } = store.get(account.id, run.routineId);
      // The receiver is named only while the result is held and the routine still has a webhook.
      // Only its host is shown, since the rest of the URL may hold a secret.
      return {
        id: run.id,
        routine_id: run.routineId,
        status: run.status,
        started_at: run.startedAt,
        cost_cents: run.costCents,
        text: run.text,
        waits_to_be_sent_to: run.isHeld && webhookUrl ? new URL(webhookUrl).host : null,
      };
    },
    "POST /v1/routines/runs/:runId/send": async ({ account, params }) => {
      // `release` looks up the run under this account itself. It refuses with 409 what no longer
      // waits and with 422 what the receiver did not take.
      await delivery.release(account.id, params.runId);
      return {};
    },
    "POST /v1/routines/feedback": ({ account, body }) => {
      store.rate(account.id, body.run_id, body.signal);
      return {};
    },
    "GET /v1/routines/feedback/memory": ({ account }) => ({ topics: store.listInterests(account.id) }),
    "DELETE /v1/routines/feedback/memory": ({ account }) => {
      store.forgetRatings(account.id);
      return {};
    },
  };
});
