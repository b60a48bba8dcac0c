/** The named fields that a person, a project and a team can have. Each field's value is one memory. */
import type { MemoryScopeType, ProfileFieldDefinition, ProfileSchema } from "#common/memory.ts";
import { parseJson } from "#common/normalise.ts";
import { badRequest } from "../../errors.ts";

const schema = (
  id: string,
  display_name: string,
  fields: ProfileSchema["definition"]["fields"],
): ProfileSchema => ({
  id,
  version: 1,
  display_name,
  definition: { fields },
});

export const PROFILE_SCHEMAS: Record<MemoryScopeType, ProfileSchema> = {
  individual: schema("person", "Personal profile", {
    preferred_name: { type: "string", label: "Preferred name" },
    occupation: { type: "string", label: "Occupation" },
    languages: { type: "array", label: "Languages" },
    health_notes: { type: "string", label: "Health notes", sensitivity: "sensitive" },
  }),
  project: schema("project", "Project profile", {
    goal: { type: "string", label: "Project goal" },
    tools: { type: "array", label: "Project tools" },
    budget: { type: "number", label: "Project budget" },
  }),
  team: schema("team", "Team profile", {
    purpose: { type: "string", label: "Team purpose" },
    conventions: { type: "string", label: "Team conventions" },
  }),
};

export function requireProfileField(scopeType: MemoryScopeType, name: string): ProfileFieldDefinition {
  const { fields } = PROFILE_SCHEMAS[scopeType].definition;
  const field = Object.hasOwn(fields, name) ? fields[name] : undefined;
  if (!field) throw badRequest(`This profile has no field "${name}".`);
  return field;
}

function readValue(type: string, content: unknown): unknown {
  const value = type !== "string" && typeof content === "string" ? parseJson(content) : content;
  return (Array.isArray(value) ? "array" : typeof value) === type ? value : undefined;
}

/** The record page and the review inbox send every value as text. */
export function parseProfileValue({ type, label }: ProfileFieldDefinition, content: unknown): unknown {
  const value = readValue(type, content);
  if (value === undefined) throw badRequest(`${label} must be valid ${type} JSON.`);
  return value;
}

/** Whether a text can be the field's value: a sentence is no number and no list. */
export function isValueOf(scopeType: MemoryScopeType, name: string, text: unknown): boolean {
  return readValue(requireProfileField(scopeType, name).type, text) !== undefined;
}
