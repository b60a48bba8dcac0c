/**
 * Whether a new row keeps all that it is given. A field without a column is dropped without a word, and its user finds it
 * empty after the next reload.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { CreateAccessFixture } from "./testing/areaFixtures.ts";
import { register, startTestCloud } from "./testing/testCloud.ts";

/** What begins with a value that is known, or stands in a table of its own. */
const WITHOUT_COLUMN = [
  "application_keys.last_seen_at",
  "calls.compacted",
  "calls.fromCache",
  "calls.repeated",
  "notifications.read",
  "social_threads.replyCount",
  "spaces.role",
];

test("no row is given a field that its table lacks", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const runs = vi.spyOn(Object.getPrototypeOf(cloud.db.prepare("SELECT 1")), "run");
  onTestFinished(() => runs.mockRestore());
  const owner = await register(cloud, "ada@example.org");
  const fixtures = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
    eager: true,
    import: "default",
  });
  for (const createFixture of Object.values(fixtures)) await createFixture({ cloud, owner, secret: "geese" });

  const dropped = runs.mock.calls.flatMap(([row], at) => {
    const { source } = Object(runs.mock.contexts[at]);
    const [, table] = /^\s*INSERT(?: OR \w+)? INTO (\w+)/.exec(source) ?? [];
    const fields =
      table && Object.getPrototypeOf(Object(row)) === Object.prototype ? Object.keys(Object(row)) : [];
    return fields.flatMap((field) =>
      source.match(/\$\w+/g)?.includes(`$${field}`) ? [] : `${table}.${field}`,
    );
  });
  expect([...new Set(dropped)].sort(), "add a column, in one more step of `migrate`").toEqual(WITHOUT_COLUMN);
});
