/**
 * Routines: kept, scheduled, tried out, and moved in and out as YAML. One that is imported while signed in lies with
 * the account; one that was imported without an account, or with "Local only", stays on this computer.
 */
import { clampNumber, cutText, isRecord } from "#common/normalise.ts";
import { type Args, requiredText, takeWithinBytes } from "#node/commands.ts";
import { askInTurn } from "#node/models/askInTurn.ts";
import { parseRoutine } from "#node/routines/document.ts";
import type { RoutineHost } from "#node/routines/execute.ts";
import { type Answer, createRoutineRunner } from "#node/routines/runner.ts";
import { createRoutineStore, type Routine, type RoutineRun } from "#node/routines/store.ts";
import { fitAnswer } from "#node/vendors/stopReasons.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { createAccountRoutines, refuseSecondVersion } from "../routines/accountRoutines.ts";
import { createAccountRunner } from "../routines/accountRunner.ts";
import { readerOf } from "../services/assistant.ts";

/**
 * Caps the routines in one list, and also the runs that are read or asked for at a time.
 */
const LISTED = 100;

/** What a list shows of it, and nothing of its document. */
function describe(routine: Routine) {
  const { id, dwpId, name, description, enabled, schedule, timezone, budgetCentsPerRun } = routine;
  const { nextRunAt, lastRunAt, lastStatus, updatedAt } = routine;
  return {
    ...{ id, dwpId, name, description, enabled, schedule, timezone, budgetCentsPerRun },
    ...{ nextRunAt, lastRunAt, lastStatus, updatedAt },
  };
}
/**
 * Length limit handed to fitAnswer for the preview of a run's output.
 */
const PREVIEW = 4_000;
/**
 * The owner is taken out and never shown. The full output is added only when the preview can't
 * hold it: 300 characters give a preview alone, 5,000 give both.
 */
const shownRun = ({ output, owner: _, ...run }: RoutineRun) => ({
  ...run,
  outputPreview: fitAnswer(output, PREVIEW),
  ...(output.length > PREVIEW && { output }),
});
const idIn = (args: Args) => requiredText(args, "id", 160);
/**
 * Anything but a record gives undefined, which the runner takes as no choice of a local model.
 */
const answeredHereIn = ({ answeredHere }: Args) =>
  isRecord(answeredHere) ? { model: cutText(answeredHere.model, 256) } : undefined;

export const routines = ((services) => {
  const { db, assistant, choices, actions, history, outgoing, session, privacy, now, log } = services;
  // Builds what a runner needs from its surroundings. The own runner uses the defaults; the
  // account runner asks for a host with its instructions and with isOfAccount set, which switches
  // on the privacy rule below.
  const createHost = (instructions = "", isOfAccount = false): RoutineHost<Answer> => ({
    async askModel({ answeredHere, ...question }) {
      // As at the service: whoever wants privacy for every chat means it for what runs by itself, too.
      const hidesDetails = isOfAccount && privacy.settings().cloudMode === "private";
      const asked = { ...question, ...readerOf(answeredHere), instructions, hidesDetails };
      const ask = () => assistant.askModel({ ...asked, tellsDay: true, mode: "single" });
      // The question to the assistant is skipped when the request is already bound to this
      // computer.
      const staysHere = asked.localOnly || (await assistant.staysHere({ ...asked, mode: "single" }));
      // Questions answered on this computer go through askInTurn, with the signal, so that a
      // stopped run can give up there too. The others are asked at once.
      return staysHere ? askInTurn(ask, asked.signal) : ask();
    },
    findLocal() {
      // Only a selected Ollama model counts as local here. With another vendor selected, or
      // nothing, there is none.
      const selected = choices.selected();
      return selected?.vendor === "ollama" ? { model: selected.modelId } : undefined;
    },
    findAction: actions.find,
    admitPage: outgoing.admitPage,
    log,
  });
  const own = createRoutineStore({ db, now });
  const { findAccount } = history;
  // Shares its store with the commands below, so a routine that they add or remove is the same one
  // that this runner sees.
  const ownRunner = createRoutineRunner({ store: own, now, host: createHost(), findAccount });
  /** Without what a run has read in another account. */
  const listOwnRuns = (id: string, limit: number) =>
    own
      .runs(own.get(id).id, LISTED)
      .filter(({ owner }) => !owner || owner === findAccount())
      .slice(0, limit);
  const account = createAccountRoutines(services);
  const accountRunner = createAccountRunner(services, account, (instructions) =>
    createHost(instructions, true),
  );

  // "Local only" is checked first, so in that mode the session is not even asked.
  const reachesAccount = async () => !privacy.isLocalOnly() && (await session.status()).authenticated;
  const shown = (routine: Routine) => ({ ...describe(routine), running: ownRunner.isRunning(routine.id) });
  type AccountRoutine = ReturnType<typeof account.list>[number];
  // A run may be going on at the service or in this daemon's runner; either one makes the routine
  // count as running.
  const shownOfAccount = (routine: AccountRoutine) => ({
    ...routine,
    running: routine.running || accountRunner.isRunning(routine.id),
  });
  // Decides for nearly every command below which side handles the id. It looks only at what
  // account.find holds at that moment and fetches nothing.
  const isAccounts = (id: string) => account.find(id) !== undefined;

  return {
    // Both runners have to be closed, since each runs routines by itself.
    close() {
      ownRunner.close();
      accountRunner.close();
    },
    commands: defineCommands({
      async LIST_ROUTINES() {
        if (await reachesAccount()) await account.tryRefresh();
        // The account's give way: the web app lists them all, and this computer's stand nowhere else.
        const here = own.list().slice(0, LISTED).map(shown);
        // This computer's routines are counted first and the account's get the rest: with 30 here,
        // up to 70 of the account's are shown, and with 100 here none. In the reply the account's
        // still come first.
        const ofAccount = account
          .list()
          .slice(0, LISTED - here.length)
          .map(shownOfAccount);
        return { routines: takeWithinBytes([...ofAccount, ...here]) };
      },
      GET_ROUTINE(args) {
        const ofAccount = account.find(idIn(args));
        // The account's routine is looked for first. If there is none, own.get decides what an
        // unknown id leads to.
        return { routine: ofAccount ? shownOfAccount(ofAccount) : shown(own.get(idIn(args))) };
      },
      async SET_ROUTINE_ENABLED(args) {
        const id = idIn(args);
        // Only an explicit false switches the routine off; a missing value switches it on.
        const isWanted = args.enabled !== false;
        const { enabled } = isAccounts(id)
          ? await account.setEnabled(id, isWanted)
          : ownRunner.setEnabled(id, isWanted, answeredHereIn(args));
        // Enabling or disabling can change which routine is due next, so the account runner sets
        // its waking time anew after the change.
        accountRunner.wakeAtNextRun();
        return { id, enabled };
      },
      async RUN_ROUTINE_NOW(args, { signal }) {
        const id = idIn(args);
        const { output, errorMessage, costCents, status, toolChain } = isAccounts(id)
          ? await accountRunner.runNow(id, signal)
          : await ownRunner.runNow(id, signal, answeredHereIn(args));
        return { id, output: output || errorMessage, costCents, status, toolChain };
      },
      async STOP_ROUTINE(args) {
        const id = idIn(args);
        // One of this computer's is stopped by its own runner. An account's routine is stopped
        // here if this daemon runs it; otherwise the request goes to the account, as the run is
        // going on elsewhere.
        if (!isAccounts(id)) ownRunner.stop(own.get(id).id);
        else if (accountRunner.isRunning(id)) accountRunner.stop(id);
        else await account.stop(id);
        return { id };
      },
      async GET_ROUTINE_HISTORY(args) {
        // The limit becomes a whole number from 1 to 100: 12.7 becomes 12, and 500 becomes 100.
        const [id, limit] = [idIn(args), Math.trunc(clampNumber(args.limit, 1, LISTED))];
        const runs = isAccounts(id) ? await accountRunner.listRuns(id, limit) : listOwnRuns(id, limit);
        return { id, runs: takeWithinBytes(runs.map(shownRun)) };
      },
      async IMPORT_ROUTINE(args) {
        const yaml = requiredText(args, "yaml", 200_000);
        // A new version of a routine of this computer stays here: beside its old version both would run.
        const isKnownHere = own.findVersionOf(parseRoutine(yaml)) !== undefined;
        // The account is only asked about when no version lies here. A routine that goes to the
        // account returns at this point and is never added to the own store.
        if (!isKnownHere && (await reachesAccount())) return { routine: await account.add(yaml) };
        // Without the account in reach, the routine would be stored here. The check against the
        // account's list comes before own.add, so a refusal leaves nothing behind.
        if (!isKnownHere) refuseSecondVersion(yaml, account.list());
        return { routine: shown(own.add(yaml)) };
      },
      async EXPORT_ROUTINE(args) {
        const id = idIn(args);
        return { id, yaml: (isAccounts(id) ? await account.fetchSource(id) : own.get(id)).yaml };
      },
      async DELETE_ROUTINE(args) {
        const id = idIn(args);
        if (!isAccounts(id)) {
          // The run is stopped before its routine is removed, so that no run goes on for a routine
          // that is gone.
          ownRunner.stop(id);
          return { id, deleted: own.remove(id) };
        }
        // Here the removal comes first: if the account refuses it, the command rejects and a run
        // in progress is left alone.
        await account.remove(id);
        accountRunner.stop(id);
        return { id, deleted: true };
      },
    }),
  };
}) satisfies CreateCommandGroup;
