/** The team's projects. */

import { Link } from "react-router";
import { isReadingRole } from "#common/people/teams.ts";
import { pluralize } from "#common/text.ts";
import { useLoad } from "#ui/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { LineForm } from "../parts/LineForm.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { createProject, listProjects } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";

/**
 * Lists a team's projects with a link to the tasks of each, and lets roles that may write create
 * one. A new project is added to the list loaded here and also has to reach the separate projects
 * store, which other parts of the app read. Both updates follow the request, so a failed creation
 * changes neither.
 */
export function TeamProjectsTab({ team }: TeamTabProps) {
  // Keyed by the team, so that the list belongs to the team on display.
  const projects = useLoad(() => listProjects(team.id), { key: team.id });

  // The form calls this with the typed name and gets a promise that rejects if the server refuses.
  async function create(name: string) {
    const project = await createProject(team.id, name);
    // Adds the server's record, which brings the id, member count and date that the row shows, so
    // this list needs no reload. The store below is loaded without being awaited, so the form does
    // not wait for the sidebar.
    projects.setData((all) => [...all, project]);
    // The sidebar's project switcher is the way into the team's context.
    void projectsStore.getState().load();
  }

  return (
    <>
      {!isReadingRole(team.role) && (
        <Section title="New project">
          <LineForm
            draft={`team-project:${team.id}`}
            label="Project name"
            placeholder="Project name"
            button="Create"
            submit={create}
          />
        </Section>
      )}
      <Section title="Projects">
        <LoadedList list={projects} what="the projects" empty="No projects yet">
          {({ id, name, memberCount, created_at }) => (
            <li key={id}>
              <div className="ruled-list__main">
                <strong>{name}</strong>
                <span className="note">{pluralize(memberCount, "member")}</span>
              </div>
              <span className="note">{formatDate(created_at)}</span>
              <Link to={`/app/projects/${id}/work`} aria-label={`Tasks of ${name}`}>
                Tasks
              </Link>
            </li>
          )}
        </LoadedList>
      </Section>
    </>
  );
}
