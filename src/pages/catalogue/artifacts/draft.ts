/** An artifact in the editor, as form and as text: how it is read, checked and saved. */
import type { Artifact, EditBase } from "#common/api/artifacts.ts";
import {
  type ArtifactForm,
  type ArtifactKind,
  defaultForm,
  formToArtifactBody,
  isArtifactKind,
  isDwpKind,
  KINDS,
  slugFromId,
} from "#common/dwp/artifactForm.ts";
import { printYaml, toFormLayout, toYamlDocument } from "#common/dwp/changeYaml.ts";
import {
  detectKindFromText,
  hasMetaBlock,
  parseStructuredArtifact,
  structuredDocToForm,
  yamlToForm,
} from "#common/dwp/readArtifact.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { isRecord } from "#common/normalise.ts";
import { csvToList } from "#common/text.ts";
import { errorText } from "#ui/index.ts";
import { importDocument, validateDocument } from "../../../lib/dwp/api.ts";
import { saveArtifact } from "./api.ts";

/**
 * Moves an artifact between its stored record, its YAML or JSON text and its form fields. A draft
 * starts from a form through `writeDraft`, or from a record through `draftOfRecord`, which ends in
 * `readDraft` so that kind and form follow the text. `validateDraft` and `saveDraft` both ask
 * `goesToService` which way a text goes: to the document service as it stands, or through a local
 * parse. Keep that test shared, or a text could be checked by one set of rules and saved by
 * another.
 */
export interface Draft {
  readonly kind: ArtifactKind;
  readonly form: ArtifactForm;
  readonly text: string;
}

export interface ArtifactValidation {
  /** Null while undecided. */
  readonly ok: boolean | null;
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
}

/**
 * Also the answer when the validation request fails, so that an outage does not read as an invalid
 * document.
 */
export const UNDECIDED: ArtifactValidation = { ok: null, errors: [], warnings: [] };

/**
 * The text is written from the same form, so the two agree at the start. Without a form, the
 * defaults of the given kind are used.
 */
export const writeDraft = (kind: ArtifactKind, form = defaultForm(kind)): Draft => ({
  kind,
  form,
  text: formToYaml(kind, form),
});

const knownKind = (kind: unknown, fallback: ArtifactKind) => (isArtifactKind(kind) ? kind : fallback);
const goesToService = ({ text, kind }: Draft) =>
  hasMetaBlock(text) || isDwpKind(detectKindFromText(text, kind));

/** The draft with the kind and form that its text describes. A text that cannot be parsed leaves the form as it was. */
export async function readDraft(draft: Draft): Promise<Draft> {
  const { text } = draft;
  const kind = knownKind(detectKindFromText(text, draft.kind), draft.kind);
  if (isDwpKind(kind)) return { kind, text, form: yamlToForm(kind, toFormLayout(text)) };
  const document = await parseStructuredArtifact(text).catch(() => undefined);
  // The form stays, but the kind may already be the newly detected one.
  if (!document) return { ...draft, kind };
  // The parsed document's own kind wins over the detected one if it is known; an unknown kind
  // leaves the detected one in place.
  const named = knownKind(document.kind, kind);
  return { kind: named, text, form: structuredDocToForm(named, document) };
}

/** A record that came without a document gets one with its whole body. */
function writeRecord({ kind, artifact_id, version, name, description, tags, body }: Artifact): string {
  const head = { tesk_version: 1, kind, id: artifact_id, schema_version: 1, version, name, description };
  return printYaml(toYamlDocument({ ...head, ...(tags.length > 0 && { tags }), body }));
}

/**
 * The default form is only a stand-by for a text that cannot be parsed. An empty `source_yaml`
 * counts as absent, and an unknown kind starts out as "policy".
 */
export const draftOfRecord = (record: Artifact): Promise<Draft> =>
  readDraft({
    ...writeDraft(knownKind(record.kind, "policy")),
    text: record.source_yaml || writeRecord(record),
  });

export async function validateDraft(draft: Draft): Promise<ArtifactValidation> {
  if (goesToService(draft))
    return validateDocument(draft.text).then(
      ({ ok, errors, warnings = [] }) => ({ ok, errors, warnings }),
      () => UNDECIDED,
    );
  // The three checks are reported together, whereas a parse failure gives a single error. A known
  // kind with an empty id and a mapping as body yields just "id is required".
  const errors = await parseStructuredArtifact(draft.text).then(
    ({ kind, id, body }) => [
      ...(isArtifactKind(kind) ? [] : [`kind must be one of: ${KINDS.join(", ")}`]),
      ...(id ? [] : ["id is required"]),
      ...(isRecord(body) ? [] : ["body is required"]),
    ],
    (failure) => [errorText(failure, "Invalid YAML or JSON")],
  );
  return { ok: errors.length === 0, errors, warnings: [] };
}

/** Without `replaces`, the id must be free, or that of `base`. */
export async function saveDraft(
  draft: Draft,
  { base, replaces }: { base: EditBase | undefined; replaces: boolean },
): Promise<Artifact> {
  const { text, form } = draft;
  if (goesToService(draft)) return importDocument(text, { enable: true, base, replaces });
  // A text that cannot be parsed rejects here, before anything is sent.
  const document = await parseStructuredArtifact(text);
  const kind = knownKind(document.kind, draft.kind);
  // The text wins over the form, and a falsy value in it falls through to the form's.
  const field = (key: "id" | "name" | "version" | "description") => String(document[key] || form[key]);
  // Without an id, `artifact_id` is left out and the slug is made from the name.
  return saveArtifact({
    kind,
    ...(field("id") && { artifact_id: field("id") }),
    slug: slugFromId(field("id") || field("name")),
    version: field("version") || "1.0.0",
    name: field("name"),
    description: field("description"),
    tags: Array.isArray(document.tags) ? document.tags.map(String) : csvToList(form.tags),
    body: isRecord(document.body) ? document.body : formToArtifactBody(kind, form),
    source: "user",
    status: "published",
    source_yaml: text,
    base,
    replaces,
  });
}
