/*
 * Checks how addresses of the two local origins turn into packaged files and back, against a small
 * folder written to disk for the run. Each file's text names its place, so a body shows which file
 * was really served. The tests only read the folder and share one `Origins`, so their order does
 * not matter.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createOrigins, type Origins } from "./origin.ts";
import { temporaryFolder } from "./testing/testShell.ts";

let folder: string;
let origins: Origins;

beforeAll(() => {
  folder = temporaryFolder();
  // `renderer-more` begins like `renderer`, so a prefix check without the separator would let it
  // through. `..tools` begins with two dots yet is an ordinary folder inside, and must be served.
  const files = {
    "secret.txt": "secret",
    "renderer-more/secret.txt": "secret",
    "renderer/index.html": "window",
    "renderer/..tools/a b.js": "tool",
    "renderer/vendor-spa/index.html": "app",
    "renderer/vendor-spa/assets/app.js": "code",
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(folder, name, ".."), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  origins = createOrigins({ site: "corvane.example", rendererFolder: join(folder, "renderer") });
});
afterAll(() => rmSync(folder, { recursive: true }));

// The URL parser itself resolves `%2e%2e`, leaving `/secret.txt`, which `renderer` does not have.
// `..%2f` survives parsing and leaves the folder only once decoded, where the prefix check stops
// it. `%ff` makes the decoding throw.
test.each([
  ["https://desktop.corvane.example/index.html?x#y", 200, "window"],
  ["https://desktop.corvane.example/..tools/a%20b.js", 200, "tool"],
  ["https://desktop.corvane.example/%2e%2e/secret.txt", 404, "Not found"],
  ["https://desktop.corvane.example/..%2fsecret.txt", 404, "Not found"],
  ["https://desktop.corvane.example/..%2frenderer-more%2fsecret.txt", 404, "Not found"],
  ["https://desktop.corvane.example/%00", 404, "Not found"],
  ["https://desktop.corvane.example/%ff", 404, "Not found"],
  ["https://web.corvane.example/assets/app.js", 200, "code"],
  ["https://web.corvane.example/..%2findex.html", 404, "Not found"],
  ["https://web.corvane.example/missing.js", 404, "Not found"],
])("answers %s with %i", async (url, status, body) => {
  // Asked as no document, so `missing.js` gets 404 and not the web app's start page.
  const answer = await origins.answer(url, false);
  expect([answer.status, answer.body.toString()]).toEqual([status, body]);
});

test("sends the framed web app to its own origin, where every page of it is found", async () => {
  const { status, headers } = await origins.answer(
    "https://desktop.corvane.example/vendor-spa/desktop.html?path=%2Fapp",
    true,
  );
  expect([status, new Map(headers).get("location")]).toEqual([
    307,
    "https://web.corvane.example/desktop.html?path=%2Fapp",
  ]);
  // `/app/work` is no file; as a document it gets the start page.
  expect((await origins.answer("https://web.corvane.example/app/work", true)).body.toString()).toBe("app");
});

test("knows a page by its file address and back", () => {
  const file = join(folder, "renderer", "index.html");
  expect(origins.toBrowser(file)).toBe("https://desktop.corvane.example/index.html");
  expect(origins.toPublic("https://desktop.corvane.example/index.html#/chat")).toBe(
    `${pathToFileURL(file)}#/chat`,
  );
  expect(origins.toBrowser(join(folder, "secret.txt"))).toBeUndefined();
  expect(origins.toBrowser(join(folder, "renderer", "..tools", "a b.js"))).toContain("/..tools/a%20b.js");
});
