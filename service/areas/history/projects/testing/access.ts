/*
 * Has the owner create and activate a project titled with the secret, then returns where it could
 * show up.
 */
import type { CreateAccessFixture } from "../../../../testing/areaFixtures.ts";

export default (async ({ owner, secret }) => {
  const { body } = await owner.post("/v1/projects", { title: secret });
  await owner.post(`/v1/projects/${body.project.id}/activate`);
  return { paths: ["/v1/projects"], ids: [body.project.id], fields: () => ({ title: "x" }) };
}) satisfies CreateAccessFixture;
