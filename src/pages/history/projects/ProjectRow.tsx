/** One project: its title, the instructions that it gives to models, and the ways to open, activate, rename and delete it. */
import { Check, Folder, Pencil, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import { Badge, IconButton, InlineConfirm, isComposingKey, SvgIcon, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { readDraft } from "../../../lib/drafts/draftStore.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { type Project, projectsStore, readersOf } from "../../../lib/stores/projects.ts";

/**
 * `ProjectRow` looks under this key to decide whether to open the editor, and `ProjectTitleEditor`
 * writes under it, so both must build it here. The id keeps the drafts of different rows apart.
 */
const nameOfDraft = ({ id }: Project) => `project-title:${id}`;

function ProjectTitleEditor({ project, onDone }: { project: Project; onDone(): void }) {
  const [title, setTitle] = useDraft<string>(nameOfDraft(project), project.title);
  const { busy, error, run } = useAction();
  const field = useRef<HTMLInputElement>(null);
  /** Closing or disabling the field takes its focus, which must not save a second time. */
  const ended = useRef(false);
  // Selects the whole title once, on mount, so that typing replaces it. Run after each change, it
  // would select what was just typed, and the next key would overwrite that.
  useEffect(() => field.current?.select(), []);

  // Every way out of the field comes through here: Enter and leaving the field save, Escape
  // discards.
  async function end(save: boolean) {
    if (ended.current) return;
    // Set before the first await, and in a ref, since state would change only with the next
    // render. On Enter, `run` makes the field busy and so disabled; the blur that this may cause
    // calls `end(true)` again and stops at the check above.
    ended.current = true;
    const next = title.trim();
    const rename = () => projectsStore.getState().rename(project.id, next);
    // The order matters: `run` is reached only when there is something to save. With the title
    // "Work", typing " Work " trims to the same name and closes without a request, and a blank
    // field counts as giving up.
    if (!save || !next || next === project.title || (await run(rename, "Rename failed"))) {
      // Must be undefined, not an empty string: `ProjectRow` opens the editor for any draft that
      // is not undefined, so a leftover would bring it back the next time the row mounts.
      setTitle(undefined);
      return onDone();
    }
    // The rename failed: the field stays with the typed name and the error, and Enter, Escape or
    // leaving the field must work again.
    ended.current = false;
  }

  return (
    <>
      <input
        ref={field}
        className="input"
        aria-label="Rename project"
        // biome-ignore lint/a11y/noAutofocus: the field appears because the user asked to type here
        autoFocus
        maxLength={200}
        value={title}
        disabled={busy}
        onChange={({ target }) => setTitle(target.value)}
        onBlur={() => end(true)}
        onKeyDown={(event) => {
          const { key } = event;
          // Keys that belong to an input method's composition are left alone: there, Enter accepts
          // the suggested characters and must not save a half-written title.
          if ((key === "Enter" || key === "Escape") && !isComposingKey(event)) void end(key === "Enter");
        }}
      />
      <ActionError text={error} />
    </>
  );
}

/** Of a team's project, a colleague may have written them, or somebody who has left since. */
function ProjectInstructions({ project }: { project: Project }) {
  // Kept apart from the row's `deletion`, so a failed removal is told inside these details and not
  // under the whole row.
  const removal = useAction();
  return (
    <details className="note">
      <summary>Instructions for every answer in this project</summary>
      <p className="project-row__instructions">{project.system_prompt}</p>
      {project.may_write !== false && (
        <InlineConfirm
          aria-description={project.title}
          question={project.team_id && "They go for everybody in its team."}
          confirmLabel="Remove"
          onConfirm={() =>
            removal.run(() => projectsStore.getState().removeInstructions(project), "Remove failed")
          }
        >
          Remove instructions
        </InlineConfirm>
      )}
      <ActionError text={removal.error} />
    </details>
  );
}

export function ProjectRow({
  project,
  active,
  deletable,
  onDeleted,
}: {
  project: Project;
  active: boolean;
  /**
   * Permits deletion only together with the project's own `may_delete`: the button is missing if
   * either says no.
   */
  deletable: boolean;
  onDeleted(): void;
}) {
  // A name that was typed and not saved, for example before a reload, is shown again.
  const [renaming, setRenaming] = useState(readDraft(nameOfDraft(project)) !== undefined);
  const deletion = useAction();
  // Taken without subscribing, as only the actions are needed. A changed title or permission
  // reaches the row through its `project` prop, so the parent has to render it again.
  const { activate, remove } = projectsStore.getState();
  // Only an explicit false forbids; a project that lacks the field counts as writable.
  // `ProjectInstructions` tests the same way, and so does the delete button with `may_delete`.
  const mayWrite = project.may_write !== false;

  // For an inactive row `aria-current` becomes undefined, which leaves the attribute out. The
  // buttons and links read the same in every row, so each carries the project's title as its
  // description.
  return (
    <li className="project-row" aria-current={active || undefined}>
      <SvgIcon of={Folder} small />
      <div className="ruled-list__main">
        {renaming ? (
          <ProjectTitleEditor project={project} onDone={() => setRenaming(false)} />
        ) : (
          <p className="row">
            <span className="named">{project.title}</span>
            {active && <Badge>Active</Badge>}
          </p>
        )}
        {project.team_name && <p className="note">{readersOf(project)}</p>}
        {project.system_prompt && <ProjectInstructions project={project} />}
      </div>
      <div className="project-row__actions">
        {!active && (
          <IconButton
            label="Set as active"
            title="Set as active"
            aria-description={project.title}
            icon={Check}
            onClick={() => activate(project.id)}
          />
        )}
        <Link
          className="button button--quiet button--s"
          aria-description={project.title}
          to={`/app/chats?tesk_project_id=${encodeURIComponent(project.id)}`}
        >
          Chats
        </Link>
        <Link
          className="button button--quiet button--s"
          aria-description={project.title}
          to={`/app/projects/${encodeURIComponent(project.id)}/work`}
        >
          Tasks
        </Link>
        {mayWrite && (
          <IconButton
            label="Rename"
            title="Rename"
            aria-description={project.title}
            icon={Pencil}
            onClick={() => setRenaming(true)}
          />
        )}
        {deletable && project.may_delete !== false && (
          <InlineConfirm
            className="button--icon"
            aria-label="Delete"
            title="Delete"
            aria-description={project.title}
            question={`${
              project.team_id
                ? "It goes for everybody in its team, with its memory and tasks. Sources stay with whoever added them, in a project of their own."
                : "It goes from all your computers, with its memory, sources and tasks."
            } Its chats stay in History, but other chats no longer draw on them.`}
            confirmLabel="Delete"
            busyLabel="…"
            onConfirm={() => deletion.run(() => remove(project.id).then(onDeleted), "Delete failed")}
          >
            <SvgIcon of={Trash2} small />
          </InlineConfirm>
        )}
      </div>
      <ActionError text={deletion.error} />
    </li>
  );
}
