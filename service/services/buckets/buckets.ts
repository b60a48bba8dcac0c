/** The buckets that get copies of conversations: an account's own, and the administrator's for all without one. */
import { migrate } from "#node/database.ts";
import { fetchPublic, isInnerHost } from "#node/wayOut.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { createEncryption } from "../encryption.ts";
import { createWayOut } from "../wayOut.ts";
import type { BucketAccess } from "./s3.ts";

/** An account's id, or null for the administrator's bucket. */
export type BucketOwner = string | null;

export type BucketFields = Omit<BucketAccess, "fetch"> & { readonly provider: string };

export interface Bucket extends Omit<BucketFields, "secretAccessKey"> {
  readonly id: number;
  readonly owner: BucketOwner;
  readonly secret: Buffer;
  /** Why the last copy did not arrive; null once one has. */
  readonly error: string | null;
}

const COLUMNS =
  "id, account_id AS owner, provider, endpoint, bucket, region, access_key_id AS accessKeyId, secret, error";

export function createBuckets({ db, use }: ServiceContext) {
  const [accounts, encryption, wayOut] = [use(createAccounts), use(createEncryption), use(createWayOut)];
  migrate(db, "buckets", [
    `CREATE TABLE buckets (
      id INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT UNIQUE REFERENCES accounts ON DELETE CASCADE,
      provider TEXT NOT NULL, endpoint TEXT NOT NULL, bucket TEXT NOT NULL, region TEXT NOT NULL,
      access_key_id TEXT NOT NULL, secret BLOB NOT NULL
    ) STRICT`,
    "ALTER TABLE buckets ADD COLUMN error TEXT",
  ]);
  const selectByOwner = db.prepare<[BucketOwner], Bucket>(
    `SELECT ${COLUMNS} FROM buckets WHERE account_id IS ?`,
  );
  const selectById = db.prepare<[number], Bucket>(`SELECT ${COLUMNS} FROM buckets WHERE id = ?`);
  const upsert = db.prepare(
    `INSERT INTO buckets (id, account_id, provider, endpoint, bucket, region, access_key_id, secret) VALUES ($id, $owner, $provider, $endpoint, $bucket, $region, $accessKeyId, $secret)
     ON CONFLICT (id) DO UPDATE SET provider = $provider, region = $region, access_key_id = $accessKeyId, secret = $secret, error = NULL`,
  );
  const updateError = db.prepare("UPDATE buckets SET error = ? WHERE id = ?");
  const remove = db.prepare("DELETE FROM buckets WHERE account_id IS ?");

  /** Only an administrator may lead the service into its own network. */
  const fetchFor = (owner: BucketOwner) =>
    owner === null || accounts.isAdmin(accounts.get(owner)) ? wayOut.fetchNamed : fetchPublic;

  /** What `save` would store, to try it first. */
  function resolve(owner: BucketOwner, fields: BucketFields): BucketAccess {
    if (isInnerHost(new URL(fields.endpoint)) && fetchFor(owner) === fetchPublic)
      throw badRequest("The endpoint must be a public address. Only an administrator may use a private one.");
    const stored = selectByOwner.get(owner);
    const secretAccessKey = fields.secretAccessKey || (stored && encryption.decryptShared(stored.secret));
    if (!secretAccessKey) throw badRequest("Enter the secret access key.");
    return { ...fields, secretAccessKey, fetch: fetchFor(owner) };
  }

  /** Another endpoint or bucket is a new one, which holds no copies yet. */
  const save = db.transaction((owner: BucketOwner, { secretAccessKey, ...fields }: BucketFields) => {
    const access = resolve(owner, { secretAccessKey, ...fields });
    const stored = selectByOwner.get(owner);
    const secret = encryption.encryptShared(access.secretAccessKey);
    const isSame = stored?.endpoint === fields.endpoint && stored.bucket === fields.bucket;
    if (!isSame) remove.run(owner);
    upsert.run({ ...fields, id: isSame ? stored.id : null, owner, secret });
  });

  /** A bucket as its owner may see it: never the secret. */
  function describe(owner: BucketOwner) {
    const stored = selectByOwner.get(owner);
    if (!stored) return null;
    const { provider, endpoint, bucket, accessKeyId, region } = stored;
    return { provider, endpoint, bucket, accessKeyId, region };
  }
  use(createAccountExport).add((accountId) => ({ custom_storage: describe(accountId) }));

  return {
    describe,
    find: (owner: BucketOwner): Bucket | undefined => selectByOwner.get(owner),
    findById: (id: number): Bucket | undefined => selectById.get(id),
    resolve,
    setError: (id: number, error: string | null) => void updateError.run(error, id),
    /** An empty secret keeps the stored one. */
    save: (owner: BucketOwner, fields: BucketFields): void => save(owner, fields),
    /** The objects stay where they are. */
    remove: (owner: BucketOwner): void => void remove.run(owner),

    unlock: (bucket: Bucket): BucketAccess => ({
      ...bucket,
      secretAccessKey: encryption.decryptShared(bucket.secret),
      fetch: fetchFor(bucket.owner),
    }),
  };
}
