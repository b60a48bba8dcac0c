/** The account's routines: prompts that the service or one of its computers runs on a schedule. */
import { Repeat } from "lucide-react";
import { useState } from "react";
import { Link, useSearchParams } from "react-router";
import type { Routine } from "#common/api/work/routines.ts";
import { SEARCH_VENDOR } from "#common/vendors.ts";
import { AlertLine, errorText, LoadingState, Notice, usePoll } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { KeptKeyOffer } from "../../components/keptKeys/KeptKeyOffer.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { invalidateCachedQuery, useCachedQuery } from "../../lib/requestCache.ts";
import { routineRequests } from "./api.ts";
import { useReportedAction } from "./parts.tsx";
import { type Imported, RoutineImportForm } from "./routines/RoutineImportForm.tsx";
import { type PanelKind, RoutineRow } from "./routines/RoutineRow.tsx";

const CACHE_KEY = "routines";
const REFRESH_EVERY_MS = 10_000;

export default function Routines() {
  const {
    data: routines = [],
    loading,
    error,
    refetch,
    setData,
  } = useCachedQuery(CACHE_KEY, routineRequests.list);
  // Schedules and other devices start runs too.
  usePoll(async () => {
    if (!loading) await refetch();
  }, REFRESH_EVERY_MS);
  const [open, setOpen] = useState<{ id: string; panel: PanelKind | undefined }>();
  /** A notice leads to its run, so that is in the address. */
  const [search, setSearch] = useSearchParams();
  const wantedId = search.get("routine");
  const [confirmingId, setConfirmingId] = useState<string>();
  const [imported, setImported] = useState<Imported>();
  const hosts = imported?.outbound_hosts ?? [];
  /** A new one, or one that reaches further than before. */
  const waiting = routines.find(
    ({ id, enabled, schedule_cron }) => id === imported?.routine.id && !enabled && schedule_cron,
  );
  const unattended = routines.filter(({ enabled, runner }) => enabled && !runner);
  const [actionError, setActionError] = useState("");
  const switching = useReportedAction(setActionError, (failure) =>
    errorText(failure, "The routine could not be changed."),
  );
  const deleting = useReportedAction(setActionError, (failure) =>
    errorText(failure, "The routine could not be deleted."),
  );

  const patch = (id: string, fields: Partial<Routine>) =>
    setData((list = []) => list.map((routine) => (routine.id === id ? { ...routine, ...fields } : routine)));
  const toggle = ({ id, enabled }: Routine) =>
    switching.run(async () => patch(id, (await routineRequests.setEnabled(id, !enabled)).routine));
  const remove = ({ id }: Routine) =>
    deleting.run(async () => {
      await routineRequests.remove(id);
      setData((list = []) => list.filter((routine) => routine.id !== id));
    });

  const moveToService = async ({ id }: Routine) => patch(id, await routineRequests.moveToService(id));

  function showImported(reply: Imported) {
    setImported(reply);
    invalidateCachedQuery(CACHE_KEY);
    void refetch();
  }

  const links = (
    <p className="row">
      <Link to="/app/agents">Agents →</Link>
      <Link to="/app/help/page-routines" target="_blank" rel="noopener noreferrer">
        Learn more →
      </Link>
    </p>
  );
  return (
    <div className="page flow">
      <PageIntro title="Routines" action={links}>
        Scheduled AI tasks that run on a cron schedule and deliver results.
      </PageIntro>
      <QueryError error={error as Error | null} onRetry={refetch} what="your routines" />
      {actionError && <AlertLine>{actionError}</AlertLine>}
      {hosts.length > 0 && (
        <Notice kind="warning" role="status" title="This routine will contact:">
          {hosts.map((host) => (
            <p key={host}>• {host}</p>
          ))}
        </Notice>
      )}
      {waiting && (
        <Notice role="status">
          <p>
            <strong>{waiting.name}</strong> is imported, but switched off. Choose <strong>Enable</strong> to
            let it run.
          </p>
        </Notice>
      )}
      {!loading && !error && wantedId && !routines.some(({ id }) => id === wantedId) && (
        <Notice role="status" onDismiss={() => setSearch({}, { replace: true })}>
          This routine was deleted, and its results with it.
        </Notice>
      )}
      <RoutineImportForm onImported={showImported} />
      {loading && routines.length === 0 && <LoadingState />}
      {!loading && !error && routines.length === 0 && (
        <EmptyPanel
          icon={Repeat}
          title="No routines yet."
          text={
            <>
              Install one from the <Link to="/app/marketplace">Marketplace</Link>, begin with{" "}
              <Link to="/app/help/page-routines">an example</Link>, or create one with:{" "}
              <code>dw routine new @me/my-routine</code>, then import it here.
            </>
          }
        />
      )}
      {unattended.length > 0 && <KeptKeyOffer what="A routine that runs at the service" />}
      {unattended.some(({ reads }) => reads.includes("search")) && (
        <KeptKeyOffer what="A routine that searches the web" models={[SEARCH_VENDOR]} />
      )}
      <ul className="ruled-list">
        {routines.map((routine) => (
          <RoutineRow
            key={routine.id}
            routine={routine}
            panel={open?.id === routine.id ? open.panel : undefined}
            runId={wantedId === routine.id ? (search.get("run") ?? undefined) : undefined}
            onOpenRun={(run) => setSearch(run ? { routine: routine.id, run } : {}, { replace: true })}
            onMove={() => moveToService(routine)}
            isConfirming={confirmingId === routine.id}
            onPanel={(panel) => setOpen({ id: routine.id, panel })}
            onConfirming={(isConfirming) => setConfirmingId(isConfirming ? routine.id : undefined)}
            onRan={(last_status) => patch(routine.id, { last_status })}
            onStopped={refetch}
            onToggle={() => toggle(routine)}
            onDelete={() => remove(routine)}
          />
        ))}
      </ul>
    </div>
  );
}
