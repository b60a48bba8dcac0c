/*
 * Fills an owner's account with a secret in a key's label, the preferences and the guidelines,
 * mutes a room, and returns the paths and ids for the access tests to use.
 */
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (async ({ cloud, owner, secret }) => {
  const { body: key } = await owner.post("/v1/api-keys", { label: secret });
  await owner.post("/v1/account/preferences", { system_prompt: secret });
  await owner.post("/v1/rooms/users/me/guidelines", { body: { free_text: { vision: secret } } });
  cloud.use(createNotificationRules).mute(owner.id, { kind: "room", id: key.id });
  return { paths: ["/v1/api-keys", "/v1/rooms/mutes"], ids: [key.id, "room"] };
}) satisfies CreateAccessFixture;
