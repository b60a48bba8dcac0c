/** What the routines screen knows, and what can be done from it. */

import { useCallback, useEffect, useState } from "react";
import { downloadText } from "#ui/helpers/download.ts";
import { announce, errorText, useLatest, usePoll } from "#ui/index.ts";
import { type Result, routinesBridge, teskBridge } from "../../lib/bridge/index.ts";
import { confirmed, GOES_FROM_ACCOUNT } from "../../lib/questions.ts";
import { useActions } from "../../lib/useActions.ts";
import { centsText, exportName } from "./texts.ts";

/**
 * These types are taken from what the bridge returns, so a change there shows up here as a type
 * error.
 */
export type Routine = Result<"routines.list">["routines"][number];
export type Run = Result<"routines.history">["runs"][number];
export type Preview = Result<"routines.runNow">;
export type BrelAction = Result<"tesk.listActions">["actions"][number];
export type ActionResult = Result<"tesk.executeAction">;
export type Routines = ReturnType<typeof useRoutines>;

/** Schedules and other devices start runs too. */
const REFRESH_EVERY_MS = 10_000;
/**
 * Effects that call for a question even when the action itself doesn't ask for one.
 */
const CHANGING = ["file_write", "process", "database_write"];

/**
 * `load` reads the list, `show` settles the selection, and an effect then reads the selected
 * routine with its runs. What the user starts goes through `run` under a key, which marks it as
 * running and hands failures to `setError`. Most of these end by reading the list again.
 */
export function useRoutines() {
  const [list, setList] = useState<Routine[]>();
  const [loading, setLoading] = useState(true);
  const [selected, setSelected] = useState<Routine>();
  const [history, setHistory] = useState<Result<"routines.history">>();
  /** Each rise reads the selected one's runs again. */
  const [readings, setReadings] = useState(0);
  const [preview, setPreview] = useState<Preview>();
  const [actions, setActions] = useState<BrelAction[]>([]);
  const [actionResult, setActionResult] = useState<ActionResult>();
  const [importedId, setImportedId] = useState<string>();
  const [error, setError] = useState("");
  const { running, run } = useActions(setError);
  // Two separate counters: a new reading of the list must not discard the runs that are still on
  // their way, nor the other way round.
  const beginList = useLatest();
  const beginRoutine = useLatest();

  const show = useCallback((routines: Routine[]) => {
    setList(routines);
    // Keeps the selection by id but takes the fresh object. If it is gone, the first routine is
    // selected, or none when the list is empty.
    setSelected((before) => routines.find(({ id }) => id === before?.id) ?? routines[0]);
  }, []);
  const load = useCallback(async () => {
    const isNewest = beginList();
    setError("");
    try {
      const { routines } = await routinesBridge.list();
      if (!isNewest()) return;
      show(routines);
      // The runs of the selected one may have been out of reach.
      setReadings((count) => count + 1);
    } catch (failure) {
      if (isNewest()) setError(errorText(failure));
    }
    // Set before the actions are read, so that a slow answer about them doesn't hold up the list.
    if (isNewest()) setLoading(false);
    // Failing here is no error for the screen: it just offers no actions.
    const found = await teskBridge.listActions().catch(() => undefined);
    if (isNewest()) setActions(found?.actions ?? []);
  }, [beginList, show]);
  useEffect(() => void load(), [load]);
  /** Says nothing when it fails, and leaves what an action has said. */
  async function refresh(): Promise<void> {
    // Shares its counter with `load`, so whichever of the two began last decides what is shown.
    const isNewest = beginList();
    const found = await routinesBridge.list().catch(() => undefined);
    if (found && isNewest()) show(found.routines);
  }
  // Waits until a list has been read once. After a failed first reading, the message stays until
  // the user tries again.
  usePoll(async () => void (list && (await refresh())), REFRESH_EVERY_MS);

  const selectedId = selected?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a finished run is the newest entry of the history
  useEffect(() => {
    // Called before the check for an id, so that giving up the selection also discards answers
    // still under way.
    const isShown = beginRoutine();
    if (!selectedId) return;
    // Both are needed together: if one fails, neither is taken over and the error is shown.
    Promise.all([routinesBridge.get(selectedId), routinesBridge.history(selectedId)]).then(
      ([{ routine }, answer]) => {
        if (!isShown()) return;
        setSelected(routine);
        setHistory(answer);
      },
      (failure) => isShown() && setError(errorText(failure)),
    );
  }, [selectedId, selected?.lastRunAt, readings, beginRoutine]);

  return {
    /** Undefined until it has been read. */
    list,
    loading,
    selected,
    /** Undefined until they have been read. */
    runs: history?.id === selectedId ? history?.runs : undefined,
    /** Just imported: a new one, or a version that reaches further than the one before. */
    waiting: list?.find(({ id, enabled, schedule }) => id === importedId && !enabled && schedule),
    preview,
    actions,
    actionResult,
    running,
    error,
    load,
    select(routine: Routine): void {
      // What has failed with the one before is no word about this one.
      setError("");
      setSelected(routine);
      setReadings((count) => count + 1);
    },

    toggle: ({ id, enabled }: Routine) =>
      void run("toggle", async () => {
        const answer = await routinesBridge.setEnabled(id, !enabled);
        // Patches the selected routine at once, but only if the user has not moved on meanwhile.
        setSelected((now) => (now?.id === id ? { ...now, enabled: answer.enabled } : now));
        await load();
      }),

    async runNow({ id, name, budgetCentsPerRun, runner }: Routine) {
      const budget = centsText(budgetCentsPerRun);
      // With a runner the account's budget pays, without one the user's own model vendor does. The
      // question names the one that applies.
      const question = runner
        ? `Run ${name} now? This may use up to ${budget} of your account budget.`
        : `Run ${name} now? This may cost up to ${budget} at your model vendor.`;
      if (!(await confirmed(question, "Run now", "send"))) return;
      // The key contains the id, so a run of one routine doesn't count as a run of another.
      void run(`run ${id}`, async () => {
        setPreview(await routinesBridge.runNow(id));
        setReadings((count) => count + 1);
      });
    },

    stop: ({ id }: Routine) =>
      void run("stop", async () => {
        await routinesBridge.stop(id);
        // `refresh` and not `load`, because `load` would clear an error that is still being shown.
        await refresh();
      }),

    /** An import makes this computer the one that runs it. */
    runHere: ({ id }: Routine) =>
      void run("move", async () => {
        // Sends the routine's own export back in as an import, unchanged.
        const { routine } = await routinesBridge.import((await routinesBridge.export(id)).yaml);
        await load();
        // Thrown only after `load`, which clears the error when it begins and would wipe this one
        // out.
        if (routine.runner === "service")
          throw new Error("It runs at the service: only your account knows what was spent.");
      }),

    export: ({ id }: Routine) =>
      void run("export", async () => {
        const { yaml } = await routinesBridge.export(id);
        downloadText(exportName(id), yaml, "text/yaml;charset=utf-8");
      }),

    async remove({ id, name, runner }: Routine) {
      // One without a runner lies on this computer alone.
      const question = `Delete ${name}? This cannot be undone.${runner ? GOES_FROM_ACCOUNT : ""}`;
      if (!(await confirmed(question, "Delete"))) return;
      void run("delete", async () => {
        await routinesBridge.delete(id);
        // Lets go of the deleted one first, so `load` goes on with the first of those that are
        // left.
        setSelected(undefined);
        setPreview(undefined);
        await load();
        announce(`Deleted: ${name}`);
      });
    },

    importFile: (file: File) =>
      void run("import", async () => {
        const yaml = await file.text();
        const id = /\bid["']?\s*:\s*["']?(@[\w-]+\/[\w-]+)/.exec(yaml)?.[1];
        // A file without such an id gives undefined, and so may a routine. Without the first check
        // those two would match, and an unrelated routine would be offered for replacement.
        const known = list?.find(({ dwpId }) => dwpId !== undefined && dwpId === id);
        const question = `Replace ${known?.name}? ${file.name} has the same id. To keep both, give it another one.`;
        if (known && !(await confirmed(question, "Replace"))) return;
        const { routine } = await routinesBridge.import(yaml);
        // Set before the list is read, so the notice can appear together with the new entry.
        setImportedId(routine.id);
        await load();
      }),

    async runAction({ name, vendor, sideEffects, requiresConfirmation }: BrelAction, input: object) {
      const asks = requiresConfirmation || sideEffects.some((effect) => CHANGING.includes(effect));
      const question = `Allow action "${name}" (${vendor}) to run with side effects: ${sideEffects.join(", ")}?`;
      if (asks && !(await confirmed(question, "Allow", "send"))) return;
      setError("");
      void run(`brel:${name}`, async () => {
        // A refusal has returned above, so `asks` being true means here that the user agreed.
        const request = { actionName: name, vendor, inputJson: JSON.stringify(input), confirmed: asks };
        setActionResult(await teskBridge.executeAction(request));
      });
    },
  };
}
