/** Buckets that hold copies of conversations: an account's own, and the administrator's for everybody else. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { requiredText } from "../schemas.ts";

export interface CustomStorageConfig {
  provider: string;
  endpoint: string;
  bucket: string;
  accessKeyId: string;
  region: string;
}

export interface BucketCopies {
  /** Conversations whose latest state is not in the bucket yet. */
  waiting: number;
  /** Why the last one did not arrive. */
  error: string | null;
}

export interface StorageConfig {
  provider: string;
  endpoint: string;
  bucket: string;
  region?: string;
}

export interface ByokMigration {
  status: "pending" | "running" | "done" | "error";
  total_count: number;
  migrated_count: number;
  error_message?: string;
}

export type StorageTestResult = { ok: true; latency_ms: number } | { ok: false; error: string };

const BAD_ENDPOINT = "Enter the endpoint as a web address, such as https://s3.example.com.";
const endpoint = z
  .string()
  .trim()
  .max(2_048)
  .pipe(z.url({ protocol: /^https?$/, error: BAD_ENDPOINT }))
  .refine((url) => !/[@?#]/.test(url), BAD_ENDPOINT);
const bucket = z
  .string()
  .trim()
  .regex(
    /^[A-Za-z0-9][\w.-]{0,254}$/,
    "Enter the bucket's name: letters, digits, dots, hyphens and underscores.",
  );
const accessKey = z
  .string()
  .trim()
  .regex(/^[!-~]{1,256}$/, "Enter the access key ID.");
const region = z
  .string()
  .trim()
  .regex(/^[\w-]{0,64}$/, "Enter the region as a short name, such as us-east-1.");

const ownBucket = z.object({
  provider: requiredText(64),
  endpoint,
  bucket,
  accessKeyId: accessKey,
  /** Empty keeps the stored one. */
  secretAccessKey: z.string().trim().max(1_024).default(""),
  region: region.default(""),
});

const sharedBucket = z.object({
  provider: z.enum(["r2", "s3", "b2", "oci", "minio"]),
  endpoint,
  bucket,
  access_key_id: accessKey,
  secret_key: requiredText(1_024),
  region: region.optional(),
});
export type SharedBucketInput = z.input<typeof sharedBucket>;

/** Either all of a bucket's fields or none. A plain union would hide which field is wrong. */
const orNothing = <Schema extends z.ZodObject>(schema: Schema) =>
  z
    .looseObject({})
    .transform((body) => (Object.keys(body).length > 0 ? body : undefined))
    .pipe(schema.optional() as z.ZodType<z.output<Schema> | undefined, Record<string, unknown> | undefined>);

export const storageApi = {
  "GET /v1/auth/storage-config": {
    access: "account",
    reply: reply<{ storageConfig: CustomStorageConfig | null; copies: BucketCopies | null }>(),
  },
  /** Tries the bucket before it is stored. Without a body it removes the bucket. */
  "PUT /v1/auth/storage-config": {
    access: "account",
    body: orNothing(ownBucket),
    reply: emptyReply,
  },
  "GET /v1/byok/migrate": { access: "account", reply: reply<{ migration: ByokMigration | null }>() },
  "POST /v1/byok/migrate": { access: "account", body: z.object({}), reply: reply<{ total_count: number }>() },

  "GET /v1/storage/": {
    access: "admin",
    audit: false,
    reply: reply<{ config: StorageConfig | null; copies: BucketCopies | null }>(),
  },
  "PUT /v1/storage/": { access: "admin", audit: "storage.connect", body: sharedBucket, reply: emptyReply },
  /** Without fields it tests the stored bucket. */
  "POST /v1/storage/test": {
    access: "admin",
    audit: false,
    body: orNothing(sharedBucket),
    reply: reply<StorageTestResult>(),
  },
  "DELETE /v1/storage/": { access: "admin", audit: "storage.disconnect", reply: emptyReply },
} satisfies Contract;
