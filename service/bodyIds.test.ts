/**
 * Other accounts' ids in every query and body of the contracts, which the schemas themselves fill: a new endpoint is tried
 * by itself. `access.test.ts` tries the ids in paths.
 */
import { expect, onTestFinished, test } from "vitest";
import { z } from "zod";
import type { Contract, Endpoint } from "#common/api/contract.ts";
import { MINUTE_MS } from "#common/periods.ts";
import type { AccessFixture, CreateAccessFixture } from "./testing/areaFixtures.ts";
import { register, startTestCloud, type TestAccount, WEB } from "./testing/testCloud.ts";

const CONTRACTS = import.meta.glob<Record<string, unknown>>("../common/api/**/*.ts", { eager: true });
const FIXTURES = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
  eager: true,
  import: "default",
});
const SECRET = "only-for-the-owner";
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

type Schema = z.core.JSONSchema.BaseSchema;

/** What fits the schema, with the id wherever a field asks for one. */
function fill(schema: Schema, id: string, name = "", depth = 0): unknown {
  const ways = (schema.anyOf ?? schema.oneOf ?? schema.allOf) as Schema[] | undefined;
  if (schema.const !== undefined) return schema.const;
  if (schema.enum) return schema.enum[0];
  if (ways) return fill(ways.find(({ type }) => type !== "null") ?? {}, id, name, depth + 1);
  if (depth > 8) return undefined;
  if (schema.type === "object")
    return Object.fromEntries(
      Object.entries(schema.properties ?? {}).map(([key, part]) => [
        key,
        fill(part as Schema, id, key, depth + 1),
      ]),
    );
  if (schema.type === "array") return [fill((schema.items ?? {}) as Schema, id, name, depth + 1)];
  if (schema.type === "number" || schema.type === "integer") return Math.max(1, schema.minimum ?? 1);
  if (schema.type === "boolean") return true;
  if (schema.format === "email") return "stranger@example.org";
  if (schema.format === "date-time") return "2027-01-01T00:00:00Z";
  return NAMES_AN_ID.test(name) || schema.format === "uuid" ? id : "a";
}

const endpoints = Object.values(CONTRACTS)
  .flatMap((module) => Object.values(module))
  .filter((value): value is Contract => typeof value === "object" && value !== null && !Array.isArray(value))
  .flatMap((contract) => Object.entries(contract))
  .filter(([key, endpoint]) => /^[A-Z]+ \//.test(key) && endpoint.access === "account")
  .flatMap(([key, { body, query }]: [string, Endpoint]) => {
    const schema = body ?? query;
    if (!schema) return [];
    const written = z.toJSONSchema(schema, { io: "input", unrepresentable: "any", reused: "inline" });
    const [method = "", path = ""] = key.split(" ");
    const asksForId = /"(?:\w*_)?ids?":|"\w+Ids?":/.test(JSON.stringify(written));
    return asksForId ? [{ method, path, schema: written, isBody: Boolean(body) }] : [];
  });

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
  const ids = [...new Set([owner.id, ...fixtures.flatMap((fixture) => fixture.ids)])];
  const signIn = ({ email, authKeyHex, post }: TestAccount) => post("/v1/auth/login", { email, authKeyHex });
  async function everything() {
    await signIn(owner);
    const exported = Object.entries((await owner.get("/v1/auth/export")).body);
    return Object.fromEntries(exported.filter(([name]) => !GROWS.includes(name)));
  }
  const before = await everything();
  expect(JSON.stringify(before)).toContain(SECRET);
  expect(endpoints.length).toBeGreaterThan(40);

  const leaks: string[] = [];
  for (const { method, path, schema, isBody } of endpoints) {
    await signIn(other);
    for (const id of ids) {
      cloud.clock.now += MINUTE_MS;
      const fields = fill(schema, id) as Record<string, unknown>;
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
      expect([401, 500], `${method} ${path}`).not.toContain(reply.status);
      if (/event-stream|ndjson/.test(reply.headers.get("content-type") ?? "")) await reply.body?.cancel();
      else if ((await reply.text()).includes(SECRET)) leaks.push(`${method} ${path} with ${id}`);
    }
  }
  expect(leaks).toEqual([]);
  expect(await everything()).toEqual(before);
});
