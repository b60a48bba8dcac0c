/** The ways in which tasks get into a project. */
import { useState } from "react";
import { Link, useParams } from "react-router";
import { useLoad } from "#ui/index.ts";
import { GonePage } from "../../components/GonePage.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { workManagementApi } from "./api.ts";
import { NoticeLine } from "./parts.tsx";
import { Connections } from "./setup/Connections.tsx";
import { RequestForms } from "./setup/RequestForms.tsx";
import { Workflows } from "./setup/Workflows.tsx";
import { useProjectChanges } from "./tasks/useProjectChanges.ts";
import { workPath } from "./tasks/workItems.ts";

/**
 * Gathers the request forms, workflows and connections of one project on a page and shows their
 * messages in a shared notice line. The container is keyed by the project id, so the sections are
 * mounted anew when the address names another project.
 */
export default function WorkSetup() {
  const { projectId = "" } = useParams();
  const [notice, setNotice] = useState("");
  // The forms are loaded here and not in their section, because a 404 from this request also
  // decides whether the whole page gives way to the one for a missing project.
  const forms = useLoad(() => workManagementApi.listForms(projectId), { key: projectId });
  useProjectChanges(projectId, forms.reload);
  const trail = <Link to={workPath(projectId)}>← Back to tasks</Link>;
  // Stands after the hooks, so that a 404 does not change how many of them run.
  if (failureStatus(forms.error) === 404) return <GonePage what="Project" trail={trail} />;
  return (
    <div className="page flow" key={projectId}>
      <PageIntro title="Forms, workflows and connections" trail={trail}>
        Ways to get tasks into this project and to repeat work you do often.
      </PageIntro>
      <NoticeLine text={notice} />
      <RequestForms projectId={projectId} forms={forms} onNotice={setNotice} />
      <Workflows projectId={projectId} onNotice={setNotice} />
      <Connections projectId={projectId} onNotice={setNotice} />
    </div>
  );
}
