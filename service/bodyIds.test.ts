/**
 * Other accounts' ids in every query and body of the contracts, which the schemas themselves fill: a new endpoint is tried
 * by itself. `access.test.ts` tries the ids in paths.
 */
import { expect, onTestFinished, test } from "vitest";
import { MINUTE_MS } from "#common/periods.ts";
import type { AccessFixture, CreateAccessFixture } from "./testing/areaFixtures.ts";
import { fill, listEndpoints, type Schema } from "./testing/requestBodies.ts";
import { register, startTestCloud, type TestAccount, WEB } from "./testing/testCloud.ts";

/**
 * Vite loads the modules at import, so a new area takes part as soon as it has such a file.
 */
const FIXTURES = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
  eager: true,
  import: "default",
});
const SECRET = "only-for-the-owner";
/**
 * Matches `id`, `run_id`, `routine_ids` and `projectId`, but not `paid`, where neither an
 * underscore nor a capital sets the ending apart.
 */
const NAMES_AN_ID = /(?:^|_)ids?$|Ids?$/;

/** What the export itself and a sign-in add, and the requests for a connection that anybody may send. */
const GROWS = [
  "exported_at",
  "access_log",
  "audit_events",
  "devices",
  "connections",
  "notifications",
  "waiting_notifications",
];

/**
 * The colon ties the match to property names: `"run_id":` counts, while the same word in a list of
 * required fields does not.
 */
const endpoints = listEndpoints().filter(
  ({ access, schema }) => access === "account" && /"(?:\w*_)?ids?":|"\w+Ids?":/.test(JSON.stringify(schema)),
);

test("an id of another account in a query or a body reads and changes nothing of it", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [owner, other] = [
    await register(cloud, "owner@example.org"),
    await register(cloud, "other@example.org"),
  ];
  const fixtures: AccessFixture[] = [];
  for (const createFixture of Object.values(FIXTURES))
    fixtures.push(await createFixture({ cloud, owner, secret: SECRET }));
  // Fixtures may name the same id twice, and each one costs a request per endpoint.
  const ids = [...new Set([owner.id, ...fixtures.flatMap((fixture) => fixture.ids)])];
  const signIn = ({ email, authKeyHex, post }: TestAccount) => post("/v1/auth/login", { email, authKeyHex });
  async function everything() {
    await signIn(owner);
    const exported = Object.entries((await owner.get("/v1/auth/export")).body);
    return Object.fromEntries(exported.filter(([name]) => !GROWS.includes(name)));
  }
  const before = await everything();
  // This and the next check keep the test from passing on nothing: an export without the secret,
  // or a filter that finds hardly any endpoints.
  expect(JSON.stringify(before)).toContain(SECRET);
  expect(endpoints.length).toBeGreaterThan(40);

  const leaks: string[] = [];
  for (const { method, path, schema, isBody } of endpoints) {
    // Signs in anew for each endpoint, since the clock moves on a minute per id and an earlier
    // request may have ended the session.
    await signIn(other);
    for (const id of ids) {
      cloud.clock.now += MINUTE_MS;
      // `run_id` gets the foreign id, as does a field with the format "uuid" whatever its name; a
      // `title` gets "a".
      const write = (name: string, { format }: Schema) =>
        NAMES_AN_ID.test(name) || format === "uuid" ? id : "a";
      const fields = fill(schema, { write }) as Record<string, unknown>;
      const query = new URLSearchParams(
        Object.entries(fields).map(([name, value]): [string, string] => [name, String(value)]),
      );
      const reply = await cloud.request(
        `${WEB}${path.replace(/:\w+/g, encodeURIComponent(id))}${isBody ? "" : `?${query}`}`,
        {
          method,
          headers: { cookie: other.cookieHeader() },
          ...(isBody && { body: JSON.stringify(fields) }),
        },
      );
      // A 401 would mean that the request never got as far as the check of the id, and a 500 that
      // the id broke something. Other refusals are fine.
      expect([401, 500], `${method} ${path}`).not.toContain(reply.status);
      // A stream may stay open, and reading it to its end could wait forever.
      if (/event-stream|ndjson/.test(reply.headers.get("content-type") ?? "")) await reply.body?.cancel();
      else if ((await reply.text()).includes(SECRET)) leaks.push(`${method} ${path} with ${id}`);
    }
  }
  expect(leaks).toEqual([]);
  // Compared once after all the tries, so a difference here does not tell which endpoint made it.
  expect(await everything()).toEqual(before);
});
