/** The profiles page: the account's personas. It shows which one is active; the chat switches. */
import { useEffect, useState } from "react";
import type { Persona } from "#common/api/personas.ts";
import { Button, CardHeader, cx, LoadingState, useAction, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageHeader } from "../../components/PageHeader.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { DEFAULT_PERSONA_ID, personaStore } from "../../lib/stores/personas.ts";
import {
  activatePersona,
  addPersona,
  deletePersona,
  listPersonas,
  setAvatar,
  updatePersona,
} from "./personas/api.ts";
import { PersonaCard } from "./personas/PersonaCard.tsx";
import { type PersonaChange, PersonaFormDialog } from "./personas/PersonaFormDialog.tsx";
import { listPlaybooks } from "./playbooks/api.ts";
import { describeUses } from "./playbooks/uses.ts";
import "../../components/PageIntro.css";
import "./personas/personas.css";

const CONFIRM_MS = 5_000;

export default function PersonasSettings() {
  const [list, playbooks] = [useLoad(listPersonas), useLoad(listPlaybooks)];
  const using = useAction();
  const [dialog, setDialog] = useState<{ persona?: Persona }>();
  const [confirmingId, setConfirmingId] = useState<string>();
  const [deletingIds, setDeletingIds] = useState<readonly string[]>([]);
  const usesOf = (id: string) => describeUses({ id, kind: "persona" }, playbooks.data);
  /** It names playbooks, which takes longer to read: such a question waits for its answer. */
  const isLongQuestion = confirmingId !== undefined && usesOf(confirmingId) !== "";

  useEffect(() => {
    if (confirmingId === undefined || isLongQuestion) return;
    const timer = setTimeout(() => setConfirmingId(undefined), CONFIRM_MS);
    return () => clearTimeout(timer);
  }, [confirmingId, isLongQuestion]);

  function changeList(change: (personas: Persona[]) => Persona[]): void {
    list.setData((shown) => ({ ...shown, personas: change(shown.personas) }));
    // The chat's switcher would go on naming a profile that is renamed or gone.
    void personaStore.getState().hydrate();
  }
  const merge = (id: string, fields: Partial<Persona>) =>
    changeList((personas) => personas.map((one) => (one.id === id ? { ...one, ...fields } : one)));

  async function save({ base, ...fields }: PersonaChange): Promise<void> {
    if (dialog?.persona) {
      await updatePersona(dialog.persona.id, { ...fields, base });
      merge(dialog.persona.id, {
        ...(fields.name !== undefined && { name: fields.name.trim() }),
        ...(fields.description !== undefined && { description: fields.description.trim() || null }),
      });
    } else {
      const added = await addPersona({ name: "", ...fields });
      changeList((personas) => [...personas, added]);
    }
  }

  async function use(id: string): Promise<void> {
    const { active_id } = await activatePersona(id);
    list.setData((shown) => ({ ...shown, active_id }));
    void personaStore.getState().hydrate();
  }

  async function remove(id: string): Promise<void> {
    setDeletingIds((ids) => [...ids, id]);
    await deletePersona(id).then(
      () => changeList((personas) => personas.filter((one) => one.id !== id)),
      // The card stays, and its buttons come back.
      () => {},
    );
    setDeletingIds((ids) => ids.filter((one) => one !== id));
  }

  const personas = list.data?.personas ?? [];
  const custom = personas.filter(({ is_system }) => !is_system);
  const activeId = personas.find(({ id }) => id === list.data?.active_id)?.id ?? DEFAULT_PERSONA_ID;
  const newButton = <Button onClick={() => setDialog({})}>+ New persona</Button>;
  const cardsOf = (shown: Persona[]) => (
    <ul className="flow">
      {shown.map((persona) => (
        <PersonaCard
          key={persona.id}
          persona={persona}
          isActive={persona.id === activeId}
          canEdit={!persona.is_system}
          uses={usesOf(persona.id)}
          deleting={deletingIds.includes(persona.id)}
          confirmingDelete={confirmingId === persona.id}
          onRequestDelete={() => setConfirmingId(persona.id)}
          onCancelDelete={() => setConfirmingId(undefined)}
          onConfirmDelete={() => void remove(persona.id)}
          onEdit={() => setDialog({ persona })}
          onUse={() => using.run(() => use(persona.id))}
          onAvatarChange={async (ref) => {
            await Promise.allSettled([setAvatar(persona.id, ref)]);
            merge(persona.id, { avatar_ref: ref });
          }}
        />
      ))}
    </ul>
  );

  return (
    <div className={cx("flow", !useEmbeddedPage() && "page")}>
      <PageHeader title="Personas" stats={[{ label: "Custom", value: list.data && custom.length }]} />
      <QueryError
        error={list.error && { message: list.error.message || "Failed to load personas" }}
        onRetry={list.reload}
      />
      <QueryError error={using.error ? { message: using.error } : undefined} />
      {list.loading && !list.data && <LoadingState />}
      {list.data && (
        <>
          <div>
            <CardHeader level={2} title="Built-in" />
            {cardsOf(personas.filter(({ is_system }) => is_system))}
          </div>
          <div>
            <CardHeader level={2} title="Custom" actions={newButton} />
            {custom.length > 0 ? (
              cardsOf(custom)
            ) : (
              <div className="persona-empty">
                <EmptyPanel
                  title="No custom personas yet"
                  text="Create a persona with a specific tone and set of guidelines — then switch to it here at any time."
                >
                  {newButton}
                </EmptyPanel>
              </div>
            )}
          </div>
        </>
      )}
      {dialog && (
        <PersonaFormDialog
          mode={dialog.persona ? "edit" : "create"}
          persona={dialog.persona}
          onSave={save}
          onClose={() => setDialog(undefined)}
        />
      )}
    </div>
  );
}
