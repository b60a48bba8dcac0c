/** The tab "Campus view": the drawing, and around it counters, providers, approvals and the latest runs. */
import { useEffect, useMemo, useRef, useState } from "react";
import { useSearchParams } from "react-router";
import type { AgentsOverview } from "#common/api/work/agents.ts";
import { Button, CardHeader, cx, Notice, PaneEmptyState, StatGrid, StatTile } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { agentRequests } from "../../api.ts";
import { formatDollars, Section } from "../../parts.tsx";
import { type ApprovalQueue, CampusApprovals } from "../Approvals.tsx";
import { StopButton, type StopReport } from "../StopButton.tsx";
import { CampusGrid } from "./CampusGrid.tsx";
import {
  buildCampusModel,
  type CampusRoom,
  type CampusRun,
  describeRunCount,
  RUN_STATUS_LABELS,
  relativeAge,
} from "./campusModel.ts";
import "./campus.css";

/**
 * The cut is by position, and runs arrive newest first. A longer room still lists the open run and
 * those that are running beyond it, so the short list can hold more than ten.
 */
const DETAIL_RUNS = 10;

interface CampusRoomDetailProps {
  /**
   * Its `runs` hold the agent's whole list, not just the figures at the desks.
   */
  room: CampusRoom;
  /** The run whose whole text is open. */
  openRunId: string | null;
  /**
   * Undefined closes the open run. The parent keeps the choice in the address, so this component
   * holds no copy of it.
   */
  onOpenRun(runId: string | undefined): void;
  onClose(): void;
  report: StopReport;
}

/**
 * Which run is open comes from the parent, while the length of the list is state in here. The
 * parent keys this component by room id, so another room starts with the short list again.
 */
function CampusRoomDetail({ room, openRunId, onOpenRun, onClose, report }: CampusRoomDetailProps) {
  // Undefined when no run is open or the open one is in another room. The rows compare with this
  // object by identity, which works because `listed` holds the same objects as `room.runs`.
  const opened = room.runs.find(({ runId }) => runId === openRunId);
  const [isWhole, setWhole] = useState(false);
  // With 14 runs and the open one at position 12, positions 0 to 9 and 12 pass: 11 rows. As 11 is
  // less than 14, the button below then offers "Show all 14". Without the extra tests, a run
  // opened from a notice could be missing from its own room.
  const listed = room.runs.filter(
    (run, at) => isWhole || at < DETAIL_RUNS || run === opened || run.status === "running",
  );
  // Only the row of the open run gets this ref, so it is null while none is open.
  const openedRow = useRef<HTMLLIElement>(null);
  // The effect depends on the id and not on the run: a new overview builds new run objects, and
  // the page would scroll back to the row on each one although the same run is still open.
  const openedId = opened?.runId;
  // The drawing fills the screen above it.
  useEffect(() => void (openedId && openedRow.current?.scrollIntoView?.({ block: "nearest" })), [openedId]);

  return (
    <section className="flow" aria-label={`${room.name} runs`}>
      <CardHeader
        level={2}
        title={room.name}
        note={room.description}
        actions={
          <Button small variant="quiet" onClick={onClose}>
            Close
          </Button>
        }
      />
      {room.runs.length === 0 && <p className="note">This agent has not run yet.</p>}
      <ul className="ruled-list">
        {listed.map((run) => (
          <li key={run.runId} ref={run === opened ? openedRow : undefined}>
            <p className="ruled-list__main">
              <span>
                <i className="campus__dot" data-status={run.status} /> {RUN_STATUS_LABELS[run.status]}{" "}
                <span className="note">{relativeAge(run.createdAt)}</span>
              </span>
            </p>
            <p className="note number">
              {run.tokens !== null && `${run.tokens} tokens · `}
              {formatDollars(run.costUsd)}
            </p>
            {run.title && <p dir="auto">{run.title}</p>}
            <RunStop run={run} agent={room.name} report={report} />
            <p className="row work-row-panel">
              {run.steps.map(({ used, provider }, position) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: steps have no ids and never move
                <span key={position} className="badge">
                  <i className="campus__dot" data-provider={provider} /> {used}
                </span>
              ))}
            </p>
            <div
              className={cx("work-row-panel", run !== opened && "work-clamp work-clamp--two")}
              id={`output-${run.runId}`}
            >
              {run === opened ? <Prose text={run.output} /> : run.output}
            </div>
            {run.output && (
              <Button
                small
                variant="quiet"
                aria-expanded={run === opened}
                aria-controls={`output-${run.runId}`}
                onClick={() => onOpenRun(run === opened ? undefined : run.runId)}
              >
                {run === opened ? "Show less" : "Show the whole result"}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {(isWhole || listed.length < room.runs.length) && (
        <Button small variant="quiet" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {isWhole ? "Show fewer" : `Show all ${room.runs.length}`}
        </Button>
      )}
    </section>
  );
}

/** One that waits goes on after a "Deny" as well, and pays for its next step. */
const RunStop = ({ run, ...stop }: { run: CampusRun; agent: string; report: StopReport }) =>
  (run.status === "running" || run.status === "awaiting") && (
    <StopButton stop={() => agentRequests.stop(run.runId ?? "")} title={run.title} {...stop} />
  );

/**
 * A run without steps has a null model, and one without a readable date has an empty age. The
 * filter drops both before the join, so no separator stands next to a gap.
 */
const describeActivity = ({ status, model, costUsd, createdAt }: CampusRun) =>
  [RUN_STATUS_LABELS[status].toLowerCase(), model, formatDollars(costUsd), relativeAge(createdAt)]
    .filter(Boolean)
    .join(" · ");

interface CampusViewProps {
  overview: AgentsOverview;
  queue: ApprovalQueue;
  /**
   * Passed on to each stop button, in the room as well as in the latest activity.
   */
  report: StopReport;
}

/**
 * The overview becomes a model, and the address and the last chosen room decide which room is open
 * below the drawing. The hooks stand above the early return for an empty campus: React needs the
 * same hooks in the same order on each render, also on the one where the first agent appears.
 */
export function CampusView({ overview, queue, report }: CampusViewProps) {
  // Built again only when `overview` is another object, so an overview that is changed in place
  // would not show.
  const { rooms, providers, activity, counts, totalCostUsd } = useMemo(
    () => buildCampusModel(overview),
    [overview],
  );
  /** A notice leads to its run, so that is in the address. */
  const [search, setSearch] = useSearchParams();
  // Null when the address names no run. The id may also belong to a run that no room has, and then
  // the notice below appears.
  const openRunId = search.get("run");
  // The new value takes the place of the whole query, and `replace` keeps each opened run from
  // becoming a step of the browser's "Back" button.
  const openRun = (run: string | undefined) => setSearch(run ? { run } : {}, { replace: true });
  // The fallback for when the address names no run, or one that no room has. Empty means that no
  // room is chosen.
  const [chosenId, setChosenId] = useState("");
  // The address comes first: a notice leads to another room than the one that was chosen before.
  const selectedId = rooms.find(({ runs }) => runs.some(({ runId }) => runId === openRunId))?.id ?? chosenId;
  // Both steps are needed: a run left in the address would outrank the new choice and hold its own
  // room open. The drawing passes an empty id when the selected room is clicked again, and "Close"
  // does the same.
  function setSelectedId(id: string) {
    setChosenId(id);
    openRun(undefined);
  }
  // Undefined for an id without a room, for example when the chosen agent is gone from a newer
  // overview. The hint to select a room then takes the place of the detail.
  const findRoom = (wanted: string) => rooms.find(({ id }) => id === wanted);
  const selected = findRoom(selectedId);

  if (rooms.length === 0)
    return (
      <PaneEmptyState text="No agents yet. Each agent gets a room here once it exists, and every run appears at a desk, coloured by the model vendor it used." />
    );
  return (
    <>
      <StatGrid>
        <StatTile label="Running" value={counts.running} tone={counts.running > 0 ? "accent" : undefined} />
        <StatTile
          label="Waiting for you"
          value={counts.awaiting}
          tone={counts.awaiting > 0 ? "warning" : undefined}
        />
        <StatTile label="Failed" value={counts.failed} tone={counts.failed > 0 ? "danger" : undefined} />
        <StatTile label="Model spend" value={formatDollars(totalCostUsd)} tone="cost" />
      </StatGrid>
      <ul className="row" aria-label="Model vendors">
        {providers.map(({ id, label, runCount, costUsd }) => (
          <li key={id}>
            <i className="campus__dot" data-provider={id} /> {label}{" "}
            <span className="note">
              {describeRunCount(runCount)} · {formatDollars(costUsd)}
            </span>
          </li>
        ))}
      </ul>
      {openRunId && !rooms.some(({ runs }) => runs.some(({ runId }) => runId === openRunId)) && (
        <Notice role="status" onDismiss={() => openRun(undefined)}>
          The result of this run is no longer kept.
        </Notice>
      )}
      <div className="campus">
        <div className="flow">
          <CampusGrid
            rooms={rooms}
            selectedId={selectedId}
            onSelect={(id) => setSelectedId(id === selectedId ? "" : id)}
          />
          {selected ? (
            <CampusRoomDetail
              key={selected.id}
              room={selected}
              openRunId={openRunId}
              onOpenRun={(run) => {
                // A room opened through the address may not be the chosen one. Say a notice opened
                // a run in room A while nothing was chosen: "Show less" clears the address, and
                // without this line the selection would fall back to empty and the whole room
                // would close.
                setChosenId(selectedId);
                // "Show less" passes undefined, which takes the run out of the address.
                openRun(run);
              }}
              onClose={() => setSelectedId("")}
              report={report}
            />
          ) : (
            <p className="note">
              Select a room to see that agent's runs, the model behind each step and what it cost.
            </p>
          )}
        </div>
        <CampusApprovals queue={queue} />
      </div>
      <Section title="Latest activity">
        {activity.length === 0 && <p className="note">No runs yet.</p>}
        <ul className="flow">
          {activity.map((run) => (
            <li key={run.runId}>
              <i className="campus__dot" data-status={run.status} /> {findRoom(run.agentId)?.name}
              {run.title && `: ${run.title}`} <span className="note">{describeActivity(run)}</span>{" "}
              <Button
                small
                variant="quiet"
                onClick={() => {
                  // An agent's id is also its room's id, and the model makes a room for the agent
                  // of each run. Choosing it here keeps the room open if a later overview no
                  // longer has the run.
                  setChosenId(run.agentId);
                  // This also replaces a run of another room that was open, which would otherwise
                  // decide the selection.
                  openRun(run.runId);
                }}
              >
                Open
              </Button>{" "}
              <RunStop run={run} agent={findRoom(run.agentId)?.name ?? run.agentId} report={report} />
            </li>
          ))}
        </ul>
      </Section>
    </>
  );
}
