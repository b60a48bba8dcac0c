/** The ways in which tasks get into a project. */
import { useState } from "react";
import { Link, useParams } from "react-router";
import { PageIntro } from "../../components/PageIntro.tsx";
import { NoticeLine } from "./parts.tsx";
import { Connections } from "./setup/Connections.tsx";
import { RequestForms } from "./setup/RequestForms.tsx";
import { Workflows } from "./setup/Workflows.tsx";
import { workPath } from "./tasks/workItems.ts";

export default function WorkSetup() {
  const { projectId = "" } = useParams();
  const [notice, setNotice] = useState("");
  return (
    <div className="page flow" key={projectId}>
      <PageIntro
        title="Forms, workflows and connections"
        trail={<Link to={workPath(projectId)}>← Back to tasks</Link>}
      >
        Ways to get tasks into this project and to repeat work you do often.
      </PageIntro>
      <NoticeLine text={notice} />
      <RequestForms projectId={projectId} onNotice={setNotice} />
      <Workflows projectId={projectId} onNotice={setNotice} />
      <Connections projectId={projectId} onNotice={setNotice} />
    </div>
  );
}
