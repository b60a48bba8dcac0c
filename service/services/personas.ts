/**
 * An account's personas: the built-in one, and its artifacts of the kind "persona". So one from the profiles page,
 * the artifact editor or the marketplace shows in all three places.
 */
import { randomUUID } from "node:crypto";
import type { Artifact } from "#common/api/artifacts.ts";
import type { Persona, PersonaFields } from "#common/api/personas.ts";
import { slugFromId } from "#common/dwp/artifactForm.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { trimText } from "#common/normalise.ts";
import type { ServiceContext } from "../context.ts";
import { forbidden, notFound } from "../errors.ts";
import { createArtifacts } from "./artifacts/artifacts.ts";
import { updateYaml } from "./artifacts/yaml.ts";
import { mergeSaved } from "./mergeSaved.ts";
import { createRecords } from "./records.ts";

const KIND = "persona";
const [ACTIVE, AVATAR] = ["active-persona", "persona-avatar"];
const MAX_INSTRUCTIONS_LENGTH = 50_000;

const DEFAULT_PERSONA: Persona = {
  id: "corvane-default",
  name: "Corvane",
  description: "Clear, careful answers.",
  emoji: null,
  avatar_kind: "bundled",
  avatar_ref: null,
  is_system: true,
  is_default: true,
  system_prompt: "",
  profile_json: { sample_greeting: "What are you working on?" },
};

/** The profiles page has no field for instructions, so what is written there into the description counts too. */
function writeSystemPrompt({ name, description, body }: Artifact): string {
  const [tone, voice] = [trimText(body.tone, 200), trimText(body.voice, 200)];
  return [
    `Answer as the persona "${name}".`,
    trimText(body.instructions, MAX_INSTRUCTIONS_LENGTH),
    description,
    tone && `Tone: ${tone}`,
    voice && `Voice: ${voice}`,
  ]
    .filter(Boolean)
    .join("\n");
}

function toPersona(artifact: Artifact): Persona {
  const name = artifact.name || artifact.slug;
  const greeting = trimText(artifact.body.sample_greeting, 500);
  return {
    ...DEFAULT_PERSONA,
    id: artifact.id,
    name,
    description: artifact.description || null,
    avatar_ref: "default",
    is_system: false,
    is_default: false,
    system_prompt: writeSystemPrompt({ ...artifact, name }),
    profile_json: greeting ? { sample_greeting: greeting } : {},
  };
}

export function createPersonas({ use }: ServiceContext) {
  const [artifacts, records] = [use(createArtifacts), use(createRecords)];

  const withAvatar = (accountId: string, persona: Persona): Persona => ({
    ...persona,
    avatar_ref: records.find<{ ref: string }>(accountId, AVATAR, persona.id)?.ref ?? persona.avatar_ref,
  });

  /** By the persona's id, or the id that its document gives itself. */
  function find(accountId: string, id: string): Persona | undefined {
    if (id === DEFAULT_PERSONA.id) return withAvatar(accountId, DEFAULT_PERSONA);
    const artifact = artifacts.findOwn(accountId, id, KIND);
    return artifact && withAvatar(accountId, toPersona(artifact));
  }

  function get(accountId: string, id: string): Persona {
    const persona = find(accountId, id);
    if (!persona) throw notFound("That persona no longer exists.");
    return persona;
  }

  function requireOwn(accountId: string, id: string): Artifact {
    if (id === DEFAULT_PERSONA.id) throw forbidden("A built-in persona cannot be changed or deleted.");
    return artifacts.admit(accountId, id, KIND, "write");
  }

  return {
    find,
    get,
    /** The built-in one, then the oldest first. */
    list: (accountId: string): Persona[] =>
      [DEFAULT_PERSONA, ...artifacts.list(accountId, KIND).reverse().map(toPersona)].map((persona) =>
        withAvatar(accountId, persona),
      ),

    /** The built-in one, when none was chosen, or the chosen one is gone or switched off. */
    getActive(accountId: string): Persona {
      const chosen = records.find<{ id: string }>(accountId, ACTIVE);
      if (!chosen || artifacts.findOwn(accountId, chosen.id, KIND)?.enabled === false) return DEFAULT_PERSONA;
      return find(accountId, chosen.id) ?? DEFAULT_PERSONA;
    },
    /** Whoever chooses one that is switched off wants it on. */
    activate(accountId: string, { id }: Pick<Persona, "id">): void {
      const own = artifacts.findOwn(accountId, id, KIND);
      if (own && !own.enabled) artifacts.setEnabled(own, true);
      records.put(accountId, ACTIVE, { id });
    },
    setAvatar: (accountId: string, { id }: Persona, ref: string): void =>
      records.put(accountId, AVATAR, { ref }, id),

    add(accountId: string, { name, description = "" }: PersonaFields): Persona {
      // Two profiles may have one name, and saving under a known id would replace the first.
      const slug = `${slugFromId(name)}-${randomUUID().slice(0, 8)}`;
      const head = { name, description, version: "1.0.0" };
      const source_yaml = formToYaml(KIND, { ...head, id: slug, license: "" });
      return toPersona(
        artifacts.save(accountId, { ...head, kind: KIND, slug, tags: [], body: {}, source_yaml }),
      );
    },

    update(
      accountId: string,
      id: string,
      sent: { [Key in keyof PersonaFields]?: string | undefined } & {
        base?: Record<string, unknown> | undefined;
      },
    ): void {
      const artifact = requireOwn(accountId, id);
      const change = mergeSaved(artifact, sent);
      const { name = artifact.name, description = artifact.description } = change;
      let { source_yaml } = artifact;
      try {
        source_yaml = updateYaml(source_yaml, [
          [["name"], name],
          [["description"], description || undefined],
        ]);
      } catch {
        // The artifact editor stores a persona's text unchecked. One that is no YAML stays as its author left it.
      }
      artifacts.save(accountId, { ...artifact, name, description, source_yaml });
    },

    remove(accountId: string, id: string): void {
      const artifact = requireOwn(accountId, id);
      artifacts.remove(artifact);
      records.remove(accountId, AVATAR, artifact.id);
    },
  };
}
