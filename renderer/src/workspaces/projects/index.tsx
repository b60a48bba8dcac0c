/** Projects: a brief and pinned memories that every model is given, whichever of them answers. */
import { Diamond } from "lucide-react";
import { useState } from "react";
import {
  AlertLine,
  announce,
  Button,
  Notice,
  PaneEmptyState,
  StatusLine,
  SvgIcon,
  useAction,
} from "#ui/index.ts";
import type { ProjectsWorkspaceInput } from "../../app/workspaceInputs.ts";
import { type Project, projectsBridge } from "../../lib/bridge/index.ts";
import { WEB_APP } from "../../lib/publicSites.ts";
import { useKept } from "../../lib/useKept.ts";
import { EMPTY_BRIEF, NewProject } from "./NewProject.tsx";
import { ProjectList } from "./ProjectList.tsx";
import { ProjectPage } from "./ProjectPage.tsx";
import "./projects.css";

/**
 * Lets somebody pick, create and change projects, and holds what the list, the page and the form
 * for a new project share. Changes go through a single `useAction`, so one `busy` locks the page
 * and one `error` line reports failures. A change is followed by `onChanged`, which brings the new
 * `projectState` that the selection is then worked out from.
 */
export default function ProjectsWorkspace({ projectState, onChanged }: ProjectsWorkspaceInput) {
  const { projects, stale } = projectState;
  const [picked, setPicked] = useState<string>();
  const [creating, setCreating] = useState(false);
  // The whole project is kept, since after the reload it is gone from `projects` while the notice
  // still needs its title and id.
  const [deleted, setDeleted] = useState<Project>();
  // Separate from `creating`, so “Cancel” hides the form and leaves the brief as it was typed.
  const [brief, setBrief] = useKept("new project", EMPTY_BRIEF);
  const { busy, error, clearError, run } = useAction();

  // The picked project wins, then the active one, then the first. If the picked one was deleted
  // its id matches nothing and the next rule applies; with no projects the result is undefined and
  // the empty state is shown.
  const selected =
    projects.find(({ id }) => id === picked) ?? projects.find(({ active }) => active) ?? projects[0];
  // Once shown it stays, also when another project becomes the active one.
  if (selected && selected.id !== picked) setPicked(selected.id);

  const change = (work: () => Promise<unknown>) =>
    run(async () => {
      try {
        // Has to be awaited: otherwise the reload would start before the change is done, and a
        // refusal would not reach `run`.
        await work();
      } finally {
        // Also after a refusal, which may come from a change that was made elsewhere.
        await onChanged();
      }
    });

  // A refusal from the bridge skips the steps after it, so the form stays open with its text.
  const create = () =>
    void run(async () => {
      const { id } = await projectsBridge.create({
        title: brief.title.trim(),
        systemPrompt: brief.systemPrompt.trim(),
        memoryScopeIds: [],
        preferredVendors: [],
      });
      setBrief(EMPTY_BRIEF);
      setCreating(false);
      // Has to come before `setPicked`. Until the reload has brought the new project, its id
      // matches nothing, so the selection would fall back to another project and the check above
      // would overwrite the new id with that one.
      await onChanged();
      setPicked(id);
    });

  // The key gives each project a `ProjectPage` of its own, so no state passes from one to the
  // next. `onDeleted` still holds the project as it was rendered, also when the reload has removed
  // it.
  return (
    <section className="projects-workspace" aria-label="Project context workspace">
      <header className="workspace-head projects-hero">
        <p className="workspace-head__line">
          Projects carry instructions and selected memories across every connected AI vendor.
        </p>
        <Button small disabled={stale} aria-expanded={creating} onClick={() => setCreating(!creating)}>
          {creating ? "Cancel" : "New project"}
        </Button>
      </header>
      <div className="projects-news">
        {stale && (
          <Notice kind="warning" role="status" title="Offline read-only mode">
            Showing the last synchronized project cache. Reconnect to make changes.
          </Notice>
        )}
        {projectState.error && <AlertLine>{projectState.error}</AlertLine>}
        {error && <AlertLine onDismiss={clearError}>{error}</AlertLine>}
        {/* Without its id, nothing else tells which conversations were the project's. */}
        {deleted && (
          <StatusLine onDismiss={() => setDeleted(undefined)}>
            “{deleted.title}” is deleted. Its conversations are still in your account:{" "}
            <a
              href={`${WEB_APP}/app/chats?tesk_project_id=${encodeURIComponent(deleted.id)}`}
              target="_blank"
              rel="noreferrer"
            >
              look through them or delete them
            </a>
          </StatusLine>
        )}
        {creating && <NewProject brief={brief} busy={busy} onType={setBrief} onCreate={create} />}
      </div>
      <div className="browser">
        <ProjectList projectState={projectState} selected={selected?.id} onPick={setPicked} />
        {selected ? (
          <ProjectPage
            key={selected.id}
            project={selected}
            revision={projectState.revision}
            locked={busy || stale}
            stale={stale}
            onChange={change}
            onDeleted={() =>
              selected.synced ? setDeleted(selected) : announce(`Deleted: ${selected.title}`)
            }
          />
        ) : (
          <PaneEmptyState icon={<SvgIcon of={Diamond} />} text="Select a project or create one." />
        )}
      </div>
    </section>
  );
}
