/**
 * The folders that the user has granted to work on this computer, and what an agent can do there: look, read
 * and write. Credentials and the repository's own records stay out of reach.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { asRecord, cutText } from "../../../common/normalise.ts";
import { createGrantStore } from "../../../core/runtime/work/workGrants.ts";
import { writeOwnerFile } from "../../../core/shared/ownerFiles.ts";
import { isCredentialFile, isCredentialFolder } from "../../../core/shared/sensitivePaths.ts";
import { refuse } from "../../commands.ts";

/**
 * Lets an agent list, read and write files under granted folders, which it addresses by label and
 * never by their real path. configure replaces the grants as a whole and gives each a label; place
 * turns a labelled path into a real one or refuses it. The file operations wait for place before
 * they touch the disk.
 */
const READ_MAX = 60_000;
const LISTED = 500;

export type Repositories = ReturnType<typeof createRepositories>;

export function createRepositories() {
  let grants = createGrantStore();
  let enabled = false;

  /** "project/src/a.ts" names a file in the granted folder "project". */
  async function place(given: unknown): Promise<string> {
    // Both kinds of slash separate, and empty parts vanish: "/project//src/a.ts" gives the name
    // "project" and the parts "src" and "a.ts".
    const [name = "", ...parts] = cutText(given, 4_096)
      .split(/[/\\]+/)
      .filter(Boolean);
    const grant = grants.list().find(({ label }) => label === name);
    if (!grant) throw refuse("PATH_FORBIDDEN", "That path lies in none of the granted folders.");
    // Each part is checked as a folder name, the last one as a file name too.
    if (parts.includes(".git") || parts.some(isCredentialFolder) || isCredentialFile(parts.at(-1) ?? ""))
      throw refuse("PATH_FORBIDDEN", "Credentials and version control records are out of reach.");
    // Parts such as ".." are left to the grant store to resolve. Whatever makes it fail, the
    // caller gets the same refusal.
    return grants.resolveWithinGrant(grant.id, parts.join("/")).catch(() => {
      throw refuse("PATH_FORBIDDEN", "That path leads out of the granted folder.");
    });
  }

  return {
    enabled: () => enabled,
    names: () => (enabled ? grants.list().map(({ label }) => label) : []),

    /** Takes the place of everything that was granted before. */
    configure(repos: unknown, on: unknown): void {
      const labels = new Set<string>();
      const listed = Object.entries(asRecord(repos)).flatMap(([id, path]) => {
        if (typeof path !== "string" || path === "") return [];
        const name = basename(path) || "repository";
        let label = name;
        // Labels must be unique, because place takes the first match. Folders /a/app, /b/app and
        // /c/app become "app", "app-2" and "app-3".
        for (let count = 2; labels.has(label); count++) label = `${name}-${count}`;
        labels.add(label);
        return [{ id, path, label, createdAt: "" }];
      });
      grants = createGrantStore({ load: () => listed });
      // Only a literal true switches this on, and only if at least one usable path was listed.
      enabled = on === true && listed.length > 0;
    },

    async list(path: unknown): Promise<string[]> {
      const entries = await readdir(await place(path), { withFileTypes: true });
      // Entries past the limit are dropped without notice. A link to a folder gets no slash, since
      // the entry describes the link itself.
      return entries.slice(0, LISTED).map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
    },
    async read(path: unknown): Promise<string> {
      const file = await place(path);
      if (!(await stat(file)).isFile()) throw refuse("NOT_A_FILE", "That is no file.");
      const content = await readFile(file);
      // A zero byte is taken as the sign of a binary file, so text in UTF-16 is usually refused
      // too. The bytes are checked before decoding, and the length is cut after it.
      if (content.includes(0)) throw refuse("NOT_A_TEXT", "That file holds no text.");
      return content.toString("utf8").slice(0, READ_MAX);
    },
    async write(path: unknown, content: unknown): Promise<void> {
      await writeOwnerFile(await place(path), cutText(content, 1_000_000));
    },
  };
}
