/** The models that a program can ask for, in the list that its vendor would answer. */
import type { WireDialect } from "#common/api/contract.ts";
import type { NamedModel } from "./modelNames.ts";

/** Programs read a date in each entry and do nothing with it. */
const CREATED = "2026-01-01T00:00:00Z";

export const describeForGoogle = ({ id, displayName }: NamedModel) => ({
  name: `models/${id}`,
  displayName,
  supportedGenerationMethods: ["generateContent", "countTokens"],
});

export function writeModelList(dialect: WireDialect, models: readonly NamedModel[]): object {
  if (dialect === "google") return { models: models.map(describeForGoogle) };
  if (dialect === "anthropic")
    return {
      data: models.map(({ id, displayName }) => ({
        type: "model",
        id,
        display_name: displayName,
        created_at: CREATED,
      })),
      has_more: false,
      first_id: models[0]?.id ?? null,
      last_id: models.at(-1)?.id ?? null,
    };
  const created = Date.parse(CREATED) / 1_000;
  return {
    object: "list",
    data: models.map(({ id }) => ({ id, object: "model", created, owned_by: "corvane" })),
  };
}
