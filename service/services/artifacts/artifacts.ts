/** An account's artifacts of every kind. Each kind has an order, in which its artifacts are listed and applied. */
import { createHash, randomUUID } from "node:crypto";
import type { Artifact } from "#common/api/artifacts.ts";
import { TEXT_KIND } from "#common/dwp/artifactForm.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden, notFound, refuse } from "../../errors.ts";
import { createInTurns } from "../../loopTurns.ts";
import { createAccountExport } from "../accountExport.ts";
import { createEncryption } from "../encryption.ts";
import { createListLimit } from "../wholeLists.ts";
import { BUILT_IN_ARTIFACTS } from "./builtIn.ts";
import { type ArtifactFields, requireValidDocument } from "./validate.ts";

const MAX_PER_ACCOUNT = 1_000;

const BUILT_IN_DIGEST = createHash("sha256").update(JSON.stringify(BUILT_IN_ARTIFACTS)).digest();

const STEPS = [
  `CREATE TABLE artifacts (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    kind TEXT NOT NULL, artifact_id TEXT NOT NULL, slug TEXT NOT NULL, position INTEGER NOT NULL,
    enabled INTEGER NOT NULL, updated_at INTEGER NOT NULL, content BLOB NOT NULL, UNIQUE (account_id, kind, artifact_id)
  ) STRICT;
  CREATE INDEX artifacts_in_order ON artifacts (account_id, kind, position)`,
  `CREATE TABLE artifact_revocations (
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, kind TEXT NOT NULL, artifact_id TEXT NOT NULL,
    version TEXT NOT NULL, revoked_at INTEGER NOT NULL, PRIMARY KEY (account_id, kind, artifact_id, version)
  ) STRICT`,
];

interface Row {
  readonly id: string;
  readonly account_id: string;
  readonly position: number;
  readonly enabled: 0 | 1;
  readonly content: Buffer;
}

type ArtifactNames = Pick<Artifact, "kind" | "id" | "artifact_id" | "slug">;

/** Further fields are kept and handed back. */
export type NewArtifact = Omit<ArtifactFields, "artifact_id"> & {
  readonly artifact_id?: string | undefined;
  readonly source?: string;
  /** Of the text that the marketplace installed. */
  readonly installed_digest?: string;
};

export function createArtifacts({ db, now, use }: ServiceContext) {
  // The content is encrypted: a policy's phrases are often the very secrets that it guards.
  const [encryption, mapInTurns] = [use(createEncryption), use(createInTurns)];
  migrate(db, "artifacts", STEPS);
  const select = <Params extends unknown[]>(clauses: string) =>
    db.prepare<Params, Row>(
      `SELECT id, account_id, position, enabled, content FROM artifacts WHERE account_id = ? ${clauses}`,
    );
  const selectOfKind = select<[string, string]>("AND kind = ? ORDER BY position");
  const selectEnabled = select<[string, string]>("AND kind = ? AND enabled ORDER BY position");
  const selectLatest = select<[string, number]>("ORDER BY updated_at DESC, key DESC LIMIT ?");
  const selectOne = select<[string, { id: string; kind: string | null }]>(
    "AND $id IN (id, artifact_id) AND kind = coalesce($kind, kind) ORDER BY id = $id DESC",
  );
  const selectBySlug = select<[string, string, string]>("AND kind = ? AND slug = ? ORDER BY position");
  const selectNeighbour = {
    up: select<[string, string, number]>("AND kind = ? AND position < ? ORDER BY position DESC"),
    down: select<[string, string, number]>("AND kind = ? AND position > ? ORDER BY position"),
  };
  const selectIds = db
    .prepare<[string, string], string>("SELECT artifact_id FROM artifacts WHERE account_id = ? AND kind = ?")
    .pluck();
  const selectNames = db.prepare<[string], ArtifactNames>(
    "SELECT kind, id, artifact_id, slug FROM artifacts WHERE account_id = ?",
  );
  const count = db.prepare<[string], number>("SELECT count(*) FROM artifacts WHERE account_id = ?").pluck();
  const upsert = db.prepare<Record<string, unknown>, Row>(
    `INSERT INTO artifacts (id, account_id, kind, artifact_id, slug, position, enabled, updated_at, content)
     VALUES ($id, $accountId, $kind, $artifactId, $slug,
       (SELECT coalesce(min(position), 0) - 1 FROM artifacts WHERE account_id = $accountId AND kind = $kind), 1, $now, $content)
     ON CONFLICT (account_id, kind, artifact_id)
       DO UPDATE SET slug = excluded.slug, updated_at = excluded.updated_at, content = excluded.content
     RETURNING id, account_id, position, enabled, content`,
  );
  const limits = { table: "artifacts", content: "content", which: "account_id = ? AND kind = ?" };
  // Each question reads all of them. A document stands there twice, as it was written and as it was read, so this is a megabyte
  // of rules: a hundred times what anybody has.
  const requireRoom = createListLimit<[string, string]>(db, { ...limits, megabytes: 2 });
  // Nothing applies these, so no question reads them.
  const requireRoomForText = createListLimit<[string, string]>(db, { ...limits, megabytes: 64 });
  const updateEnabled = db.prepare("UPDATE artifacts SET enabled = ? WHERE id = ?");
  const updatePosition = db.prepare("UPDATE artifacts SET position = ? WHERE id = ?");
  const remove = db.prepare("DELETE FROM artifacts WHERE id = ?");
  // The encrypted content begins with a nonce, which is new at each save.
  const selectStamps = db
    .prepare<[string], string>(
      "SELECT enabled || hex(substr(content, 1, 32)) FROM artifacts WHERE account_id = ? ORDER BY key",
    )
    .pluck();
  const insertRevocation = db.prepare("INSERT OR IGNORE INTO artifact_revocations VALUES (?, ?, ?, ?, ?)");
  const selectRevocation = db.prepare(
    "SELECT 1 FROM artifact_revocations WHERE account_id = ? AND kind = ? AND artifact_id = ? AND version = ?",
  );
  const selectRevocations = db.prepare(
    "SELECT kind, artifact_id, version, revoked_at FROM artifact_revocations WHERE account_id = ?",
  );

  const fromRow = ({ id, account_id, enabled, content }: Row): Artifact => ({
    ...encryption.decryptJson<ArtifactFields & { source: string }>(account_id, content),
    id,
    enabled: enabled === 1,
    builtin: false,
    locked: false,
  });

  /** By the record's id or the document's own. Built-in ones are not found here; see `find`. */
  function findOwn(accountId: string, id: string, kind?: string): Artifact | undefined {
    const row = selectOne.get(accountId, { id, kind: kind ?? null });
    return row && fromRow(row);
  }

  function findBySlug(accountId: string, kind: string, slug: string): Artifact | undefined {
    const row = selectBySlug.get(accountId, kind, slug);
    return row && fromRow(row);
  }

  const find = (accountId: string, id: string, kind?: string): Artifact | undefined =>
    findOwn(accountId, id, kind) ??
    BUILT_IN_ARTIFACTS.find(
      (builtIn) => [builtIn.id, builtIn.slug].includes(id) && builtIn.kind === (kind ?? builtIn.kind),
    );

  /** Checks the right: what is not there gives 404, a change of a built-in one 403. */
  function admit(accountId: string, id: string, kind: string | undefined, right: "read" | "write"): Artifact {
    const artifact = find(accountId, id, kind);
    if (!artifact) throw notFound();
    if (right === "write" && artifact.builtin)
      throw forbidden("A built-in artifact cannot be changed. Copy it instead.");
    return artifact;
  }

  /** What a save of these fields would replace. */
  const findReplaced = (accountId: string, { kind, artifact_id, slug }: NewArtifact): Artifact | undefined =>
    artifact_id === undefined
      ? (findBySlug(accountId, kind, slug) ?? findOwn(accountId, slug, kind))
      : findOwn(accountId, artifact_id, kind);

  /**
   * Replaces the artifact of that kind and `artifact_id` (without one, of that slug), which keeps its id, place and
   * switch. A new one stands first and is on. Documents that the service applies go through `importYaml`.
   */
  function save(accountId: string, fields: NewArtifact): Artifact {
    const { kind, slug, version } = fields;
    const artifactId = fields.artifact_id ?? findBySlug(accountId, kind, slug)?.artifact_id ?? slug;
    if (selectRevocation.get(accountId, kind, artifactId, version))
      throw refuse(
        409,
        "version_revoked",
        `${slug}@${version} was revoked and cannot come back. Choose another version.`,
      );
    if ((count.get(accountId) ?? 0) >= MAX_PER_ACCOUNT && !findOwn(accountId, artifactId, kind))
      throw refuse(409, "library_full", `A library holds ${MAX_PER_ACCOUNT} artifacts. Delete one first.`);
    const content = encryption.encryptJson(accountId, { source: "user", ...fields, artifact_id: artifactId });
    const replaced = findOwn(accountId, artifactId, kind)?.id ?? "";
    (kind === TEXT_KIND ? requireRoomForText : requireRoom)(replaced, content.length, accountId, kind);
    return fromRow(
      upsert.get({ id: randomUUID(), accountId, kind, artifactId, slug, now: now(), content }) as Row,
    );
  }

  /** One by one: together they can be a hundred megabytes. */
  function* exportOf(accountId: string): Generator<Artifact> {
    for (const { id, kind } of selectNames.all(accountId)) {
      const artifact = findOwn(accountId, id, kind);
      if (artifact) yield artifact;
    }
  }
  use(createAccountExport).add((accountId) => ({
    artifacts: exportOf(accountId),
    artifact_revocations: selectRevocations.all(accountId),
  }));

  return {
    find,
    findOwn,
    findBySlug,
    admit,
    findReplaced,
    save,
    /** Changes with every save, switch and removal, and costs no decryption. */
    readRevision: (accountId: string): string =>
      createHash("sha256")
        .update(BUILT_IN_DIGEST)
        .update(selectStamps.all(accountId).join())
        .digest("base64url"),
    list: (accountId: string, kind: string): Artifact[] => selectOfKind.all(accountId, kind).map(fromRow),
    /** `list` for a page, which anybody can ask for in a loop. */
    readAll: (accountId: string, kind: string): Promise<Artifact[]> =>
      mapInTurns(accountId, selectOfKind.all(accountId, kind), fromRow),
    /** The account's own of all kinds, the last changed first. */
    readLatest: (accountId: string, limit: number): Promise<Artifact[]> =>
      mapInTurns(accountId, selectLatest.all(accountId, limit), fromRow),
    /** By what others refer to the account's own and the built-in ones. Costs no decryption. */
    listNames: (accountId: string): ArtifactNames[] => [...selectNames.all(accountId), ...BUILT_IN_ARTIFACTS],
    listIds: (accountId: string, kind: string): string[] => selectIds.all(accountId, kind),
    listEnabled: (accountId: string, kind: string): Artifact[] =>
      selectEnabled.all(accountId, kind).map(fromRow),

    /** Validates and saves a policy, guideline, playbook or strategy. A wrong document is refused with 400. */
    importYaml: (accountId: string, yaml: string, source = "user"): Artifact =>
      save(accountId, { ...requireValidDocument(yaml), source }),

    setEnabled: ({ id }: Artifact, enabled: boolean): void => void updateEnabled.run(Number(enabled), id),
    remove: ({ id }: Artifact): void => void remove.run(id),
    /** No other content can be saved under this id and version afterwards. */
    recordRevocation: (accountId: string, { kind, artifact_id, version }: Artifact): void =>
      void insertRevocation.run(accountId, kind, artifact_id, version, now()),

    /** Swaps places with the neighbour of the same kind. False when there is none. */
    move(accountId: string, { id, kind }: Artifact, direction: "up" | "down"): boolean {
      const row = selectOne.get(accountId, { id, kind });
      const neighbour = row && selectNeighbour[direction].get(accountId, kind, row.position);
      if (!row || !neighbour) return false;
      db.transaction(() => {
        updatePosition.run(neighbour.position, row.id);
        updatePosition.run(row.position, neighbour.id);
      })();
      return true;
    },
  };
}
