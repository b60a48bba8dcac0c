/*
 * Plants the secret in one account as a profile memory, a sentence about a doctor and a vendor
 * entry, then returns the paths, ids and body fields that lead to them.
 */
import { createRecords } from "../../../services/records.ts";
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";
import { remember } from "./memories.ts";

export default (async ({ cloud, owner, secret }) => {
  const memoryId = await remember(owner, secret, { profile_field: "occupation" });
  await remember(owner, `My doctor says ${secret}`);
  // The sentence about the doctor must have left a review by now: with an empty list, `review.id`
  // below would throw.
  const [review] = (await owner.get("/v1/tesk/memory/reviews")).body.reviews;
  cloud
    .use(createRecords)
    .put(owner.id, "vendor-memory", { id: "entry-1", vendor_name: "openai", content: secret }, "entry-1");
  return {
    paths: ["/v1/tesk/memory", "/v1/vendor-memory"],
    ids: [memoryId, review.id, "entry-1", "individual", owner.id],
    fields: (id) => ({
      scope_type: "individual",
      scope_id: owner.id,
      content: "x",
      action: "expire",
      decision: "reject",
      target_revision: 1,
      target_memory_id: id,
    }),
  };
}) satisfies CreateAccessFixture;
