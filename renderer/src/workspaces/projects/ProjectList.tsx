/** Every project, and which of them is active. */
import { useContext } from "react";
import { pluralize } from "#common/text.ts";
import { Mark, PickRow, Skeleton, StatusDot } from "#ui/index.ts";
import { countPinned, describeListEnd, type ProjectState, readersOf } from "../../app/projects.ts";
import { LocalOnly } from "../../app/shellState.ts";
import type { Project } from "../../lib/bridge/index.ts";

interface ProjectListInput {
  projectState: ProjectState;
  /**
   * The row marked as current. It is independent of `project.active`, so one project can be picked
   * while another is shown as active.
   */
  selected: string | undefined;
  onPick(id: string): void;
}

/**
 * Projects already at hand stay listed during loading and after a failure. The heading gives a
 * number unless the list is empty while loading or failed, so that "0 projects" is not claimed
 * before an answer is there. An active project counts as active everywhere only if it is synced
 * and `localOnly` is off; either one failing makes it "Active on this computer".
 */
export function ProjectList({ projectState, selected, onPick }: ProjectListInput) {
  const { projects, source, loading, error } = projectState;
  // While it is on, a project is chosen for this computer alone.
  const localOnly = useContext(LocalOnly);
  const listEnd = describeListEnd(projects);
  return (
    <section className="browser__list projects-list" aria-label="Projects">
      <header className="browser__list-head">
        <span>
          {(error || loading) && projects.length === 0 ? "Projects" : pluralize(projects.length, "project")}
        </span>
        {!error && !loading && <span>{source === "cache" ? "Cached" : "Synchronized"}</span>}
      </header>
      {loading && (
        <div className="browser__empty">
          <Skeleton label="Loading projects…" />
        </div>
      )}
      {error && projects.length === 0 && <p className="browser__empty">Your projects could not be loaded.</p>}
      {!loading && !error && projects.length === 0 && (
        <div className="browser__empty">
          <strong>No projects yet</strong>
          <p>Create one to carry the same context between models and tools.</p>
        </div>
      )}
      {projects.map((project) => (
        <PickRow
          key={project.id}
          start={<Mark of={project.title} letters={2} mine={project.active} />}
          title={project.title}
          line={readersOf(project) ?? `${countPinned(project)} pinned · ${routing(project)}`}
          note={
            project.active ? (
              <span className="project-active">
                <StatusDot /> {project.synced && !localOnly ? "Active everywhere" : "Active on this computer"}
              </span>
            ) : (
              formatProjectUpdated(project.updatedAt)
            )
          }
          current={project.id === selected}
          onPick={() => onPick(project.id)}
        />
      ))}
      {listEnd && <p className="browser__empty">{listEnd}</p>}
    </section>
  );
}

/**
 * An empty list joins to an empty string, which is falsy and so gives way to the fallback wording.
 * Two vendors "a" and "b" read "a, b".
 */
const routing = ({ preferredVendors }: Project) => preferredVendors.join(", ") || "automatic routing";

/**
 * Tells a missing time from an unreadable one. Undefined or an empty text means not synchronized,
 * while a text such as "abc" makes a date whose time is NaN and gets a vague wording, as it would
 * otherwise be printed as "Invalid Date".
 */
export function formatProjectUpdated(updatedAt: string | undefined): string {
  if (!updatedAt) return "Not synchronized yet";
  const time = new Date(updatedAt);
  if (Number.isNaN(time.getTime())) return "Recently updated";
  // With no locale given, the language and time zone of the computer decide, so tests should not
  // expect one fixed text.
  return time.toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}
