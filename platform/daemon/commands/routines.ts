/** Routines: kept, scheduled, tried out, and moved in and out as YAML. */

import { clampNumber } from "../../../common/normalise.ts";
import { fitAnswer } from "../../../core/shared/vendors/endings.ts";
import { type Args, fitting, requiredText } from "../../commands.ts";
import { createRoutineRunner } from "../../routines/runner.ts";
import { createRoutineStore, type Routine } from "../../routines/store.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";

/**
 * Connects the routine commands to a store, which keeps the routines and their runs, and a runner,
 * which carries them out. The runner gets the store and a small host with the model, the actions,
 * the page check and the log. Switching a routine on or off and running it go through the runner,
 * the other commands straight to the store. This bound limits both the routines in a list and the
 * runs in a history.
 */
const LISTED = 100;

/**
 * Drops the source text, the prompt and the other details from a reply; only the export hands out
 * the YAML.
 */
const shown = ({ yaml, prompt, inputs, deliveries, quietHours, subject, ...routine }: Routine) => routine;
const idIn = (args: Args) => requiredText(args, "id", 160);

export const routines: CreateCommandGroup = ({ db, assistant, actions, outgoing, now, log }) => {
  const store = createRoutineStore({ db, now });
  const runner = createRoutineRunner({
    store,
    now,
    host: {
      // The mode comes after the spread, so a routine's question is always put in single mode,
      // whatever it asked for.
      askModel: (question) => assistant.askModel({ ...question, mode: "single" }),
      findAction: actions.find,
      admitPage: outgoing.admitPage,
      log,
    },
  });
  // The owner of this group must be able to stop the runner, so its close is handed on.
  return {
    close: runner.close,
    commands: {
      LIST_ROUTINES: () => ({ routines: fitting(store.list().slice(0, LISTED).map(shown)) }),
      GET_ROUTINE: (args) => ({ routine: shown(store.get(idIn(args))) }),
      // Only an explicit false switches a routine off; a missing value switches it on. The reply
      // shows what the runner returned, not what was asked.
      SET_ROUTINE_ENABLED(args) {
        const { id, enabled } = runner.setEnabled(idIn(args), args.enabled !== false);
        return { id, enabled };
      },
      async RUN_ROUTINE_NOW(args, { signal }) {
        const id = idIn(args);
        const { output, errorMessage, costCents, status, toolChain } = await runner.runNow(id, signal);
        // A run without output shows its error message in that place, so the caller has one field
        // to display.
        return { id, output: output || errorMessage, costCents, status, toolChain };
      },
      GET_ROUTINE_HISTORY(args) {
        const { id } = store.get(idIn(args));
        const runs = store.runs(id, Math.trunc(clampNumber(args.limit, 1, LISTED)));
        // Each output is shortened to a preview before the list as a whole is fitted, so one long
        // run takes less room from the others.
        return {
          id,
          runs: fitting(
            runs.map(({ output, ...run }) => ({ ...run, outputPreview: fitAnswer(output, 4_000) })),
          ),
        };
      },
      IMPORT_ROUTINE: (args) => ({ routine: shown(store.add(requiredText(args, "yaml", 200_000))) }),
      EXPORT_ROUTINE(args) {
        const { id, yaml } = store.get(idIn(args));
        return { id, yaml };
      },
      DELETE_ROUTINE(args) {
        const id = idIn(args);
        return { id, deleted: store.remove(id) };
      },
    },
  };
};
