/** The first three steps of the wizard that publishes a privacy pack. */
import type { ChangeEvent } from "react";
import {
  MAX_CATEGORIES,
  MAX_PATTERNS,
  newPattern,
  PACK_CATEGORIES,
  type PackMetadata,
  type PseudonymizerPattern,
} from "#common/catalogue/manifest.ts";
import {
  Button,
  Checkbox,
  Chip,
  Field,
  LinkButton,
  type Loaded,
  Notice,
  Select,
  TextAreaField,
  TextField,
  useAction,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { ChipGroup, toggleInList } from "../marketplace/formParts.tsx";
import { generatePublishingKey } from "./api.ts";
import { PatternEditor } from "./PatternEditor.tsx";

/**
 * Each step is controlled: it draws the value it is given and answers an edit with a new value
 * through onChange, leaving the old one unchanged. The form's data therefore stays with the owner
 * of the steps, and only the progress and error of key generation are held here. The steps share
 * no data with each other directly.
 */
const MODES = [
  ["strict", "Strict"],
  ["balanced", "Balanced"],
  ["off", "Off"],
] as const;

interface StepProps<Value> {
  value: Value;
  onChange(value: Value): void;
}

/**
 * The categories are loaded by the caller. A chip appears only for one that is both in that list
 * and in PACK_CATEGORIES, so a category the service adds stays hidden until the shared constant
 * has it too. The upper limit is enforced by passing MAX_CATEGORIES to the toggle.
 */
export function MetadataStep({
  value,
  onChange,
  categories,
}: StepProps<PackMetadata> & { categories: Loaded<{ slug: string; name: string }[]> }) {
  // Gives a text field its value and change handler from one field name, so the inputs cannot read
  // one field and write another.
  const bind = (field: "name" | "slug" | "version" | "description" | "license") => ({
    value: value[field],
    // A slug is lowercased on every keystroke, so "HIPAA-Pack" is stored as "hipaa-pack". The
    // other fields are stored as typed.
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      onChange({ ...value, [field]: field === "slug" ? target.value.toLowerCase() : target.value }),
  });
  return (
    <>
      <div className="market-pair">
        <TextField label="Pack name" placeholder="HIPAA Financial Redaction Pack" {...bind("name")} />
        <TextField
          label="Slug (URL identifier)"
          face="code"
          placeholder="hipaa-financial"
          {...bind("slug")}
        />
      </div>
      <div className="market-pair">
        <TextField label="Version" face="code" placeholder="1.0.0" {...bind("version")} />
        <Field label="Recommended mode" hint="Advice only: a pack applies in every mode.">
          <Select
            value={value.recommended_mode}
            options={MODES}
            onPick={(recommended_mode) => onChange({ ...value, recommended_mode })}
          />
        </Field>
      </div>
      <TextAreaField
        label="Description"
        rows={4}
        placeholder="What this pack redacts and who should use it…"
        {...bind("description")}
      />
      <ChipGroup legend="Categories (1–3)">
        {categories.data
          ?.filter(({ slug }) => PACK_CATEGORIES.includes(slug))
          .map(({ slug, name }) => (
            <Chip
              key={slug}
              checked={value.categories.includes(slug)}
              onClick={() =>
                onChange({ ...value, categories: toggleInList(value.categories, slug, MAX_CATEGORIES) })
              }
            >
              {name}
            </Chip>
          ))}
        <QueryError error={categories.error} onRetry={categories.reload} />
      </ChipGroup>
      <TextField label="License (optional)" placeholder="MIT" {...bind("license")} />
    </>
  );
}

/**
 * Edits and removals work on copies of the list, by position. Because the position is also the
 * key, an editor keeps its focus while the identifier is typed; after pattern 0 is removed, the
 * first editor simply shows what was pattern 1. A new pattern gets a one-based number: with two in
 * the list, newPattern receives 3. The add button disappears once MAX_PATTERNS is reached.
 */
export function PatternsStep({ value: patterns, onChange }: StepProps<readonly PseudonymizerPattern[]>) {
  return (
    <>
      <p className="note">
        {patterns.length}/{MAX_PATTERNS} patterns.
      </p>
      <ul className="flow">
        {patterns.map((pattern, position) => (
          <PatternEditor
            // biome-ignore lint/suspicious/noArrayIndexKey: a pattern's identifier changes as it is typed
            key={position}
            pattern={pattern}
            position={position}
            onChange={(at, changed) => onChange(patterns.with(at, changed))}
            onRemove={(at) => onChange(patterns.toSpliced(at, 1))}
          />
        ))}
      </ul>
      {patterns.length < MAX_PATTERNS && (
        <Button onClick={() => onChange([...patterns, newPattern(patterns.length + 1)])}>
          + Add pattern
        </Button>
      )}
    </>
  );
}

/** The keys live in the page's state alone. */
export interface Signing {
  /**
   * Switching this off hides the key but does not clear it, so whoever uses the key must look at
   * this flag first.
   */
  readonly isOn: boolean;
  /**
   * Either pasted or generated; the text field edits it in both cases.
   */
  readonly key: string;
  /**
   * Kept apart from key so that the notice goes on showing the generated key even after the text
   * field is edited.
   */
  readonly generatedKey?: string;
}

export function SignStep({ value, onChange }: StepProps<Signing>) {
  // Every failure gets this one text, whatever the cause.
  const generating = useAction(() => "Failed to generate key");
  const generate = () =>
    generating.run(async () => {
      // Awaited before anything changes, so a failed request leaves a key that was already pasted
      // in place.
      const key = await generatePublishingKey();
      // All three fields are written, so nothing is taken from the value as it was at the click.
      // The new key replaces any earlier one, fills the text field and opens the notice.
      onChange({ isOn: true, key, generatedKey: key });
    });
  return (
    <>
      <Checkbox checked={value.isOn} onChange={(event) => onChange({ ...value, isOn: event.target.checked })}>
        Sign this pack with my publishing key
      </Checkbox>
      <p className="lead">
        Signed packs show "Signed by author" in the marketplace. Your signature proves the patterns were not
        tampered with. Signing is optional but recommended.
      </p>
      {value.isOn && (
        <>
          <TextAreaField
            label="Your private key (base64)"
            rows={3}
            face="code"
            autoComplete="off"
            spellCheck={false}
            placeholder="Paste your private key here…"
            value={value.key}
            onChange={(event) => onChange({ ...value, key: event.target.value })}
          />
          <p>
            No key yet?{" "}
            <LinkButton disabled={generating.busy} onClick={generate}>
              {generating.busy ? "Generating…" : "Generate a new publishing key"}
            </LinkButton>
          </p>
          <ActionError text={generating.error} />
          {value.generatedKey && (
            <Notice kind="warning" title="Save this private key — it will not be shown again.">
              <code className="market-prose">{value.generatedKey}</code>
            </Notice>
          )}
        </>
      )}
    </>
  );
}
