/** All of an account's data as one JSON document, indented by two spaces. Each store adds its own sections. */

/**
 * Lists are written entry by entry. One without a bound is a generator that reads its rows in pages: an open SQLite
 * iterator would block every write while the client downloads.
 */
export type ExportSections = (accountId: string) => Record<string, unknown>;

const isList = (value: unknown): value is Iterable<unknown> =>
  Array.isArray(value) || Object.prototype.toString.call(value) === "[object Generator]";

const indent = (value: unknown, spaces: string) =>
  JSON.stringify(value ?? null, null, 2).replaceAll("\n", `\n${spaces}`);

function* writeList(entries: Iterable<unknown>): Generator<string> {
  let separator = "";
  yield "[";
  for (const entry of entries) {
    yield `${separator}\n    ${indent(entry, "    ")}`;
    separator = ",";
  }
  yield separator ? "\n  ]" : "]";
}

export function createAccountExport() {
  const sources: ExportSections[] = [];
  return {
    add: (sections: ExportSections): void => void sources.push(sections),

    /** The document in pieces; `head` stands first. */
    *write(accountId: string, head: Record<string, unknown>): Generator<string> {
      let separator = "{";
      for (const sections of [() => head, ...sources])
        for (const [name, value] of Object.entries(sections(accountId))) {
          yield `${separator}\n  ${JSON.stringify(name)}: `;
          if (isList(value)) yield* writeList(value);
          else yield indent(value, "  ");
          separator = ",";
        }
      yield "\n}";
    },
  };
}
