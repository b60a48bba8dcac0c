/** One project: its brief, and the memories that go along with it. */

import { type FormEvent, useEffect } from "react";
import { pluralize } from "#common/text.ts";
import { Button, Notice, TextAreaField, TextField } from "#ui/index.ts";
import { countPinned, OWN_PROJECT_WORK_NOTE } from "../../app/projects.ts";
import { openProjectWork } from "../../app/routes.ts";
import { type Project, projectsBridge } from "../../lib/bridge/index.ts";
import { formatCount } from "../../lib/format.ts";
import { confirmed } from "../../lib/questions.ts";
import { useKept } from "../../lib/useKept.ts";
import { DesktopPlaneBadge } from "../../planes/DesktopPlaneBadge.tsx";
import { OWN_PROJECT_FACTS } from "../../planes/planes.ts";
import { ContextPreview } from "./ContextPreview.tsx";
import type { Brief } from "./NewProject.tsx";

/**
 * Shows one project and lets its title, instructions and pins be changed. Unsaved text is held in
 * `typed`, apart from the stored project: the fields show what was typed and fall back to what is
 * stored. Whenever a new `project` object comes in, an effect drops the typed values that now
 * equal the stored ones. Saving, deleting, pinning and activating hand their bridge call to
 * `onChange`, which reloads the projects afterwards, and that reload closes the circle.
 */
interface ProjectPageInput {
  project: Project;
  revision: number;
  /** A change is under way, or none can be made. */
  locked: boolean;
  /**
   * Closes the text fields, while `locked` closes the buttons, so typing can go on during a change
   * that is under way.
   */
  stale: boolean;
  /** Makes the change and reloads the projects; answers whether both worked. */
  onChange(work: () => Promise<unknown>): Promise<boolean>;
  /**
   * Called once the removal has succeeded, inside the work given to `onChange` and so before its
   * reload.
   */
  onDeleted(): void;
}

/**
 * A field that is undefined was not typed in; an empty string means that somebody cleared it.
 * `over` belongs to `systemPrompt` alone, so a title that was changed elsewhere gives no warning.
 */
interface Typed extends Partial<Brief> {
  /** The instructions as they were stored when the typing began. */
  over?: string | undefined;
}

/** A saved text stays typed until the projects are read again; before that, only the old one is at hand. */
const notStored = ({ title, systemPrompt, over }: Typed, stored: Brief): Typed => ({
  ...(title !== undefined && title !== stored.title && { title }),
  ...(systemPrompt !== undefined && systemPrompt !== stored.systemPrompt && { systemPrompt, over }),
});

export function ProjectPage({ project, revision, locked, stale, onChange, onDeleted }: ProjectPageInput) {
  // Only what was typed and not saved yet, so that a reload brings news and takes nothing away.
  const [typed, setTyped] = useKept<Typed>(`project ${project.id}`, {});
  // With `||` instead of `??`, a cleared field would jump back to the stored title.
  const title = typed.title ?? project.title;
  const systemPrompt = typed.systemPrompt ?? project.systemPrompt;
  const dirty = title !== project.title || systemPrompt !== project.systemPrompt;
  // If typing began over "A" and the store now holds "B", the warning appears; if it still holds
  // "A", there is none. While a save is under way `over` is already the new text and `project`
  // still the old one, which would look like a foreign change, hence `!locked`. A saved title can
  // leave `over` set with no typed instructions, hence the last condition.
  const wasChangedElsewhere =
    !locked &&
    typed.over !== undefined &&
    typed.over !== project.systemPrompt &&
    typed.systemPrompt !== undefined;
  // Without this, a saved text would count as typed for good and hide later changes from
  // elsewhere. `notStored` returns a new object each time, so `project` has to keep its identity
  // between two reads.
  useEffect(() => setTyped((now) => notStored(now, project)), [project, setTyped]);

  const save = (event: FormEvent) => {
    event.preventDefault();
    // A title of blanks alone sends nothing, and what was typed stays.
    if (!title.trim()) return;
    // Keeps just the fields that differ, so a new name does not send old instructions along. With
    // "Library" stored, a typed "Library " is trimmed and drops out. Instructions keep their
    // blanks.
    const unsaved = notStored({ ...typed, title: title.trim() }, project);
    // The trimmed title goes back into `typed`, because the effect compares exactly and would
    // never drop "Annex " once "Annex" is stored.
    setTyped(unsaved);
    // `over` is bookkeeping of this page and is not part of the update.
    const { over: _, ...changes } = unsaved;
    void onChange(async () => {
      await projectsBridge.update({ id: project.id, ...changes });
      // Skipped when the update is refused, so the old base remains and the reload can bring up
      // the warning. After a success the base is the text that was sent: whoever typed on from "A
      // b" to "A bc" meanwhile is not warned about their own "A b".
      setTyped((now) => ({ ...now, over: systemPrompt }));
    });
  };

  const remove = async () => {
    const loss = project.synced
      ? " Its own memory and tasks go with it, also for everybody who shares it. So do its sources, but those in a team's project stay with whoever added them, in a project of their own."
      : "";
    const question = `Permanently delete “${project.title}”? Conversations will remain in Memory. Other chats no longer draw on them.${loss}`;
    if (await confirmed(question, "Delete"))
      void onChange(() => projectsBridge.remove(project.id).then(onDeleted));
  };

  // `included` is the state before the click, so true takes the pin away. With pins a and b,
  // `pin("b", true)` sends [a] and `pin("c", false)` sends [a, b, c].
  const pin = (memoryId: string, included: boolean) => {
    const pinned = new Set(project.memoryScopeIds);
    if (included) pinned.delete(memoryId);
    else pinned.add(memoryId);
    // The list is sent whole, but without title or instructions, so unsaved text is neither stored
    // nor lost by pinning.
    void onChange(() => projectsBridge.update({ id: project.id, memoryScopeIds: [...pinned] }));
  };

  // The first keystroke in the instructions sets `over`, and later ones keep it. “Use the other
  // text” clears both `systemPrompt` and `over`, so the field shows the stored text again and the
  // next keystroke takes that as its base.
  return (
    <article className="browser__page project-page">
      <header className="record-head">
        <div className="row note">
          {project.active ? "Active project" : "Project dossier"}
          <DesktopPlaneBadge
            plane={project.synced ? "cloud" : "private-device"}
            facts={project.synced ? undefined : OWN_PROJECT_FACTS}
          />
        </div>
        <h2 className="title">{project.title}</h2>
        <p className="note">
          {pluralize(project.referenceFileCount, "reference")} ·{" "}
          {pluralize(project.connectorCount, "connector")} ·{" "}
          {pluralize(countPinned(project), "memory", "memories")}
        </p>
        {!project.synced && <p className="note">Work needs an account. {OWN_PROJECT_WORK_NOTE}</p>}
        <div className="record-head__actions">
          {project.synced && (
            <Button small onClick={() => openProjectWork(project.id)}>
              Tasks
            </Button>
          )}
          {!project.active && (
            <Button
              small
              disabled={locked}
              onClick={() => void onChange(() => projectsBridge.activate(project.id))}
            >
              Make active
            </Button>
          )}
          <Button variant="quiet" small disabled={locked} onClick={remove}>
            Delete
          </Button>
        </div>
      </header>

      <form className="stack" onSubmit={save}>
        <TextField
          label="Project name"
          maxLength={200}
          face="hand"
          disabled={stale}
          value={title}
          onChange={(event) => setTyped({ ...typed, title: event.target.value })}
        />
        <TextAreaField
          label="Instructions"
          rows={8}
          maxLength={32_000}
          placeholder="What should every model know before answering?"
          disabled={stale}
          value={systemPrompt}
          onChange={(event) =>
            setTyped({ ...typed, systemPrompt: event.target.value, over: typed.over ?? project.systemPrompt })
          }
        />
        {wasChangedElsewhere && (
          <Notice
            kind="warning"
            role="alert"
            title="These instructions were changed elsewhere since you began."
            action={
              <Button small onClick={() => setTyped({ ...typed, systemPrompt: undefined, over: undefined })}>
                Use the other text
              </Button>
            }
          >
            “Save brief” puts yours in the place of this text:
            <blockquote className="project-brief__other">{project.systemPrompt || "(empty)"}</blockquote>
          </Notice>
        )}
        <div className="project-brief__foot">
          <span className="note">{formatCount(systemPrompt.length)} / 32,000 characters</span>
          <Button type="submit" variant="primary" disabled={locked || !dirty}>
            Save brief
          </Button>
        </div>
      </form>

      <ContextPreview projectId={project.id} revision={revision} locked={locked} onPin={pin} />
    </article>
  );
}
