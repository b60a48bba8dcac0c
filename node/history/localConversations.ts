/** The conversations in which a model on this computer has answered. No vendor gets one unless its user says so. */
import type { Database } from "../database.ts";

export function createLocalConversations(db: Database) {
  db.exec("CREATE TABLE IF NOT EXISTS local_conversations (id TEXT PRIMARY KEY, model TEXT NOT NULL) STRICT");

  const keepHere = (id: string, model: string): void =>
    // The web app names the vendor too.
    void db
      .prepare("INSERT OR REPLACE INTO local_conversations VALUES (?, ?)")
      .run(id, model.replace(/^ollama:/, ""));

  return {
    keepHere,
    findLocalModel: (id: string): string | undefined =>
      db.prepare<[string], string>("SELECT model FROM local_conversations WHERE id = ?").pluck().get(id),

    /** Whose its latest answer is. With a vendor's, its user has let it go. */
    noteAnswer(id: string, vendor: string, model: string): void {
      if (vendor === "ollama") keepHere(id, model);
      else db.prepare("DELETE FROM local_conversations WHERE id = ?").run(id);
    },
  };
}
