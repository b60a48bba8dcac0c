/** How much of the database is whose. A table belongs to whom it names, or to whose rows it hangs on. */
import Database from "better-sqlite3";

interface Reference {
  readonly from: string;
  readonly to: string;
  readonly table: string;
}

/** No foreign key says this one: pieces are stored before their conversation. Those that nobody names any more count for nobody. */
const PIECES: Reference = { from: "revision", to: "revision", table: "conversations" };
/** What a row takes besides its texts, with its places in the indexes. */
const ROW_BYTES = 100;

/** By account. It reads no large values, but every row: a thread's work. */
export function countStoredBytes(file: string): Map<string, number> {
  const db = new Database(file, { readonly: true, timeout: 5_000 });
  try {
    const read = <Row>(sql: string, ...values: unknown[]) => db.prepare<unknown[], Row>(sql).all(...values);
    const referencesOf = (table: string): Reference[] =>
      table === "conversation_pieces"
        ? [PIECES]
        : read<Reference>(
            `SELECT "from", coalesce("to", (SELECT name FROM pragma_table_info("table") WHERE pk = 1)) AS "to", "table"
             FROM pragma_foreign_key_list(?) ORDER BY "table" != 'accounts', "from" != 'account_id'`,
            table,
          );

    /** The account of a table's row, as an expression. */
    function ownerOf(table: string, below: readonly string[] = []): string | undefined {
      if (below.includes(table)) return undefined;
      for (const { from, to, table: parent } of referencesOf(table)) {
        if (parent === "accounts") return `${table}.${from}`;
        const owner = ownerOf(parent, [...below, table]);
        if (owner) return `(SELECT ${owner} FROM ${parent} WHERE ${parent}.${to} = ${table}.${from})`;
      }
      return undefined;
    }

    const stored = new Map<string, number>();
    for (const { name } of read<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table'")) {
      const owner = name !== "accounts" && ownerOf(name);
      if (!owner) continue;
      const columns = read<{ name: string }>(
        "SELECT name FROM pragma_table_info(?) WHERE type != 'INTEGER'",
        name,
      ).map((column) => `ifnull(octet_length(${column.name}), 0)`);
      const sizes = `SELECT ${owner} AS account, total(${[ROW_BYTES, ...columns].join(" + ")}) AS bytes FROM ${name} GROUP BY 1`;
      for (const { account, bytes } of read<{ account: string | null; bytes: number }>(sizes))
        if (account) stored.set(account, (stored.get(account) ?? 0) + bytes);
    }
    return stored;
  } finally {
    db.close();
  }
}
