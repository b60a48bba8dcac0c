/** The form that puts a piece of work into the library, or changes one that is there. */
import { type FormEvent, useId, useState } from "react";
import { csvToList } from "#common/text.ts";
import {
  Button,
  Checkbox,
  Dialog,
  Field,
  Notice,
  Select,
  TextAreaField,
  TextField,
  useAction,
} from "#ui/index.ts";
import { Answer } from "../../lib/Answer.tsx";
import { artifactsBridge } from "../../lib/bridge/index.ts";
import { isTextKept } from "../../lib/keptTexts.ts";
import { useKept } from "../../lib/useKept.ts";
import { ARTIFACT_KINDS, type Artifact, type ArtifactForm, slugifyArtifactName } from "./artifacts.ts";
import "./library.css";

/**
 * Shows an artifact's fields in a dialog and sends them to be created or updated. In every render
 * the values are worked out from `initial` with the typed text laid over it. The typed part is
 * held by `useKept` under a name chosen at the start, and each change writes the whole form there.
 * Saving and discarding both empty it, and as long as it is empty the dialog closes without a
 * question.
 */
export interface ArtifactDialogInput {
  initial?: Partial<ArtifactForm>;
  /**
   * "edit" locks kind, slug and version, and sends an update instead of a creation.
   */
  mode?: "create" | "edit";
  /** Of the account's artifact that is edited. */
  revision?: string | undefined;
  /**
   * Called when the dialog is left without saving. After a save only `onSaved` is called, so the
   * caller has to close the dialog there.
   */
  onClose(): void;
  onSaved(artifact: Artifact): void;
}

// Hyphens are escaped, because the browser reads these as sets of its strictest kind.
const SLUG = "[a-z0-9]+(?:[\\-:][a-z0-9]+)*";
/**
 * "1.0.0" and "1.2.0-beta.1" pass, "1.0" does not. The browser holds a pattern against the whole
 * value, so it needs no anchors.
 */
const VERSION = "[0-9]+\\.[0-9]+\\.[0-9]+(?:-[a-z0-9.\\-]+)?";

/** All that stood in the form after its last change, with the revision over which the changes began. */
type Typed = Partial<
  Omit<ArtifactForm, "slug" | "tags"> & {
    /**
     * Undefined means that no slug has been chosen yet, which differs from one that was emptied by
     * hand.
     */
    slug: string | undefined;
    /**
     * The raw text, not the list: split and joined at each key, a comma just typed could vanish
     * again.
     */
    tags: string;
    revision: string | undefined;
  }
>;
/**
 * It must stay without keys, since their number tells whether anything was typed.
 */
const NOTHING_TYPED: Typed = {};

const NEW_ARTIFACTS = Array.from({ length: 9 }, (_, at) => `new artifact ${at + 1}`);

/** Under which name the window keeps what is typed. An empty form takes up the oldest text that was not saved. */
function chooseKeptName({ slug, version, content }: Partial<ArtifactForm>): string {
  // The version is part of the name, so changes to two versions of one artifact are kept apart.
  if (slug !== undefined) return `artifact ${slug} ${version}`;
  // Without given content, this finds the first name that has a kept text, and so brings that text
  // back. With given content it finds the first name that has none, so that no older text is laid
  // over what was given. If no name fits, it is the first.
  return NEW_ARTIFACTS.find((name) => isTextKept(name) === (content === undefined)) ?? "new artifact 1";
}

export default function ArtifactDialog({
  initial = {},
  mode = "create",
  revision,
  onClose,
  onSaved,
}: ArtifactDialogInput) {
  // Ties the submit button in the dialog's foot to the form, which it stands outside of.
  const form = useId();
  const { busy, error, run } = useAction();
  // Chosen once. Typing itself changes which names have a kept text, so choosing in each render
  // could switch to another name in the middle of a word.
  const [keptAs] = useState(() => chooseKeptName(initial));
  const [typed, setTyped] = useKept<Typed>(keptAs, NOTHING_TYPED);
  // Counts keys, not differences: a text typed and then taken back still counts as touched.
  const touched = Object.keys(typed).length > 0;
  // Later entries win, so the typed revision outranks the one passed in. A save thus names the
  // revision over which the changes began, even if the caller has a newer one by then.
  const { slug, ...given } = { ...initial, revision, ...typed };
  const name = given.name ?? "";
  // The given list is turned into text only until the first change; from then on the typed text is
  // shown as it is.
  const tags = typed.tags ?? (initial.tags ?? []).join(", ");
  // The name yields the slug only while `slug` is undefined. One that was cleared by hand is an
  // empty text, stays empty, and is stopped by `required`.
  const fields = {
    kind: given.kind ?? "prompt",
    name,
    slug: slug ?? slugifyArtifactName(name),
    version: given.version ?? "1.0.0",
    description: given.description ?? "",
    content: given.content ?? "",
    status: given.status ?? "published",
  };
  const [asking, setAsking] = useState(false);
  const editing = mode === "edit";

  // The slug follows the name until it is chosen.
  const change = (changes: Typed) =>
    setTyped({ ...fields, slug, tags, revision: given.revision, ...changes });
  // Emptied before closing, or the same text would come back the next time the dialog opens.
  const discard = () => {
    setTyped(NOTHING_TYPED);
    onClose();
  };

  // The submit button makes the browser check `required` and the patterns before this runs, so
  // there are no checks here. Disabled fields are left out of a browser's form data, but what is
  // sent is built from `fields` and has them all.
  const save = (event: FormEvent) => {
    event.preventDefault();
    void run(async () => {
      const artifact = {
        ...fields,
        ...(given.revision && { revision: given.revision }),
        tags: csvToList(tags),
      };
      const saved = await (editing ? artifactsBridge.update(artifact) : artifactsBridge.create(artifact));
      // Reached only once the bridge has answered. A failure leaves `run` before this line, so
      // what was typed stays in the form for another try.
      setTyped(NOTHING_TYPED);
      onSaved(saved.artifact);
    });
  };

  // While `asking` is set, the question takes the place of the foot's buttons, with the focus on
  // "Keep editing", so that Enter does not discard. "Cancel" discards without asking, being a
  // choice and not a slip.
  return (
    <Dialog
      open
      // A slip of the pointer or of a key must not throw away what was written.
      onOpenChange={touched ? () => setAsking(true) : onClose}
      closesOutside={!touched}
      size="xl"
      title="Fold this work into your library."
      closeLabel="Close"
      foot={
        asking ? (
          <>
            <p className="start" role="alert">
              Discard what you typed?
            </p>
            <Button key="keep" autoFocus onClick={() => setAsking(false)}>
              Keep editing
            </Button>
            <Button key="discard" variant="danger" onClick={discard}>
              Discard
            </Button>
          </>
        ) : (
          <>
            <Button onClick={discard}>Cancel</Button>
            <Button type="submit" form={form} variant="primary" busy={busy && "Saving…"}>
              {editing ? "Save changes" : "Add to library"}
            </Button>
          </>
        )
      }
    >
      {/* The texts rest during a save: the dialog closes with its end, and would take along what was typed meanwhile. */}
      <form id={form} className="artifact-form" onSubmit={save}>
        <Field label="Kind">
          <Select
            value={fields.kind}
            options={ARTIFACT_KINDS.map((kind) => [kind, kind] as const)}
            disabled={editing}
            onPick={(kind) => change({ kind })}
          />
        </Field>
        <TextField
          fieldClassName="artifact-form__broad"
          label="Name"
          placeholder="Rigorous code review"
          required
          maxLength={160}
          readOnly={busy}
          value={fields.name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <TextField
          fieldClassName="artifact-form__broad"
          label="Slug"
          face="code"
          required
          maxLength={120}
          pattern={SLUG}
          title="Small letters and digits, parted by hyphens or colons"
          disabled={editing}
          value={fields.slug}
          onChange={(event) => change({ slug: event.target.value })}
        />
        <TextField
          label="Version"
          face="code"
          required
          maxLength={32}
          pattern={VERSION}
          title="Three numbers, such as 1.0.0"
          disabled={editing}
          value={fields.version}
          onChange={(event) => change({ version: event.target.value })}
        />
        <TextField
          fieldClassName="artifact-form__wide"
          label="Description"
          placeholder="When and why to use this"
          maxLength={1000}
          readOnly={busy}
          value={fields.description}
          onChange={(event) => change({ description: event.target.value })}
        />
        <TextField
          fieldClassName="artifact-form__wide"
          label={
            <>
              Tags <i>comma separated</i>
            </>
          }
          placeholder="engineering, review, security"
          readOnly={busy}
          value={tags}
          onChange={(event) => change({ tags: event.target.value })}
        />
        <TextAreaField
          fieldClassName="artifact-form__wide"
          label="Reusable content"
          placeholder="Write the prompt, behavior, or playbook instructions…"
          required
          rows={6}
          maxLength={100_000}
          readOnly={busy}
          value={fields.content}
          onChange={(event) => change({ content: event.target.value })}
        />
        <Checkbox
          checked={fields.status === "draft"}
          onChange={(event) => change({ status: event.target.checked ? "draft" : "published" })}
        >
          Keep as draft
        </Checkbox>
        {!editing && (
          <p className="artifact-form__broad note">
            While you are signed in and Local only is off, it is saved to your account, also from a private
            chat.
          </p>
        )}
        {error && (
          <div className="artifact-form__wide">
            <Answer>
              <Notice kind="error" role="alert">
                {error}
              </Notice>
            </Answer>
          </div>
        )}
      </form>
    </Dialog>
  );
}
