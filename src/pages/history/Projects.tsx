/** The account's projects. All goes through the store that the project switcher reads too. */
import { Folder, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { Link, useLocation } from "react-router";
import { AlertLine, Button, Notice, Skeleton, SvgIcon } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { type Project, projectsStore } from "../../lib/stores/projects.ts";
import { CreateProjectDialog } from "./projects/CreateProjectDialog.tsx";
import { ProjectRow } from "./projects/ProjectRow.tsx";
import "./projects/projects.css";

/**
 * Shows the projects held in projectsStore and lets the user create and delete them. Loading
 * starts when the page opens, and the store's status together with an empty or filled list decides
 * what stands above the rows: a skeleton, an error, a warning that the list may be old, or an
 * invitation. The page itself remembers only whether the create dialog is open and which project
 * was deleted last.
 */
export default function Projects() {
  const { projects, activeProject, status, load } = projectsStore();
  const location = useLocation();
  const [creating, setCreating] = useState(false);
  // Holds the whole project, as its title and id are needed after its row is gone. A second
  // deletion replaces the first.
  const [deleted, setDeleted] = useState<Project>();
  // void discards what load returns, because React would take a returned value for the effect's
  // cleanup.
  useEffect(() => void load(), [load]);
  // The project switcher leads here also while the page is open.
  useEffect(() => {
    // The effect follows the location object and not its text: the router makes a new one for each
    // navigation, so going to ?create=1 again reopens a dialog that was closed. Closing it leaves
    // the parameter in the address.
    if (new URLSearchParams(location.search).get("create") === "1") setCreating(true);
  }, [location]);
  // Tells a first load from a refresh: while a filled list is refreshed, or after that fails, its
  // rows stay on show.
  const isEmpty = projects.length === 0;

  // The last project cannot be deleted: with two in the list both rows allow it, with one the row
  // does not.
  return (
    <div className="page flow">
      <PageIntro
        title="Projects"
        action={
          <Button variant="primary" onClick={() => setCreating(true)}>
            <SvgIcon of={Plus} small /> New project
          </Button>
        }
      >
        Organize your memory, imports, and chats by project.
        {activeProject && (
          <>
            {" "}
            Active: <strong>{activeProject.title}</strong>
          </>
        )}
      </PageIntro>
      {status === "loading" && isEmpty && <Skeleton />}
      {status === "error" && isEmpty && (
        <Notice
          kind="error"
          role="alert"
          title="Projects could not be loaded"
          action={
            <Button small onClick={load}>
              Try again
            </Button>
          }
        >
          Check your connection or permissions, then try again.
        </Notice>
      )}
      {status === "error" && !isEmpty && (
        <AlertLine onRetry={load}>Could not refresh projects. Showing the last available list.</AlertLine>
      )}
      {status === "idle" && isEmpty && (
        <EmptyPanel icon={Folder} title="No projects yet" text="Create your first project to get started." />
      )}
      {/* Without its row, nothing else tells which chats were the project's. */}
      {deleted && (
        <Notice role="status" onDismiss={() => setDeleted(undefined)}>
          “{deleted.title}” is deleted. Its chats are still in your history:{" "}
          <Link to={`/app/chats?tesk_project_id=${encodeURIComponent(deleted.id)}`}>
            look through them or delete them
          </Link>
        </Notice>
      )}
      <ul className="ruled-list">
        {projects.map((project) => (
          <ProjectRow
            key={project.id}
            project={project}
            active={project.id === activeProject?.id}
            deletable={projects.length > 1}
            onDeleted={() => setDeleted(project)}
          />
        ))}
      </ul>
      {creating && <CreateProjectDialog onClose={() => setCreating(false)} />}
    </div>
  );
}
