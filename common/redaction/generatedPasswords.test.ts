/*
 * Measures the detector from both sides: how many random passwords slip through, and whether code
 * and rules are taken for passwords. The first test writes the same generated passwords into
 * several kinds of text and runs the whole hiding over them, allowing a small share to stay. The
 * second asks `findGeneratedPasswords` alone and allows no find.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { findGeneratedPasswords } from "./generatedPasswords.ts";
import { createPseudonyms } from "./pseudonyms.ts";

/** Of all signs that a keyboard has, and the same in each run. */
const makePassword = (seed: number) =>
  [...createHash("sha256").update(`password ${seed}`).digest().subarray(0, 16)]
    .map((byte) => String.fromCharCode(33 + (byte % 94)))
    .join("");
const passwords = Array.from({ length: 300 }, (_, seed) => makePassword(seed));

test.each<[place: string, write: (password: string) => string]>([
  ["a file of settings", (one) => `DB_PASSWORD=${one}\nHOST=x`],
  ["YAML", (one) => `password: ${one}\n`],
  ["JSON", (one) => JSON.stringify({ user: "mara", password: one })],
  ["XML", (one) => `<password>${one.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</password>`],
  ["a table", (one) => `name,user,password\nrouter,admin,"${one.replaceAll('"', '""')}"`],
  ["a sentence", (one) => `My wifi password is ${one}`],
  ["a note", (one) => `Password for the router: ${one}`],
  ["German", (one) => `Mein Passwort lautet ${one}`],
])("nearly no password of all signs leaves in %s", (_, write) => {
  const { hide } = createPseudonyms("balanced");
  const left = passwords.filter((one) => {
    const hidden = hide(write(one));
    // A password counts as left if six signs in a row survive. Of its 16 signs, the last full
    // window starts at 10; later slices would be shorter and match by chance.
    return [...one].some((_sign, at) => at <= 10 && hidden.includes(one.slice(at, at + 6)));
  });
  // Some few look like words or code by chance.
  expect(left.length).toBeLessThan(0.16 * passwords.length);
});

// Each text holds a name that the detector looks for, so its candidates do get judged:
// `Uint8Array(32).fill(7` falls out by `Array(`.
test.each([
  'const password = await getPassword("admin", user.id);',
  "const PASSWORD = /^(?=.*\\d)(?=.*[a-z]).{8,}$/;",
  "password: new Uint8Array(32).fill(7),",
  "connect(process.env.DB_URL ?? urlOf(host, 5432))",
  '{"label":"Password"},{"tabId":"2","isOpen":true},{"tabId":"3","url":"http://x.example"}',
  "password must have 8 signs, e.g. letters, digits and !#$%&",
])("code and rules are none: %s", (text) => {
  expect([...findGeneratedPasswords(text)]).toEqual([]);
});
