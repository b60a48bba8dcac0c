/** Picks the active project, whose memory answers draw on. */
import { useEffect } from "react";
import { Link } from "react-router";
import { AlertLine, Chip } from "#ui/index.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { Section } from "../parts.tsx";

/**
 * Loads the projects into the shared store when it appears and offers them as chips, of which the
 * active one is checked. A click activates a project in that store, so other parts that read it
 * follow. The texts for failure and for no projects need an empty list, so chips that are there
 * stay in use when a later load fails.
 */
export function ProjectChoice() {
  const { projects, activeProject, status, load, activate } = projectsStore();
  // `void` drops what load returns, since React takes the return value of an effect for its
  // cleanup function.
  useEffect(() => void load(), [load]);

  return (
    <Section
      title="Projects"
      text="Pick a project to keep its memory together. The choice applies everywhere in Corvane."
      action={<Link to="/app/projects">Manage projects</Link>}
    >
      {projects.length === 0 && status === "error" && (
        <AlertLine onRetry={load}>Projects could not be loaded</AlertLine>
      )}
      {projects.length === 0 && status === "idle" && (
        <p>
          No projects yet. <Link to="/app/projects">Create your first project</Link> to keep memory for one
          piece of work together.
        </p>
      )}
      <div className="row">
        {projects.map(({ id, title }) => (
          <Chip key={id} checked={id === activeProject?.id} onClick={() => activate(id)}>
            {title}
            {id === activeProject?.id && " · active"}
          </Chip>
        ))}
      </div>
    </Section>
  );
}
