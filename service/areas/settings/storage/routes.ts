/** The account's own bucket with its migration, and the administrator's bucket with its test. */
import { type SharedBucketInput, type StorageTestResult, storageApi } from "#common/api/settings/storage.ts";
import { messageOf } from "#node/errors.ts";
import { badRequest } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { type Bucket, type BucketFields, createBuckets } from "../../../services/buckets/buckets.ts";
import { createBucketCopies } from "../../../services/buckets/copies.ts";
import { type BucketAccess, tryBucket } from "../../../services/buckets/s3.ts";

/**
 * Turns the names of the administrator's form into those of the bucket service. A missing region
 * becomes an empty string, which the GET below leaves out again.
 */
const toFields = ({ access_key_id, secret_key, region = "", ...place }: SharedBucketInput): BucketFields => ({
  ...place,
  region,
  accessKeyId: access_key_id,
  secretAccessKey: secret_key,
});

/**
 * Turns a rejected trial into an ordinary result, so callers check ok instead of catching. An
 * error thrown by buckets.resolve, which runs before this is called, isn't caught here and fails
 * the request itself.
 */
const testBucket = (access: BucketAccess): Promise<StorageTestResult> =>
  tryBucket(access).then(
    (latency_ms) => ({ ok: true, latency_ms }),
    (failure: unknown) => ({ ok: false, error: messageOf(failure) }),
  );

export default defineRoutes(storageApi, ({ use }) => {
  const [buckets, copies] = [use(createBuckets), use(createBucketCopies)];
  return {
    "GET /v1/auth/storage-config": ({ account }) => ({
      storageConfig: buckets.describe(account.id),
      copies: copies.describe(account.id),
    }),
    "PUT /v1/auth/storage-config": async ({ account, body }) => {
      // The trial comes before the save, so a bucket that fails leaves the stored one as it was. A
      // request without a body removes the bucket.
      if (body) {
        const result = await testBucket(buckets.resolve(account.id, body));
        if (!result.ok) throw badRequest(`Nothing was saved. ${result.error}`);
        buckets.save(account.id, body);
        // Comes after the save, so that waiting copies are tried with the new fields.
        copies.retry(account.id);
      } else buckets.remove(account.id);
      return {};
    },
    "GET /v1/byok/migrate": ({ account }) => ({ migration: copies.findMigration(account.id) }),
    "POST /v1/byok/migrate": ({ account }) => ({ total_count: copies.startMigration(account.id) }),

    "GET /v1/storage/": () => {
      // Throughout these routes, null in place of an account's id means the administrator's
      // bucket.
      const stored = buckets.describe(null);
      if (!stored) return { config: null, copies: null };
      const { provider, endpoint, bucket, region } = stored;
      const config = { provider, endpoint, bucket, ...(region && { region }) };
      return { config, copies: copies.describe(null) };
    },
    "PUT /v1/storage/": async ({ body }) => {
      const fields = toFields(body);
      const result = await testBucket(buckets.resolve(null, fields));
      // Saved whatever the trial found, and before setError, which needs the id of the stored
      // bucket. The cast below relies on this save.
      buckets.save(null, fields);
      // An administrator may save a bucket before it works, and sees at once that it does not.
      if (!result.ok) buckets.setError((buckets.find(null) as Bucket).id, result.error);
      copies.retry(null);
      return {};
    },
    "POST /v1/storage/test": ({ body }) => {
      // Fields that were typed are tried without being saved; otherwise the stored bucket is
      // unlocked and tried.
      if (body) return testBucket(buckets.resolve(null, toFields(body)));
      const stored = buckets.find(null);
      return stored ? testBucket(buckets.unlock(stored)) : { ok: false, error: "No storage is connected." };
    },
    "DELETE /v1/storage/": () => {
      buckets.remove(null);
      return {};
    },
  };
});
