/** Ada's rules library: a rule of each kind, one of them switched off, and the profile by which packs are recommended. */
import { buildStrategyYaml, STRATEGY_PRESETS } from "#common/dwp/strategyYaml.ts";
import { KIND_STARTER_TEMPLATES, STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import { createRecords } from "../../../../services/records.ts";
import type { AddSamples } from "../../../../testing/areaFixtures.ts";

/**
 * Matched to the letter against the starter templates' titles. A title that no template bears is
 * skipped without an error.
 */
const TITLES = [
  "Profanity filter",
  "Cost gate",
  "No API keys in prompts",
  "Require citation for professionals",
];

export default (async ({ cloud, ada, encryptForAda }) => {
  // The first playbook template is left out, and slice(1, 3) takes the second and third strategy
  // presets.
  const documents = [
    ...STARTER_TEMPLATES.filter(({ title }) => TITLES.includes(title)).map(({ yaml }) => yaml),
    ...(KIND_STARTER_TEMPLATES.playbook ?? []).slice(1).map(({ yaml }) => yaml),
    ...STRATEGY_PRESETS.slice(1, 3).map(({ graph }) => buildStrategyYaml(graph)),
  ];
  // Each import is awaited, as the toggle below needs the profanity filter to exist already.
  for (const yaml of documents) await ada.post("/v1/dwp/import", { yaml });
  // The id holds "@" and "/", so it is encoded to "%40me%2Fprofanity-filter" and stays one path
  // segment. No `enabled` is sent, so the route flips the current state.
  await ada.patch(`/v1/policies/${encodeURIComponent("@me/profanity-filter")}/toggle`);
  await ada.post("/v1/playbooks", {
    name: "Permit letter",
    description: "Formal letters to the heritage office, with sources.",
    steps: [
      { kind: "guideline", ref_id: "@driftwell/professional-tone", name: "Professional tone", order: 0 },
      { kind: "guideline", ref_id: "@driftwell/citation-required", name: "Citation required", order: 1 },
    ],
  });
  // Encrypted before it is put into the records, which receive only the blob.
  const profile = {
    profession_tags: ["design"],
    role: "manager",
    interests: ["research"],
    privacy_posture: "strict",
  };
  cloud.use(createRecords).put(ada.id, "private-profile", { profile_blob: await encryptForAda(profile) });
}) satisfies AddSamples;
