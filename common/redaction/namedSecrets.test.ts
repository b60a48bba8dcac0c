/*
 * Writes a thousand reproducible keys into snippets of settings, code, markup and prose, and
 * expects redaction to leave no piece of them readable. Each row of a table pairs a title with a
 * function that puts a key into its snippet; findLeaks calls it for a list of keys and returns
 * those that still show, so an empty array means success. The lists narrow from table to table:
 * all keys, then random ones, then long ones. The last test asks the reverse, that the project's
 * own files give no contextual finding.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DETECTORS } from "./detectors.ts";
import { detectorsOf } from "./pseudonyms.ts";
import { detect, redact } from "./redaction.ts";

/**
 * A digest has 32 bytes, so 64 hex digits or 44 characters of base64, and the forms below cut what
 * they need from it. The same seed gives the same bytes, so a failure can be repeated.
 */
const bytesOf = (seed: number) => createHash("sha256").update(`key ${seed}`).digest();
/**
 * A byte picks a word by its remainder: 30 % 14 is 2, "river". Four of them with hyphens make at
 * least 23 characters and hold no digit.
 */
const WORDS =
  "otter maple river stone copper lantern velvet harbor meadow pepper tulip anchor saddle walnut".split(" ");

/** The same thousand in each run: chance gives some few kinds of digits, or none. */
const KEYS: readonly ((seed: number) => string)[] = [
  (seed) => bytesOf(seed).toString("hex").slice(0, 32),
  (seed) => bytesOf(seed).toString("hex").slice(0, 16).toUpperCase(),
  (seed) => bytesOf(seed).toString("base64"),
  (seed) => bytesOf(seed).toString("base64url").slice(0, 24),
  (seed) =>
    bytesOf(seed)
      .toString("hex")
      .replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, "$1-$2-$3-$4-$5"),
  (seed) => [...bytesOf(seed).subarray(0, 4)].map((byte) => WORDS[byte % WORDS.length]).join("-"),
];
/**
 * The forms take turns by remainder, so seed 7 gets the second one, 16 capital hex digits. The
 * first four forms have 167 keys each, the last two 166.
 */
const keys = Array.from({ length: 1_000 }, (_, seed) => KEYS[seed % KEYS.length]?.(seed) ?? "");

/**
 * The first item fills the %s in a test's title, the second writes the snippet around a key.
 */
type Place = [place: string, write: (key: string) => string];

function findLeaks(sought: readonly string[], write: Place[1]): string[] {
  return sought.filter((key) => {
    const text = write(key);
    // A key counts as leaked if one stretch of eight characters survives, not only if all of it
    // does. A UUID of 36 characters gives four pieces, and its last four characters are not looked
    // for. Where the snippet holds the key only percent-encoded, as base64 with its "=" in a
    // query, the pieces come from that form, or they would match nothing.
    const pieces = (text.includes(key) ? key : encodeURIComponent(key)).match(/.{8}/g) ?? [];
    // Both sets of detectors have to hide the key on their own; a leak with either one is a leak.
    return [DETECTORS, detectorsOf("secrets")].some((detectors) => {
      const { redacted } = redact(text, { detectors });
      return pieces.some((piece) => redacted.includes(piece));
    });
  });
}

// These rows run with all six forms, also the words without digits, so a snippet belongs here only
// if it gives away even a key that reads like a phrase.
test.each<Place>([
  ["a file of settings", (key) => `PORT=80\nAPI_KEY=${key}\nDEBUG=1`],
  ["settings with quotes", (key) => `export STRIPE_SECRET='${key}'`],
  ["a framework's settings", (key) => `SECRET_KEY_BASE=${key}`],
  ["settings of any service", (key) => `OPENWEATHER_KEY=${key}`],
  ["JSON", (key) => JSON.stringify({ api_key: key, city: "Oslo" })],
  ["JSON in JSON", (key) => JSON.stringify({ body: JSON.stringify({ accessToken: key }) })],
  ["YAML", (key) => `weather:\n  api_key: ${key}\n  city: Oslo`],
  ["TOML", (key) => `auth_token = "${key}"`],
  ["a header", (key) => `X-Api-Key: ${key}\r\nAccept: */*`],
  ["an authorization", (key) => `Authorization: Bearer ${key}`],
  ["a cookie", (key) => `Cookie: sessionid=${key}; theme=dark`],
  ["a cookie that is set", (key) => `Set-Cookie: PHPSESSID=${key}; path=/`],
  ["a query", (key) => `https://api.example/v1?city=Oslo&api_key=${encodeURIComponent(key)}&units=c`],
  ["an option", (key) => `deploy --api-key ${key} --force`],
  ["a command", (key) => `curl -H "X-Auth-Token: ${key}" https://api.example`],
  ["a container's file", (key) => `ENV API_KEY ${key}`],
  ["TypeScript", (key) => `const apiKey = "${key}";`],
  ["Python", (key) => `os.environ["API_KEY"] = '${key}'`],
  ["PHP", (key) => `define('API_KEY', '${key}');`],
  ["XML", (key) => `<apiKey>${key}</apiKey>`],
  ["a table", (key) => `| API key | ${key} |`],
  ["a sentence", (key) => `My API key is ${key}.`],
  ["what holds without the environment", (key) => `const key = process.env.API_KEY ?? "${key}";`],
  ["a pair in YAML", (key) => `- name: API_TOKEN\n  value: ${key}\n- name: PORT\n  value: "80"`],
  ["a pair in JSON", (key) => JSON.stringify({ key: "access_token", value: key }, null, 2)],
  ["a pair in XML", (key) => `<add key="ApiKey" value="${key}" />`],
  ["a list of properties", (key) => `<key>ApiToken</key>\n  <string>${key}</string>`],
  ["a variable's default", (key) => `variable "api_key" {\n  type = string\n  default = "${key}"\n}`],
  ["a constant with a type", (key) => `const API_KEY: &str = "${key}";`],
  ["a block of YAML", (key) => `api_key: >-\n  ${key}\nport: 1`],
  ["a cluster's secret", (key) => `kind: Secret\nmetadata:\n  name: shop\ndata:\n  stripe: ${key}`],
])("none of a thousand keys leaves in %s", (_, write) => {
  // Comparing with an empty array makes a failure print the leaked keys themselves.
  expect(findLeaks(keys, write)).toEqual([]);
});

/** Words between hyphens may be anything there. */
const randomKeys = keys.filter((key) => /\d/.test(key) && /[a-z]/i.test(key));

// Some rows write the key twice. Both places must be hidden, since a piece left in either is found
// in the redacted text.
test.each<Place>([
  ["a purpose", (key) => `The API key for the weather station is ${key}.`],
  ["a remark", (key) => `API key (production): ${key}`],
  ["a line of its own", (key) => `## Access token\n\n\`\`\`\n${key}\n\`\`\``],
  ["German", (key) => `Der API-Schlüssel lautet ${key}`],
  ["French", (key) => `Clé API : ${key}`],
  ["a list below a heading", (key) => `## API keys\n\n- tides: ${key}\n- waves: ${key}`],
  ["a list in YAML", (key) => `api_keys:\n  - ${key}\n  - ${key}`],
  ["an array", (key) => `const apiKeys = [\n  "${key}",\n  "${key}",\n];`],
  ["an object", (key) => `tokens = {"tides": "${key}", "waves": "${key}"}`],
  ["a constant in brackets", (key) => `SECRET_KEY = (\n    "${key}"\n)`],
  ["a column of keys", (key) => `| Service | Key |\n|---|---|\n| tides | ${key} |`],
  ["a message", (key) => `Hi Ben, here is the key for the tides: ${key}`],
  ["Slovak", (key) => `API kľúč: ${key}`],
  ["the name of a service that ends like a number's", (key) => `API klíč Fakturoid: ${key}`],
  ["one that has a capital before that", (key) => `API key SendGrid: ${key}`],
  ["a French message", (key) => `Bonjour Ben, voici la clé Marées : ${key}`],
  ["a call's second argument", (key) => `os.getenv("API_KEY", "${key}")`],
  ["a comparison", (key) => `if (request.headers["x-api-key"] !== "${key}") refuse();`],
])("none of a thousand random keys leaves behind %s", (_, write) => {
  expect(findLeaks(randomKeys, write)).toEqual([]);
});

test.each<Place>([
  ["a plain name", (key) => `key = "${key}"`],
  ["a service's name", (key) => `export OPENWEATHER=${key}`],
  ["a call", (key) => `const station = new WeatherStation("${key}");`],
  ["a client's second argument", (key) => `const tides = new Client("https://tides.example", "${key}");`],
  ["a link", (key) => `https://api.example/data?q=Oslo&appid=${encodeURIComponent(key)}`],
  ["a request's parameters", (key) => `params={"q": "Oslo", "appid": "${key}", "units": "metric"}`],
  ["an app's number in settings", (key) => `weather:\n  appid: ${key}`],
  ["a path", (key) => `https://maker.example/trigger/rain/with/key/${key}`],
  ["an authorization of a kind of its own", (key) => `Authorization: Tides-Auth-Key ${key}`],
  ["an invitation", (key) => `https://shop.example/reset-password/${key}`],
  ["an address", (key) => `https://${key}@git.example/shop.git`],
])("no long key leaves in %s", (_, write) => {
  // Of the forms only the 32 hex digits and those base64url keys without a hyphen pass: 16 digits
  // are too short, and "=" or "-" is no word character.
  const long = randomKeys.filter((key) => /^\w{24,}$/.test(key));
  expect(findLeaks(long, write)).toEqual([]);
});

/**
 * Takes sources, styles and documents from all levels below a folder. Tests and what lies in a
 * testing folder are left out, as their made-up keys would be findings.
 */
const listFiles = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile() && /(?<!\.test)\.(?:tsx?|md|css)$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => !path.includes("/testing/"));

test("an ordinary project's files lose nothing", () => {
  // The folders are relative to the project's root, two levels above this one. A folder that is
  // renamed or removed makes the test throw instead of passing with fewer files.
  const root = join(import.meta.dirname, "../..");
  const found = ["service/services", "src/lib", "core", "docs", "common/help"]
    .flatMap((folder) => listFiles(join(root, folder)))
    .flatMap((path) => {
      const text = readFileSync(path, "utf8");
      // Only the rule that goes by context counts here; findings of other rules don't fail the
      // test.
      return detect(text)
        .filter(({ rule }) => rule.id === "contextual_secret")
        .map(({ start, end }) => `${path}: ${text.slice(start, end)}`);
    });
  expect(found).toEqual([]);
});
