/**
 * Every endpoint that a client names is served. The compiler holds `clientFor` to a contract, but knows neither whether
 * an area mounts that contract, nor the paths that the daemon, the core and some pages write out.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startTestCloud } from "./testing/testCloud.ts";

const ROOT = join(import.meta.dirname, "..");
const CLIENTS = ["src", "renderer/src", "core", "daemon", "cli"];
/** Tests make paths up. */
const NO_CALLER = /\.test\.|\/testing\//;
/** Only listed, among the paths whose 401 renews no session. */
const NEVER_CALLED = ["/v1/oauth/setup-encryption"];

/** `"GET /v1/projects/:id"` */
const ROUTE_KEY = /["`](GET|POST|PUT|PATCH|DELETE) (\/[^"`]*)/g;
/** `"/v1/projects"`, also after a base address or inside `apiClient.get<…>(`. */
const WRITTEN_PATH = /(?:\.(get|post|put|patch|delete)(?:<[^(]*>)?\(\s*)?["`}](\/(?:v1|api)\/[^"`?\s]*)/g;

interface Call {
  readonly file: string;
  readonly method: string | undefined;
  readonly path: string;
}

function listCalls(): Call[] {
  return CLIENTS.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" }).map((name) => `${folder}/${name}`),
  )
    .filter((file) => /\.tsx?$/.test(file) && !NO_CALLER.test(file))
    .flatMap((file) => {
      const source = readFileSync(join(ROOT, file), "utf8")
        .replace(/^\s*(?:\/\/|\/?\*).*$/gm, "")
        .replace(/\/\$\{[^{}]*\}/g, "/*");
      return [...source.matchAll(ROUTE_KEY), ...source.matchAll(WRITTEN_PATH)].map(
        ([, method, path = ""]) => ({
          file,
          method: method?.toUpperCase(),
          path,
        }),
      );
    });
}

/** A path without a method may be a beginning, to which its file adds the rest. So is one that runs into a `${…}`. */
function reaches({ method, path }: Call, endpoint: { method: string; path: string }): boolean {
  const [fixed = "", rest] = path.split("${");
  const called = fixed.split("/").filter(Boolean);
  const served = endpoint.path.split("/").filter(Boolean);
  if (method && (method !== endpoint.method || (rest === undefined && called.length !== served.length)))
    return false;
  return called.every(
    (word, at) => at < served.length && (word === "*" || word === served[at] || served[at]?.startsWith(":")),
  );
}

test("every endpoint that a page, the core, the daemon or the tool calls is served", () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const endpoints = cloud.endpoints.flatMap((served) => [served, { ...served, path: `/api${served.path}` }]);
  const calls = listCalls().filter(({ path }) => !NEVER_CALLED.includes(path));

  expect(calls.length, "the scan finds the calls").toBeGreaterThan(400);
  expect(calls.filter((call) => !endpoints.some((endpoint) => reaches(call, endpoint)))).toEqual([]);
});
