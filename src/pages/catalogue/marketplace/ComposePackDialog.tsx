/** Bundles the user's own artifacts into a pack. What was chosen is kept until the pack is saved. */
import { useState } from "react";
import type { PackComposeRequest } from "#common/api/marketplace.ts";
import { asRecord } from "#common/normalise.ts";
import { pluralize } from "#common/text.ts";
import {
  Button,
  Chip,
  Dialog,
  LoadingState,
  Segments,
  TextAreaField,
  TextField,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { useUserMode } from "../../../lib/preferences/userMode.tsx";
import { type ComposeGroup, composePack, listComposable } from "./api.ts";
import { ChipGroup, toggleInList } from "./formParts.tsx";
import { TextBox } from "./TemplatePreview.tsx";

/**
 * Lets the user pick artifacts by group, name the bundle and send it through composePack, first as
 * a trial and then for keeping. Opening the dialog loads one option list per group, and the lists
 * are matched to the groups by position. The form fields live in a draft under one key, while the
 * preview is plain component state. Both requests are built by the same function from the current
 * form and differ only in the save flag. The primary button asks for a preview as long as none is
 * held, and saves once there is one.
 */
const COMPOSE_GROUPS: readonly (readonly [key: ComposeGroup, label: string])[] = [
  ["policies", "Policies"],
  ["guidelines", "Guidelines"],
  ["playbooks", "Playbooks"],
  ["personas", "Personas"],
  ["sources", "Sources"],
  ["themes", "Themes"],
];
const TIERS = [
  { value: "safe", label: "Safe" },
  { value: "caution", label: "Caution" },
  { value: "restricted", label: "Restricted" },
] as const;
/**
 * Caps the chips drawn per group. With 30 loaded options the last 6 get no chip; the cap changes
 * neither the stored ids nor the count in the legend.
 */
const SHOWN_OPTIONS = 24;

/**
 * A group the user never touched has no key in chosen, so readers must fall back to an empty list.
 * Without the casts, tier would be inferred as string and chosen as an object with no groups.
 */
const EMPTY_FORM = {
  name: "",
  description: "",
  persona: "",
  tier: "safe" as PackComposeRequest["safety_tier"],
  chosen: {} as Partial<Record<ComposeGroup, string[]>>,
};

/**
 * Accepts a bare array, or an object that holds the array under items, results or the group's own
 * name, and takes the first of these that is an array. A reply with none of them gives an empty
 * list, which the dialog shows as nothing yet and not as a failure.
 */
function readOptions(reply: unknown, group: ComposeGroup): { id: string; label: string }[] {
  const { items, results, [group]: named } = asRecord(reply);
  return ([reply, items, results, named].find(Array.isArray) ?? []).flatMap((entry) => {
    const { id, slug, name, title } = asRecord(entry);
    // The first non-empty of the three identifies the entry, and an entry with none is dropped.
    // For example, slug a-b with title A B and no name gives the id a-b and the label A B.
    const key = id || slug || name;
    return key ? { id: String(key), label: String(name || title || key) } : [];
  });
}

/** A list that failed to load is undefined. */
const loadOptions = () =>
  Promise.all(
    COMPOSE_GROUPS.map(([group]) =>
      listComposable(group).then(
        (reply) => readOptions(reply, group),
        () => undefined,
      ),
    ),
  );

export interface ComposePackDialogProps {
  open: boolean;
  onClose(): void;
  onSaved(): void;
}

export function ComposePackDialog({ open, onClose, onSaved }: ComposePackDialogProps) {
  const isNovice = useUserMode().level === "novice";
  // Promise.all keeps the order of its input, so options[0] belongs to COMPOSE_GROUPS[0] and so
  // on. A failed group leaves undefined in its own place and does not spoil the others.
  const { data: options } = useLoad(loadOptions, { enabled: open });
  const [form, change, removeSent] = useFormDraft("compose-pack", EMPTY_FORM);
  const [preview, setPreview] = useState<unknown>();
  const [previewing, saving] = [useAction(), useAction()];
  // This return has to come after the hooks, because React needs the same hooks in the same order
  // on each render.
  if (!open) return null;

  const { name, description, persona, tier, chosen } = form;
  // Trims the name and description, turns a blank description into undefined and adds persona only
  // when it is filled in. With persona x and one policy p1, selections holds persona: x and
  // policies: [p1].
  const compose = (save: boolean) =>
    composePack({
      name: name.trim(),
      description: description.trim() || undefined,
      safety_tier: tier,
      selections: { ...(persona && { persona }), ...chosen },
      save,
    });

  function showPreview(): void {
    // The old save error and the old preview go before the request starts. With the preview gone,
    // the primary button asks for a preview again until a new reply arrives.
    saving.clearError();
    setPreview(undefined);
    void previewing.run(async () => {
      const reply = await compose(false);
      // A reply with a draft field is shown as that field alone, any other reply whole.
      setPreview("draft" in reply ? reply.draft : reply);
    }, "Compose failed");
  }

  async function savePack(): Promise<void> {
    // A falsy result ends the save here, so the draft, the preview and the open dialog stay and
    // the error can be shown.
    if (!(await saving.run(() => compose(true), "Save failed"))) return;
    // Hands over the form this closure captured, the same values compose sent, and not what may
    // have been typed while the request ran.
    removeSent(form);
    setPreview(undefined);
    onSaved();
    onClose();
  }

  // The persona adds one to the sum of the group lists: two policies, one theme and a persona make
  // 4. An empty persona adds Number(false), which is 0.
  const count = Object.values(chosen).flat().length + Number(persona !== "");
  const isNameless = name.trim() === "";
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="xl"
      title="Compose a pack"
      foot={
        <>
          <span className="start note">{`${pluralize(count, isNovice ? "item" : "artifact")} selected`}</span>
          <Button disabled={isNameless} onClick={showPreview}>
            Preview
          </Button>
          <Button
            variant="primary"
            disabled={isNameless}
            busy={saving.busy && "Saving…"}
            onClick={preview ? savePack : showPreview}
          >
            Save pack
          </Button>
        </>
      }
    >
      <div className="flow">
        <TextField
          label="Pack name"
          placeholder="e.g. My morning prep"
          value={name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <TextAreaField
          label="Description (optional)"
          rows={2}
          value={description}
          onChange={(event) => change({ description: event.target.value })}
        />
        <TextField
          label="Persona (optional)"
          placeholder="e.g. senior-engineer"
          value={persona}
          onChange={(event) => change({ persona: event.target.value })}
        />
        <Segments
          legend="Safety"
          value={tier}
          options={TIERS}
          onPick={(picked) => change({ tier: picked })}
        />
        {!options && <LoadingState inline label={isNovice ? "Loading…" : "Loading artifacts…"} />}
        {options &&
          COMPOSE_GROUPS.map(([group, label], at) => {
            // An undefined offered means that this group failed to load and shows an error, while
            // an empty array shows the note that there is nothing yet. A click copies chosen and
            // replaces this group's list only, so the other groups keep their ids.
            const [offered, ids] = [options[at], chosen[group] ?? []];
            return (
              <ChipGroup key={group} legend={`${label} (${ids.length} selected)`}>
                {offered?.slice(0, SHOWN_OPTIONS).map((option) => (
                  <Chip
                    key={option.id}
                    checked={ids.includes(option.id)}
                    onClick={() => change({ chosen: { ...chosen, [group]: toggleInList(ids, option.id) } })}
                  >
                    {option.label}
                  </Chip>
                ))}
                {offered?.length === 0 && <p className="note">No {label.toLowerCase()} yet</p>}
                {!offered && <ActionError text={`Could not load your ${label.toLowerCase()}.`} />}
              </ChipGroup>
            );
          })}
        {preview !== undefined && (
          <div>
            <p className="field__label">Preview</p>
            <TextBox label="Preview of the pack" text={JSON.stringify(preview, null, 2)} />
          </div>
        )}
        <ActionError text={previewing.error || saving.error} />
      </div>
    </Dialog>
  );
}
