/*
 * Books one call and makes one budget rule for an owner, then returns the paths, ids and request
 * fields for trying access to that owner's usage, with the secret booked as a model id.
 */
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";
import { bookCall, MONTHLY_RULE } from "./calls.ts";

export default (async ({ cloud, owner, secret }) => {
  bookCall(cloud, owner.id, { modelId: secret, conversationId: "owners-session" });
  const { rule } = (await owner.post("/v1/finops/budgets", MONTHLY_RULE)).body;
  return {
    paths: ["/v1/finops", "/v1/analytics/activity", "/v1/metering/sessions", "/metering/sessions"],
    ids: [rule.id, "owners-session"],
    fields: () => ({ ...MONTHLY_RULE, quota_usd: 99, dimension: "model", type: "spend-detail", limit: 200 }),
  };
}) satisfies CreateAccessFixture;
