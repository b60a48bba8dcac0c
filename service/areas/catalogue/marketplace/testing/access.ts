import type { CreateAccessFixture } from "../../../../testing/areaFixtures.ts";
import { approve, sampleManifest, sampleTemplate, submitFile, submitTemplate } from "./submissions.ts";

export default (async ({ cloud, owner, secret }) => {
  const persona = (await owner.post("/v1/corvane/personas", { name: secret })).body.id;
  await owner.post("/v1/templates", sampleTemplate({ id: "draft", name: secret }));
  const pending = await submitTemplate(owner, { id: "pending", name: secret });
  const pack = approve(cloud, await submitFile(owner, sampleManifest()));
  await owner.post(`/v1/pseudonymize/packs/${pack}/install`);
  const comment = (await owner.post(`/v1/marketplace/items/${pack}/latest/comments`, { comment: "Mine" }))
    .body.id;
  return {
    paths: [
      "/v1/templates",
      "/v1/marketplace",
      "/v1/pseudonymize/packs",
      "/v1/corvane/personas",
      "/v1/packs/compose",
      "/v1/dwp/install",
    ],
    ids: [persona, "draft", pending, pack, "latest", comment],
    fields: (id) => ({ name: "x", kind: "bundled", ref: "orb", q: id, selections: { personas: [id] } }),
  };
}) satisfies CreateAccessFixture;
