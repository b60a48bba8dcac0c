/*
 * Hands over the device list's path and the first device's id; the owner needs at least one
 * device.
 */
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (async ({ owner }) => {
  const { body } = await owner.get("/v1/auth/devices");
  return { paths: ["/v1/auth/devices"], ids: [body.devices[0].id] };
}) satisfies CreateAccessFixture;
