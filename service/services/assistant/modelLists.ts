/** The models that a program can ask for, in the list that its vendor would answer. */
import type { WireDialect } from "#common/api/contract.ts";
import type { NamedModel } from "./modelNames.ts";

/** Programs read a date in each entry and do nothing with it. */
const CREATED = "2026-01-01T00:00:00Z";

const describeForGoogle = ({ id, displayName }: NamedModel) => ({
  name: `models/${id}`,
  displayName,
  supportedGenerationMethods: ["generateContent", "countTokens"],
});

const describers = {
  google: describeForGoogle,
  anthropic: ({ id, displayName }: NamedModel) => ({
    type: "model",
    id,
    display_name: displayName,
    created_at: CREATED,
  }),
  openai: ({ id }: NamedModel) => ({
    id,
    object: "model",
    created: Date.parse(CREATED) / 1_000,
    owned_by: "corvane",
  }),
} satisfies Record<WireDialect, (model: NamedModel) => object>;

export const describeModel = (dialect: WireDialect, model: NamedModel): object => describers[dialect](model);

export function writeModelList(dialect: WireDialect, models: readonly NamedModel[]): object {
  const data = models.map((model) => describeModel(dialect, model));
  if (dialect === "google") return { models: data };
  if (dialect === "openai") return { object: "list", data };
  return { data, has_more: false, first_id: models[0]?.id ?? null, last_id: models.at(-1)?.id ?? null };
}
