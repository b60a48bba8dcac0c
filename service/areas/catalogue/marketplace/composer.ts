/** Bundles an account's own artifacts into a pack of its library. */
import type { PackComposeRequest } from "#common/api/marketplace.ts";
import type { Pack } from "#common/api/rules.ts";
import { type ArtifactRef, slugFromId, slugify } from "#common/dwp/artifactForm.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createRulePacks } from "../../../services/artifacts/packs.ts";
import { writeYaml } from "../../../services/artifacts/yaml.ts";
import { createSources } from "../../../services/sources/sources.ts";

/**
 * Each group of a request with the kind of its members. This order is also the order of the
 * references in the pack, with sources after them. `as const` keeps the literal names, so that
 * `chosen[group]` is type-checked.
 */
const GROUP_KINDS = [
  ["policies", "policy"],
  ["guidelines", "guideline"],
  ["playbooks", "playbook"],
  ["personas", "persona"],
  ["themes", "theme"],
] as const;

export function createPackComposer({ use }: ServiceContext) {
  const [artifacts, packs, sources] = [use(createArtifacts), use(createRulePacks), use(createSources)];

  /** Typed by hand: an id, a slug or a name. */
  function findPersonaId(accountId: string, typed: string): string {
    // Compares whole words without regard to case. Where several personas match, the first in the
    // list's order is taken.
    const persona = artifacts
      .list(accountId, "persona")
      .find(({ id, artifact_id, slug, name }) =>
        [id, artifact_id, slug, name, slugify(name)].some(
          (word) => word.toLowerCase() === typed.toLowerCase(),
        ),
      );
    if (!persona) throw notFound(`You have no persona "${typed}".`);
    return persona.id;
  }

  // Runs for drafts too, so a draft with an unknown persona or source is refused just as a saved
  // pack would be.
  function resolveRefs(accountId: string, selections: PackComposeRequest["selections"]): ArtifactRef[] {
    const typed = selections.persona?.trim();
    // The typed persona comes first. If it was also picked by id, the Set below keeps a single
    // reference to it.
    const chosen = {
      ...selections,
      personas: [...(typed ? [findPersonaId(accountId, typed)] : []), ...(selections.personas ?? [])],
    };
    const ownSources = sources.list(accountId);
    return [
      ...GROUP_KINDS.flatMap(([group, kind]) =>
        [...new Set(chosen[group])].map((id) => ({
          kind,
          slug: artifacts.admit(accountId, id, kind, "read").slug,
          id,
        })),
      ),
      ...[...new Set(chosen.sources)].map((id) => {
        // Looked up among the account's own sources, so the id of somebody else's gets the same
        // answer as one that does not exist.
        const source = ownSources.find((own) => own.id === id);
        if (!source) throw notFound();
        return { kind: "source", slug: slugFromId(source.title ?? ""), id };
      }),
    ];
  }

  /** Saving under a known slug would replace that pack. */
  function findFreeSlug(accountId: string, name: string): string {
    let slug = slugFromId(name);
    // Counts from 2 until a slug is free: with "x" and "x-2" taken, the result is "x-3".
    for (let n = 2; artifacts.findBySlug(accountId, "pack", slug); n++) slug = `${slugFromId(name)}-${n}`;
    return slug;
  }

  return function compose(accountId: string, request: PackComposeRequest): Pack | { draft: object } {
    const { name, description = "", safety_tier } = request;
    const artifact_refs = resolveRefs(accountId, request.selections);
    // A draft ends here: no slug is sought and nothing is stored.
    if (!request.save) return { draft: { name, description, safety_tier, artifact_refs } };
    const slug = findFreeSlug(accountId, name);
    // Goes into both the YAML and the stored record, so that the two agree on kind, version, name
    // and description.
    const head = { kind: "pack", version: "1.0.0", name, description };
    const body = { title: name, description, safety_tier, artifact_refs };
    const source_yaml = writeYaml({ tesk_version: 1, id: slug, schema_version: 1, ...head, body });
    const { id } = artifacts.save(accountId, { ...head, slug, tags: [], body, source_yaml });
    // Read back through the packs, since `save` returns an artifact and the caller expects a Pack.
    return packs.find(accountId, id) as Pack;
  };
}
