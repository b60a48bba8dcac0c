/** What a JSON Schema gives the YAML editor: marks on wrong values, completion, and hover texts. */
import { Validator } from "@cfworker/json-schema";
import { autocompletion, type CompletionContext, type CompletionResult } from "@codemirror/autocomplete";
import { yamlLanguage } from "@codemirror/lang-yaml";
import { type Diagnostic, linter } from "@codemirror/lint";
import { hoverTooltip } from "@codemirror/view";
import { isMap, isNode, isScalar, isSeq, type Node, parseDocument } from "yaml";
import { errorText } from "../helpers/errorText.ts";

type Path = readonly (string | number)[];

/** The keywords that the editor reads. */
export interface YamlSchema {
  /**
   * Completion reads `properties`, `items` and `enum`, and the hover text also `description`; the
   * other keywords take effect through the `Validator` alone.
   */
  readonly type?: "object" | "array" | "string" | "number" | "integer" | "boolean";
  readonly description?: string;
  readonly enum?: string[];
  readonly pattern?: string;
  readonly format?: string;
  readonly minimum?: number;
  readonly required?: string[];
  readonly properties?: Record<string, YamlSchema>;
  readonly items?: YamlSchema;
}

function schemaAt(schema: YamlSchema, path: Path): YamlSchema | undefined {
  let at: YamlSchema | undefined = schema;
  // A number steps into `items`, a string into `properties`. Once a step finds no schema, `at`
  // stays undefined for the rest of the path.
  for (const key of path) at = typeof key === "number" ? at?.items : at?.properties?.[key];
  return at;
}

/** What the schema finds wrong, each mark on the text of its value. */
export function findProblems(validator: Validator, text: string): Diagnostic[] {
  const document = parseDocument(text);
  if (document.errors.length > 0) {
    return document.errors.map(({ pos: [from, to], message }) => ({ from, to, severity: "error", message }));
  }
  let data: unknown;
  try {
    data = document.toJS();
  } catch (failure) {
    // An alias without its anchor parses, but has no value.
    return [{ from: 0, to: 0, severity: "error", message: errorText(failure) }];
  }
  // An empty document has the value null. Checked as an empty object, it is told which required
  // keys it lacks, not that its type is wrong.
  const { errors } = validator.validate(data ?? {});
  const own = errors.filter(({ keyword }) => keyword !== "properties" && keyword !== "items"); // the rest repeat these
  return own.map(({ instanceLocation, error }) => {
    // The location is a URI fragment: `#/rules/0/type` gives `rules`, `0`, `type`. `~1` must be
    // decoded before `~0`, since `~01` stands for `~1` and the other order would turn it into a
    // slash.
    const path = instanceLocation
      .split("/")
      .slice(1)
      .map((key) => decodeURI(key).replace(/~1/g, "/").replace(/~0/g, "~"));
    const node = path.length > 0 ? document.getIn(path, true) : document.contents;
    const [from, to] = (isNode(node) && node.range) || [0, 0];
    // A problem of the whole document, such as a missing key at the top, gets a mark of no width
    // at its start, so that not all the text is underlined.
    return { from, to: path.length > 0 ? to : from, severity: "warning", message: error };
  });
}

/** The keys that fit at the cursor, or the values that its key may take. */
export function complete(schema: YamlSchema, context: CompletionContext): CompletionResult | null {
  const { state, pos } = context;
  const line = state.doc.lineAt(pos);
  const before = line.text.slice(0, pos - line.from);
  const path: (string | number)[] = [];
  // Dashes count as indentation, so in `  - type: x` the key starts at 4, level with a `note` on
  // the line below.
  let indent = before.search(/[^\s-]|$/);
  for (let n = line.number - 1; n > 0 && indent > 0; n--) {
    const [, lead = "", key] = /^([\s-]*)([\w-]+):/.exec(state.doc.line(n).text) ?? [];
    // From indent 4, `  - type: x` is a sibling and is passed over; `rules:` at 0 is the parent,
    // goes to the front of the path and ends the walk.
    if (key === undefined || lead.length >= indent) continue;
    path.unshift(key);
    indent = lead.length;
  }
  const parent = schemaAt(schema, path);
  // The path holds no list positions, so for a list the keys come from its `items`.
  const fields = (parent?.items ?? parent)?.properties;
  const from = context.matchBefore(/[\w@/-]*/)?.from ?? pos;
  const key = /([\w-]+):\s+\S*$/.exec(before)?.[1];
  if (key !== undefined) {
    const values = fields?.[key]?.enum;
    // After `key: ` only values fit, so without an `enum` nothing is offered, not even keys.
    return values ? { from, options: values.map((label) => ({ label })) } : null;
  }
  if (!fields) return null;
  return { from, options: Object.keys(fields).map((label) => ({ label, apply: `${label}: ` })) };
}

/** The path of keys and list positions down to the text at `pos`. */
function pathAt(node: Node | null | undefined, pos: number, path: Path = []): Path | null {
  // Null means that `pos` lies outside this node and the caller tries the next child; a path, even
  // an empty one, is a hit.
  if (!node?.range || pos < node.range[0] || pos > node.range[1]) return null;
  if (isMap<Node, Node | null>(node)) {
    for (const { key, value } of node.items) {
      const inner = [...path, isScalar(key) ? String(key.value) : ""];
      if (key.range && pos >= key.range[0] && pos <= key.range[1]) return inner;
      const hit = pathAt(value, pos, inner);
      if (hit) return hit;
    }
  }
  if (isSeq<Node>(node)) {
    for (const [i, item] of node.items.entries()) {
      const hit = pathAt(item, pos, [...path, i]);
      if (hit) return hit;
    }
  }
  return path;
}

export function schemaExtensions(schema: YamlSchema) {
  // One validator serves every check with this schema; `false` makes it collect all errors instead
  // of stopping at the first.
  const validator = new Validator(schema, "2020-12", false);
  return [
    autocompletion({ icons: false }),
    yamlLanguage.data.of({ autocomplete: (context: CompletionContext) => complete(schema, context) }),
    linter((view) => findProblems(validator, view.state.doc.toString())),
    hoverTooltip((view, pos) => {
      const path = pathAt(parseDocument(view.state.doc.toString()).contents, pos);
      const text = path && schemaAt(schema, path)?.description;
      return text
        ? {
            pos,
            create: () => ({ dom: Object.assign(document.createElement("div"), { textContent: text }) }),
          }
        : null;
    }),
  ];
}
