/** Writes a JSON document in pieces: with many years in it, it is longer than the longest text that a program can hold. */

const isList = (value: unknown): value is Iterable<unknown> =>
  Array.isArray(value) || Object.prototype.toString.call(value) === "[object Generator]";

const indent = (value: unknown, spaces: string) =>
  JSON.stringify(value ?? null, null, 2).replaceAll("\n", `\n${spaces}`);

const isLate = <Late>(entry: unknown): entry is Late => typeof entry === "function";

function* writeList<Late>(entries: Iterable<unknown>): Generator<string | Late> {
  let separator = "";
  yield "[";
  for (const entry of entries) {
    yield `${separator}\n    `;
    yield isLate<Late>(entry) ? entry : indent(entry, "    ");
    separator = ",";
  }
  yield separator ? "\n  ]" : "]";
}

/**
 * An object, indented by two spaces. A list in it, or a generator, is written entry by entry. A function among the entries
 * comes as it is: whoever writes the pieces calls it for that entry's JSON.
 */
export function* writeJsonObject<Late = never>(
  members: Iterable<readonly [name: string, value: unknown]>,
): Generator<string | Late> {
  let separator = "{";
  for (const [name, value] of members) {
    yield `${separator}\n  ${JSON.stringify(name)}: `;
    if (isList(value)) yield* writeList<Late>(value);
    else yield indent(value, "  ");
    separator = ",";
  }
  yield "\n}";
}
