/** The form that publishes a prompt. */
import { type ChangeEvent, type FormEvent, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import type { MarketplaceItem, PromptSubmission } from "#common/api/marketplace.ts";
import { PROMPT_BODY_MAX, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import {
  Button,
  Checkbox,
  ChoiceList,
  cx,
  errorText,
  LoadingState,
  TextAreaField,
  TextField,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { ProblemList } from "../../components/ProblemList.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { failureCode } from "../../lib/api/errors.ts";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { readRefusal, type SaveRefusal } from "../../lib/drafts/useRecordForm.ts";
import { listCategories } from "./marketplace/api.ts";
import { toggleInList } from "./marketplace/formParts.tsx";
import { findPrompt, publishPrompt } from "./prompts/api.ts";
import "./marketplace/marketplace.css";
import "./prompts/publish.css";

const LIST_PATH = "/app/prompts";
/**
 * From this length on the counter carries a warning: 44,999 characters show none, 45,000 do. It
 * does not block publishing, which is the job of `PROMPT_BODY_MAX`.
 */
const PROMPT_BODY_WARN = 45_000;
const MAX_CATEGORIES = 3;
/**
 * `as const` keeps the values as literal types, so a picked value fits the form's `visibility`
 * field and is not widened to a plain string.
 */
const VISIBILITIES = [
  { value: "public", title: "Public", note: "— visible in marketplace" },
  { value: "unlisted", title: "Unlisted", note: "— only accessible via direct link" },
] as const;

/**
 * It has neither `updates` nor `base`. The missing `updates` is how the form recognises a first
 * publication and offers the visibility choice.
 */
const EMPTY_FORM: PromptSubmission = {
  kind: PROMPT_KIND,
  name: "",
  description: "",
  body: "",
  categories: [],
  primary_category: "",
  tags: "",
  visibility: "public",
};

/**
 * Answers the first problem found, or undefined when the form may be sent. The limits are
 * inclusive, so a name of 3 or of 200 characters passes, and spaces count as characters.
 */
function findProblem({ name, description, body, primary_category }: PromptSubmission): string | undefined {
  if (name.length < 3 || name.length > 200) return "Name must be 3–200 characters.";
  if (description.length < 10 || description.length > 4_000) return "Description must be 10–4000 characters.";
  if (body.length < 10 || body.length > PROMPT_BODY_MAX)
    return `Prompt body must be 10–${PROMPT_BODY_MAX.toLocaleString()} characters.`;
  // Checking the primary category is enough to cover the categories too: `toggleCategory` leaves
  // it empty just when no category is chosen.
  return primary_category === "" ? "Select at least one category and mark a primary." : undefined;
}

/**
 * A taken name gets advice the user can act on; other failures keep their general text.
 */
const explainFailure = (failure: unknown) =>
  failureCode(failure) === "SLUG_TAKEN"
    ? "A prompt with this name already exists. Try adding a qualifier."
    : errorText(failure);

/** The form over a published prompt, for its next version. */
function formOf(prompt: MarketplaceItem): PromptSubmission {
  // The published values are used twice: as the fields to edit and, under `base`, as the record of
  // what the editing began with. Tags become the text the field expects, so ["writing", "coding"]
  // turns into "writing, coding".
  const base = {
    name: prompt.name,
    description: prompt.description,
    body: prompt.body ?? "",
    categories: [...prompt.categories],
    primary_category: prompt.primary_category ?? "",
    tags: prompt.tags.join(", "),
  };
  // The order of the spreads matters: the published values must come after the empty ones to
  // replace them.
  return { ...EMPTY_FORM, ...base, updates: prompt.slug, base };
}

/**
 * The query decides what is edited. Without `update` the form opens at once, with `update` it
 * waits for the published prompt, and a finished load without data leads to the message that the
 * prompt is gone.
 */
export default function PromptPublishPage() {
  const parameters = useSearchParams()[0];
  // `get` answers null for an absent parameter. When both are present, `update` wins, because
  // `fork` is read just in the branch where `updated` is null.
  const [fork, updated] = [parameters.get("fork"), parameters.get("update")];
  const earlier = useLoad(() => findPrompt(updated ?? ""), { key: updated, enabled: updated !== null });
  // Each fork has a draft name of its own, separate from that of a plain new prompt, so what is
  // typed for one does not turn up in another. The key mounts a new form when the fork changes.
  if (updated === null)
    return (
      <PromptForm
        key={fork}
        name={fork ? `prompt:fork:${fork}` : "prompt:new"}
        title={fork ? `Fork: ${fork}` : "Publish a prompt"}
        initial={EMPTY_FORM}
      />
    );
  // The form is mounted after the prompt has arrived, since `formOf` needs its fields to build the
  // initial values and their `base`.
  if (earlier.data)
    return (
      <PromptForm
        key={updated}
        name={`prompt:update:${updated}`}
        title={`New version: ${earlier.data.name}`}
        initial={formOf(earlier.data)}
      />
    );
  return (
    <div className="page flow market-narrow">
      {earlier.loading && <LoadingState />}
      <QueryError error={earlier.error} onRetry={earlier.reload} />
      {!earlier.loading && !earlier.error && <p className="lead">This prompt is no longer published.</p>}
      <p>
        <Link to={LIST_PATH}>← Back to Prompts</Link>
      </p>
    </div>
  );
}

/**
 * The typed fields live in a draft under `draftName`, and each edit passes through `change`.
 * Submitting checks them locally, publishes them and removes the draft. If the service refuses
 * because the stored prompt has changed, the conflict is kept in `refusal` until the user settles
 * it and submits again.
 */
function PromptForm({
  name: draftName,
  title,
  initial,
}: {
  /** Of the draft that keeps what is typed. */
  name: string;
  title: string;
  initial: PromptSubmission;
}) {
  const navigate = useNavigate();
  const categories = useLoad(listCategories);
  const [form, setFields, removeSent] = useFormDraft(draftName, initial);
  const [refusal, setRefusal] = useState<SaveRefusal>();
  // A refusal yields an empty error text, because the conflict notice already presents it. Other
  // failures are explained in the problem list above the buttons.
  const sending = useAction((failure) => (readRefusal(failure) ? "" : explainFailure(failure)));

  /** The draft remembers what it began with: the prompt may get another version before it is sent. */
  const change = (fields: Partial<PromptSubmission>) => setFields({ base: form.base, ...fields });
  // Turns the conflicts into the stored values of the fields concerned. The first part of each
  // path names the field, so a path of ["name"] gives an object with the stored name, and several
  // conflicts within one field end up as one entry. Without a refusal the object is empty.
  const theirs = Object.fromEntries(
    refusal?.conflicts.map(({ path: [field = ""] }) => [field, refusal.stored[field]]) ?? [],
  );
  // Both answers to a conflict end here, and neither sends anything: the user has to submit again.
  function settle(fields: Partial<PromptSubmission>): void {
    // The stored values become part of `base` in either case, so the next submission starts from
    // what the user has now seen. Say the base name is A, the typed one B and the stored one C:
    // keeping mine leaves B over base C, taking theirs gives C over base C.
    change({ ...fields, base: { ...form.base, ...theirs } });
    setRefusal(undefined);
  }

  // Supplies the value and change handler of a text field, to be spread into it. The field name
  // serves as a computed key, so the four text fields share one handler.
  const bind = (field: "name" | "description" | "body" | "tags") => ({
    value: form[field],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      change({ [field]: target.value }),
  });

  function toggleCategory(key: string): void {
    const chosen = toggleInList(form.categories, key, MAX_CATEGORIES);
    // The primary category has to be one of the chosen ones. With "a" and "b" chosen and "a"
    // primary, unticking "a" makes "b" primary; unticking "b" as well leaves it empty, which
    // `findProblem` then reports.
    const primary = chosen.includes(form.primary_category) ? form.primary_category : (chosen[0] ?? "");
    change({ categories: chosen, primary_category: primary });
  }

  async function submitPrompt(event: FormEvent): Promise<void> {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    const problem = findProblem(form);
    if (problem) return sending.setError(problem);
    await sending.run(async () => {
      // The failure is noted here and thrown again, so the lines below are skipped and `sending`
      // still learns of it. Swallowing it would let the draft be removed after a failed attempt.
      const { status, slug } = await publishPrompt(form).catch((failure) => {
        setRefusal(readRefusal(failure));
        throw failure;
      });
      // The draft goes once the service has accepted the prompt, and before the page is left.
      // After a failure it is still there to correct and send again.
      removeSent(form);
      // A prompt awaiting review goes to the list, where the `submitted` flag in the navigation
      // state opens a banner. Otherwise the user lands on the prompt's own page, under the slug
      // the service answered with.
      if (status === "pending_review") await navigate(LIST_PATH, { state: { submitted: true, slug } });
      else await navigate(`${LIST_PATH}/${encodeURIComponent(slug)}`);
    });
  }

  const isLong = form.body.length >= PROMPT_BODY_WARN;
  const counter = (
    <span className={cx("note", isLong && "market-warning")}>
      {`${form.body.length.toLocaleString()} / ${PROMPT_BODY_MAX.toLocaleString()}${isLong ? " ⚠ Approaching limit" : ""}`}
    </span>
  );
  // The cancel link just leaves the page and does not remove the draft. The radio button for the
  // primary category appears beside ticked categories alone, so an unchosen one cannot be marked.
  return (
    <form className="page flow market-narrow" onSubmit={submitPrompt}>
      <PageIntro title={title} trail={<Link to={LIST_PATH}>← Back to Prompts</Link>}>
        Share a prompt with the community. Its score comes from the test runs of people who agree to grade
        them.
      </PageIntro>
      <TextField
        label="Name (3–200 chars)"
        required
        maxLength={200}
        placeholder="e.g. Concise technical explainer"
        {...bind("name")}
      />
      <TextAreaField
        label="Description (10–4000 chars)"
        required
        rows={3}
        maxLength={4_000}
        placeholder="What does this prompt do? When should someone use it?"
        {...bind("description")}
      />
      <TextAreaField
        label="Prompt body"
        hint={counter}
        required
        rows={10}
        face="code"
        maxLength={PROMPT_BODY_MAX}
        placeholder="Enter the full prompt text…"
        {...bind("body")}
      />
      <fieldset className="market-fieldset">
        <legend className="field__label">Categories (max 3 — mark one as primary)</legend>
        {categories.loading && <p className="note">Loading categories…</p>}
        <QueryError error={categories.error} onRetry={categories.reload} />
        <div className="prompt-categories">
          {categories.data?.map(({ slug, name }) => (
            <div key={slug}>
              <Checkbox checked={form.categories.includes(slug)} onChange={() => toggleCategory(slug)}>
                {name}
              </Checkbox>
              {form.categories.includes(slug) && (
                <input
                  type="radio"
                  name="primary"
                  title="Mark as primary"
                  aria-label={`Mark as primary: ${name}`}
                  checked={form.primary_category === slug}
                  onChange={() => change({ primary_category: slug })}
                />
              )}
            </div>
          ))}
        </div>
      </fieldset>
      <TextField
        label="Tags (comma-separated, max 10)"
        placeholder="e.g. writing, coding, analysis"
        {...bind("tags")}
      />
      {!form.updates && (
        <div>
          <p className="field__label">Visibility</p>
          <ChoiceList
            label="Visibility"
            value={form.visibility}
            options={VISIBILITIES}
            onPick={(visibility) => change({ visibility })}
          />
        </div>
      )}
      <SaveConflictNotice
        conflict={
          refusal && {
            conflicts: refusal.conflicts,
            // No field is passed, so the typed values stay and just `base` moves on.
            keepMine: () => settle({}),
            // The stored values overwrite the conflicting fields, while edits to other fields are
            // kept.
            takeTheirs: () => settle(theirs),
          }
        }
      />
      <ProblemList problems={sending.error ? [sending.error] : []} />
      <div className="row">
        <Button type="submit" variant="primary" busy={sending.busy && "Publishing…"}>
          Publish prompt
        </Button>
        <Link className="button button--quiet" to={LIST_PATH}>
          Cancel
        </Link>
      </div>
    </form>
  );
}
