/*
 * Prepares an access check on social connections: the owner asks a newly registered account for
 * one, and its id is handed over with the path and an `accept` body.
 */
import type { CreateAccessFixture } from "../../../../testing/areaFixtures.ts";
import { register } from "../../../../testing/testCloud.ts";

export default (async ({ cloud, owner }) => {
  const asked = await register(cloud, "asked@example.org");
  await owner.post("/v1/social/connections", { recipientId: asked.id });
  const { body } = await owner.get("/v1/social/connections");
  return {
    paths: ["/v1/social/connections/"],
    ids: [body.connections[0].id],
    fields: () => ({ action: "accept" }),
  };
}) satisfies CreateAccessFixture;
