/** Figures are written as the reader's language writes them: "$1.542784" reads as one and a half million in German. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parseSync } from "vite";
import { expect, it } from "vitest";

/**
 * The folders below are joined to this one for reading, while the lists keep paths relative to it,
 * such as "common/…".
 */
const root = join(import.meta.dirname, "..");
const files = ["src", "renderer/src", "ui", "common"]
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: "utf8" }).map((file) => join(folder, file)),
  )
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|\/testing\//.test(file));

/**
 * Only the fields that are looked at here. In a template's pieces the value is an object with the
 * raw text; in strings and JSX text it is the text itself.
 */
interface Node {
  type: string;
  start: number;
  value?: string | { raw: string };
  children?: Node[];
  quasis?: Node[];
  left?: Node;
}

/** What stands right before a value: `words ${value}`, "words" + value, or <b>words {value}</b>. */
function textsBeforeValues({ type, children = [], quasis = [], left }: Node): Node[] {
  // A template has one piece more than it has values, and the last piece stands before none: `a
  // ${x} b` gives "a " and " b", of which "a " is kept.
  if (type === "TemplateLiteral") return quasis.slice(0, -1);
  if (type === "BinaryExpression" && left) return [left];
  return children.filter((_, at) => children[at + 1]?.type === "JSXExpressionContainer");
}

/**
 * A node without a value becomes the word "undefined" and a null value an empty text, so neither
 * ends with the sign.
 */
const endsWithDollar = ({ value }: Node): boolean =>
  (typeof value === "object" ? (value?.raw ?? "") : String(value)).endsWith("$");

function findSigns(file: string): string[] {
  const text = readFileSync(join(root, file), "utf8");
  // Spares parsing a file in which the sign doesn't occur at all.
  if (!text.includes("$")) return [];
  const found: string[] = [];
  // The parser's types know each kind of node; here all are walked alike.
  const visit = (node: unknown): void => {
    // Arrays pass here too, and Object.values below walks their items like the fields of a node.
    if (typeof node !== "object" || node === null) return;
    // The line is one more than the line breaks before the text: after two of them it is 3.
    for (const before of textsBeforeValues(node as Node))
      if (endsWithDollar(before)) found.push(`${file}:${text.slice(0, before.start).split("\n").length}`);
    Object.values(node).forEach(visit);
  };
  visit(parseSync(file, text).program);
  return found;
}

it("no page writes a dollar sign before a figure by itself, but leaves that to formatFixedUsd", () => {
  // An empty list of files would pass the checks below without reading anything, so the number
  // found is checked first.
  expect(files.length).toBeGreaterThan(500);
  expect(files.flatMap(findSigns)).toEqual([]);
});

it("no page writes decimals in a format of its own, but leaves that to formatDecimal", () => {
  const pages = files.filter((file) => !file.startsWith("common/"));
  expect(pages.filter((file) => readFileSync(join(root, file), "utf8").includes(".toFixed("))).toEqual([]);
});

it("no page writes a count with its noun by itself, but leaves that to pluralize", () => {
  // The \1 asks for the same expression again, so {total} followed by {total === 1 ? matches, but
  // {total} followed by {other === 1 ? doesn't. Without the g flag the pattern keeps no position
  // between files.
  const counted = /\{([\w.[\]]+?)(?:\.toLocaleString\(\))?\}(?:\{" "\})?\s+\$?\{\1 === 1 \?/;
  // Shows that the pattern still finds what it is meant to, as one that matches nothing would pass
  // below.
  expect(counted.test('{total} {total === 1 ? "item" : "items"}')).toBe(true);
  expect(files.filter((file) => counted.test(readFileSync(join(root, file), "utf8")))).toEqual([]);
});
