/** The artifacts that were made without an account, or with "Local only". They stay on this computer. */
import { isoDate, refuseCommand } from "#node/commands.ts";
import { createDocumentTable } from "#node/documentTable.ts";
import type { Services } from "../services.ts";
import { type Entry, type Fields, keyOf } from "./entries.ts";

export type OwnArtifacts = ReturnType<typeof createOwnArtifacts>;

export function createOwnArtifacts({ db, now }: Pick<Services, "db" | "now">) {
  const stored = createDocumentTable<Entry>(db, "artifacts", "");
  const revoked = createDocumentTable<{ revokedAt: string }>(db, "revoked_artifacts", "");

  function save(fields: Fields, source: string): Entry {
    const entry = { ...fields, source, updatedAt: isoDate(now()) };
    stored.put(keyOf(entry), entry);
    return entry;
  }

  return {
    list: stored.list,
    add(fields: Fields, source = "user"): Entry {
      const key = keyOf(fields);
      if (revoked.find(key))
        throw refuseCommand(
          "VERSION_REVOKED",
          `${key} was revoked and cannot come back. Choose another version.`,
        );
      if (stored.find(key)) throw refuseCommand("VERSION_EXISTS", `${key} is already in the library.`);
      return save(fields, source);
    },
    update: ({ source }: Entry, fields: Fields): Entry => save(fields, source),
    remove: (entry: Entry): void => void stored.remove(keyOf(entry)),
    /** Its identity stays known, so that no other text can ever pass for it. */
    revoke: (entry: Entry): void =>
      db.transaction(() => {
        revoked.put(keyOf(entry), { revokedAt: isoDate(now()) });
        stored.remove(keyOf(entry));
      })(),
  };
}
