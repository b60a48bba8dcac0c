/** Plain texts from Corvane Desktop's library, and changes to single fields of any artifact. */
import { createHash } from "node:crypto";
import type { Artifact, ArtifactChange, EditBase, NewText } from "#common/api/artifacts.ts";
import { describeTaken, isDwpKind, TEXT_KIND } from "#common/dwp/artifactForm.ts";
import { isRecord, textList, trimText } from "#common/normalise.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, refuse } from "../../../errors.ts";
import { createArtifacts, type NewArtifact } from "../../../services/artifacts/artifacts.ts";
import { requireUsablePattern } from "../../../services/artifacts/redactionPattern.ts";
import { type ArtifactFields, requireValidDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping, updateYaml } from "../../../services/artifacts/yaml.ts";

/**
 * The caller's view of what it is about to overwrite. `base` is the artifact as the caller last
 * read it, compared by its id and its source text. `replaces` says whether another artifact under
 * the same id may be overwritten.
 */
interface SaveOver {
  readonly base?: EditBase | undefined;
  readonly replaces: boolean;
}

const HEAD_FIELDS = ["name", "description", "tags"] as const;

/**
 * Hashes exactly the five fields that a change can set, so any such edit made elsewhere gives
 * another revision. The fields go in as a JSON array, which keeps their borders: name "ab" with
 * description "" does not hash like name "a" with description "b".
 */
export const revisionOf = ({ name, description, tags, source_yaml, enabled }: Artifact): string =>
  createHash("sha256")
    .update(JSON.stringify([name, description, tags, source_yaml, enabled]))
    .digest("base64url");

const changedElsewhere = () =>
  refuse(
    409,
    "conflict",
    "This artifact was changed elsewhere since you opened it. Copy what you wrote, discard your changes, and open it again.",
  );

/** A persona, a pack or another of the kinds whose document has a `body` map. */
function readStructured(artifact: Artifact, yaml: string): ArtifactFields {
  // These kinds keep their head fields at the top level, beside `body`. Except for `kind`,
  // `description` and `body`, a field that the text leaves out or empties falls back to the stored
  // artifact. An empty description stays empty.
  const { kind, id, version, name, description, tags, body } = parseYamlMapping(yaml);
  if (!isRecord(body)) throw badRequest('The document needs a "body".');
  return {
    kind: trimText(kind, 64),
    artifact_id: trimText(id, 200) || artifact.artifact_id,
    slug: artifact.slug,
    version: trimText(version, 64) || artifact.version,
    name: trimText(name, 200) || artifact.name,
    description: trimText(description, 4_000),
    tags: Array.isArray(tags) ? textList(tags, 100, 100) : artifact.tags,
    body,
    source_yaml: yaml,
  };
}

/** A changed name, description or list of tags is written into the document, where the web editor reads it. */
function changeDocument(artifact: Artifact, change: ArtifactChange): ArtifactFields {
  // The default applies only to an absent text, so an empty `source_yaml` counts as a new one.
  const { source_yaml: given = artifact.source_yaml } = change;
  const changed = HEAD_FIELDS.filter((field) => change[field] !== undefined);
  // Returns the very same object when the document stays as it is. `change` compares by identity
  // and then skips the pattern check, for example when only the switch is moved.
  if (changed.length === 0 && given === artifact.source_yaml) return artifact;
  // A head under `meta` is edited there, otherwise at the top level: a new name goes to
  // `meta.name` or to `name`.
  const headPath = "meta" in parseYamlMapping(given) ? ["meta"] : [];
  const yaml =
    changed.length === 0
      ? given
      : updateYaml(
          given,
          changed.map((field) => [[...headPath, field], change[field]]),
        );
  const isRule = isDwpKind(artifact.kind) || artifact.kind === "strategy";
  const fields = isRule ? requireValidDocument(yaml) : readStructured(artifact, yaml);
  // Runs on the finished text, so neither a pasted document nor an edited one can turn this
  // artifact into another.
  if (fields.kind !== artifact.kind || fields.artifact_id !== artifact.artifact_id)
    throw badRequest(
      `The document must keep its kind "${artifact.kind}" and its id "${artifact.artifact_id}".`,
    );
  // When only head fields changed, a structured artifact keeps its stored body instead of the one
  // just read from the YAML.
  return !isRule && given === artifact.source_yaml ? { ...fields, body: artifact.body } : fields;
}

/**
 * A plain text has no document to keep in step, so its fields are replaced directly. An empty
 * string or an empty list clears a field, and only an absent one keeps the old value.
 */
const changeText = (artifact: Artifact, change: ArtifactChange): ArtifactFields => ({
  ...artifact,
  name: change.name ?? artifact.name,
  description: change.description ?? artifact.description,
  tags: change.tags ?? artifact.tags,
  source_yaml: change.source_yaml ?? artifact.source_yaml,
});

export function createArtifactEditing({ db, use }: ServiceContext) {
  const artifacts = use(createArtifacts);

  // The fields and the switch are written in one transaction, so a failure in the second step does
  // not leave the first one behind.
  const saveWithSwitch = db.transaction((accountId: string, fields: ArtifactFields, enabled: boolean) => {
    const saved = artifacts.save(accountId, fields);
    artifacts.setEnabled(saved, enabled);
    return { ...saved, enabled };
  });

  return {
    /** Refuses to replace a newer text than `base`, and with `replaces: false` any other artifact. */
    saveOver: db.transaction(
      (accountId: string, fields: NewArtifact, { base, replaces }: SaveOver): Artifact => {
        // The lookup shares a transaction with the save, so the checks below hold for what is
        // overwritten.
        const stored = artifacts.findReplaced(accountId, fields);
        if (stored && stored.id === base?.id && stored.source_yaml !== base.source_yaml)
          throw changedElsewhere();
        // Without a `base`, any stored artifact under this id counts as another one and needs
        // `replaces`.
        if (stored && stored.id !== base?.id && !replaces)
          throw refuse(409, "id_taken", `Your library already holds "${stored.name}" under this id.`);
        return artifacts.save(accountId, fields);
      },
    ) as (accountId: string, fields: NewArtifact, over: SaveOver) => Artifact,

    /** Each version is an artifact of its own, and none is ever replaced by a new one. */
    addText(accountId: string, { label, enabled, ...text }: NewText): Artifact {
      const artifact_id = `${text.slug}@${text.version}`;
      if (artifacts.findOwn(accountId, artifact_id, TEXT_KIND))
        throw refuse(409, "version_exists", describeTaken(artifact_id));
      return saveWithSwitch(accountId, { ...text, kind: TEXT_KIND, artifact_id, body: { label } }, enabled);
    },

    change(accountId: string, artifact: Artifact, change: ArtifactChange): Artifact {
      // Compared before anything is parsed or written: a stale editor gets the conflict, not an
      // error about its text.
      if (change.revision !== revisionOf(artifact)) throw changedElsewhere();
      const fields = (artifact.kind === TEXT_KIND ? changeText : changeDocument)(artifact, change);
      if (fields !== artifact) requireUsablePattern(fields);
      // The stored artifact is spread first, so whatever the new fields do not name is kept. An
      // absent `enabled` leaves the switch as it was.
      return saveWithSwitch(accountId, { ...artifact, ...fields }, change.enabled ?? artifact.enabled);
    },
  };
}
