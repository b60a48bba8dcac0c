/** A disk that has no room for some writes. */
import type { Database } from "#node/database.ts";

/** The writes are named as in "INSERT ON sessions". The returned function makes room for them. */
export function fillDisk(db: Database, ...writes: readonly string[]): () => void {
  db.function("write_to_full_disk", () => {
    throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  });
  const triggers = writes.map((write, at) => ({ name: `full_disk_${at}`, write }));
  for (const { name, write } of triggers)
    db.exec(`CREATE TEMP TRIGGER ${name} BEFORE ${write} BEGIN SELECT write_to_full_disk(); END`);
  return () => {
    for (const { name } of triggers) db.exec(`DROP TRIGGER ${name}`);
  };
}
