/** Whole YAML documents in the service. Anybody may have written them, so reading has limits. */
import { Document, isScalar, parseDocument, visit } from "yaml";
import { MAX_DOCUMENT_LENGTH } from "../../../../common/api/artifacts.ts";
import { canStandInBlock, canStandPlain, escapeUnprintable } from "../../../../common/dwp/yamlText.ts";
import { isRecord } from "../../../../common/normalise.ts";
import { badRequest, Refusal } from "../../errors.ts";

const MAX_ALIASES = 20;
const TOO_LONG = "The document is too long.";
/** The library's own check of keys takes quadratic time; see `requireUniqueKeys`. */
const READING = { uniqueKeys: false, logLevel: "error" } as const;

function requireUniqueKeys(document: Document): void {
  visit(document, {
    Map(_, { items }) {
      const seen = new Set<unknown>();
      for (const { key } of items) {
        if (!isScalar(key)) throw badRequest("Every key must be a plain text.");
        if (seen.has(key.value)) throw badRequest(`The key "${key.value}" stands twice.`);
        seen.add(key.value);
      }
    },
  });
}

/** The mapping that a text holds, as plain JSON values. Anything else is refused with a sentence. */
export function parseYamlMapping(text: string): Record<string, unknown> {
  if (text.length > MAX_DOCUMENT_LENGTH) throw badRequest(TOO_LONG);
  try {
    const document = parseDocument(text, READING);
    if (document.errors[0]) throw document.errors[0];
    requireUniqueKeys(document);
    // Writing it as JSON also finds an alias that contains itself.
    const json = JSON.stringify(document.toJS({ maxAliasCount: MAX_ALIASES }) ?? null);
    if (json.length > 2 * MAX_DOCUMENT_LENGTH) throw badRequest(TOO_LONG);
    const value: unknown = JSON.parse(json);
    if (!isRecord(value)) throw badRequest("The document must be a YAML mapping.");
    return value;
  } catch (failure) {
    if (failure instanceof Refusal) throw failure;
    throw badRequest(
      `The YAML cannot be read: ${(failure as Error).message.split("\n")[0]?.replace(/[:.]$/, "")}.`,
    );
  }
}

/** Gives each new text a style that readers of YAML 1.1 and 1.2 agree on. */
function writeDocument(document: Document): string {
  visit(document, {
    Scalar(role, scalar) {
      const { value } = scalar;
      if (typeof value !== "string") return;
      if (role !== "key" && value.trim().includes("\n") && canStandInBlock(value))
        scalar.type = "BLOCK_LITERAL";
      else scalar.type = value !== "" && canStandPlain(value) ? "PLAIN" : "QUOTE_DOUBLE";
    },
  });
  return escapeUnprintable(document.toString({ lineWidth: 0, doubleQuotedAsJSON: true }));
}

export const writeYaml = (value: object): string =>
  writeDocument(new Document(value, { aliasDuplicateObjects: false }));

/** Sets values in a valid document and keeps its comments. An undefined value removes its key. */
export function updateYaml(
  text: string,
  changes: readonly (readonly [path: string[], value: unknown])[],
): string {
  const document = parseDocument(text, READING);
  for (const [path, value] of changes) {
    if (value === undefined) document.deleteIn(path);
    else document.setIn(path, document.createNode(value));
  }
  return writeDocument(document);
}
