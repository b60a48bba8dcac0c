/** The local work runner and the repositories it may touch. No folder's path ever crosses. */
import { array, boolean, object, optional, text } from "../schema.ts";
import { runnerFields } from "./shapes.ts";

/**
 * Windows know a repository by the id and label of its grant. That is why `addGrant` takes no
 * payload: the choice is made by the user, and a window cannot name a folder. Where `granted` is
 * false, the id and the label may be absent. An id from `listGrants` has the same bounds as the
 * one `revokeGrant` takes. `getRunnerStatus` adds two separate flags to the shared runner fields,
 * so both places, one or none can be available.
 */
export const work = {
  summary: "The local work runner and the repositories it may touch. No folder's path ever crosses.",
  methods: {
    getRunnerStatus: {
      summary: "What the runner does, and where work can run now.",
      params: null,
      result: object({
        ...runnerFields,
        cloudAvailable: boolean(),
        localAvailable: boolean(),
      }),
    },
    listGrants: {
      summary: "The repositories that local work may touch.",
      params: null,
      result: object({
        grants: array(object({ id: text(1, 64), label: text(0, 80), createdAt: text(0, 64) })),
      }),
    },
    addGrant: {
      summary: "Lets the user pick a repository and grants it.",
      params: null,
      result: object({ granted: boolean(), id: optional(text(0, 64)), label: optional(text(0, 80)) }),
    },
    revokeGrant: {
      summary: "Withdraws a grant.",
      params: object({ id: text(1, 64) }),
      result: object({ revoked: boolean() }),
    },
    stopRun: {
      summary: "Ends a run and every process it started.",
      params: object({ runId: text(1, 128) }),
      result: object({ runId: text(0, 128), stopped: boolean() }),
    },
  },
};
