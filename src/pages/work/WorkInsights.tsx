/** A project's plan and report. */
import { useState } from "react";
import { Link, useParams } from "react-router";
import { LoadingState, useLoad } from "#ui/index.ts";
import { GonePage } from "../../components/GonePage.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { workManagementApi as api } from "./api.ts";
import { NoticeLine } from "./parts.tsx";
import { LoadError } from "./tasks/LoadError.tsx";
import { Milestones } from "./tasks/plan/Milestones.tsx";
import { Capacity, SuggestedOrder, Summary, Timeline } from "./tasks/plan/PlanSections.tsx";
import { Results } from "./tasks/plan/Results.tsx";
import { Templates } from "./tasks/plan/Templates.tsx";
import { useProjectChanges } from "./tasks/useProjectChanges.ts";
import { workPath } from "./tasks/workItems.ts";
import { WritersOnly } from "./WritersOnly.tsx";

/**
 * Shows one project's plan, report and templates, all fetched by a single load that is keyed by
 * the project id from the address. The reload of that load is handed to the change listener, to
 * the milestones and to the templates, so a change from any of them fetches the three together and
 * the sections stay in step. The plan and report only feed the sections below, while messages from
 * the templates come back through the notice line at the top.
 */
export default function WorkInsights() {
  const { projectId = "" } = useParams();
  // Promise.all fails as a whole: when one of the three requests is refused, none of the results
  // arrive and the error stands for the page.
  const loaded = useLoad(
    () => Promise.all([api.plan(projectId), api.report(projectId), api.listTemplates()]),
    { key: projectId },
  );
  useProjectChanges(projectId, loaded.reload);
  const [notice, setNotice] = useState("");
  const trail = <Link to={workPath(projectId)}>← Back to tasks</Link>;
  // This return stands below the hooks because React needs the same hooks in the same order on
  // each render.
  if (failureStatus(loaded.error) === 404) return <GonePage what="Project" trail={trail} />;
  // Before the first answer the data is undefined, so the empty list leaves plan and report
  // undefined and templates an empty list. The sections wait for the first two.
  const [plan, report, templates = []] = loaded.data ?? [];

  return (
    <div className="page flow">
      <PageIntro title="Plan and report" trail={trail}>
        What is next, what is blocked, who is busy, and what has been accepted so far.
      </PageIntro>
      <NoticeLine text={notice} />
      <LoadError of={loaded} />
      {loaded.loading && !plan && <LoadingState label="Loading the plan…" />}
      {plan?.summary && report && (
        <>
          <Summary plan={plan} report={report} />
          <SuggestedOrder projectId={projectId} plan={plan} />
          <Timeline plan={plan} />
          <Capacity plan={plan} />
          <Milestones projectId={projectId} plan={plan} onChanged={loaded.reload} />
          <Results projectId={projectId} report={report} />
          <WritersOnly>
            <Templates
              projectId={projectId}
              templates={templates}
              onNotice={setNotice}
              onChanged={loaded.reload}
            />
          </WritersOnly>
        </>
      )}
    </div>
  );
}
