/*
 * Puts the secret into the title and body of one notice, then returns the list's path, the
 * notice's id and the body that marks it read.
 */
import { createNotifications } from "../../../services/notifications/notifications.ts";
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (({ cloud, owner, secret }) => {
  const notifications = cloud.use(createNotifications);
  notifications.notify(owner.id, { kind: "budget_alert", title: secret, body: secret });
  const ids = notifications.list(owner.id, 1).map(({ id }) => id);
  return { paths: ["/v1/notifications"], ids, fields: (id) => ({ ids: [id] }) };
}) satisfies CreateAccessFixture;
