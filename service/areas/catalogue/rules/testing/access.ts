/*
 * Fills the owner's account with a policy, a guideline, a playbook, a strategy and a pack that all
 * carry the secret, and returns what an access test can try on them. The documents are imported
 * one after another and their ids collected; the pack is created by its own route. The result
 * joins those ids with list paths and a request body.
 */
import { defaultForm } from "#common/dwp/artifactForm.ts";
import { BLANK_STRATEGY, buildStrategyYaml } from "#common/dwp/strategyYaml.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import type { CreateAccessFixture } from "../../../../testing/areaFixtures.ts";

export default (async ({ owner, secret }) => {
  const kinds = ["policy", "guideline", "playbook"] as const;
  const documents = [
    ...kinds.map((kind) =>
      formToYaml(kind, { ...defaultForm(kind), id: "mine", name: secret, body: secret }),
    ),
    buildStrategyYaml({ ...BLANK_STRATEGY, name: secret }),
  ];
  const ids: string[] = [];
  for (const yaml of documents) ids.push((await owner.post("/v1/dwp/import", { yaml })).body.id);
  ids.push(
    (await owner.post("/v1/artifacts", { kind: "pack", slug: "mine", name: secret, body: {} })).body.artifact
      .id,
  );
  return {
    paths: [
      "/v1/artifacts",
      "/v1/dwp",
      "/dwp",
      "/v1/packs",
      "/v1/rooms/users/me/guidelines",
      "/strategies",
      ...["policies", "guidelines", "playbooks"].flatMap((name) => [`/${name}`, `/v1/${name}`]),
    ],
    ids: [...ids, ...kinds, "strategy"],
    // The body names the tried id as a guideline reference, so an id can also be tried from inside
    // a body and not only in a path.
    fields: (id) => ({
      direction: "down",
      stars: 1,
      name: "Taken",
      steps: [],
      refs: [{ kind: "guideline", id }],
    }),
  };
}) satisfies CreateAccessFixture;
