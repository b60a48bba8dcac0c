/** An index of the definitions in source files that the user has added to the local context. */
import { requiredText } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

/** The lines that define something, in the languages that people mostly write. */
const DEFINITION =
  /^[ \t]*(?:(?:export|default|public|private|protected|internal|static|final|abstract|async|pub(?:\([a-z]+\))?|declare)[ \t]+)*(?:function\*?|class|interface|enum|type|struct|trait|impl|fn|def|func|module|namespace|record|const|let|var)[ \t]+[A-Za-z_$][\w$]*/gm;

export const code = (({ db, now }) => {
  db.exec(
    "CREATE TABLE IF NOT EXISTS code_files (path TEXT PRIMARY KEY, symbols INTEGER NOT NULL, indexed_at INTEGER NOT NULL) STRICT",
  );
  return {
    commands: defineCommands({
      CODE_INDEX(args) {
        const path = requiredText(args, "file_path", 4_096);
        const source = typeof args.source === "string" ? args.source : "";
        const symbols = source.match(DEFINITION)?.length ?? 0;
        db.prepare("INSERT OR REPLACE INTO code_files VALUES (?, ?, ?)").run(path, symbols, now());
        return { symbols };
      },
      CODE_UNINDEX(args) {
        const path = requiredText(args, "file_path", 4_096);
        // A folder is added file by file and removed as a whole.
        db.prepare(
          "DELETE FROM code_files WHERE path = $path OR substr(path, 1, length($path) + 1) IN ($path || '/', $path || '\\')",
        ).run({ path });
        return { removed: true };
      },
      GET_CODE_STATS() {
        const { symbols, at } = db
          .prepare<[], { symbols: number; at: number | null }>(
            "SELECT coalesce(sum(symbols), 0) AS symbols, max(indexed_at) AS at FROM code_files",
          )
          .get() ?? { symbols: 0, at: null };
        return { symbols, ...(at !== null && { lastIndexedAt: new Date(at).toISOString() }) };
      },
    }),
  };
}) satisfies CreateCommandGroup;
