/** The S3-compatible providers that the administrator's page knows. */

export const STORAGE_PROVIDERS = [
  {
    id: "r2",
    name: "Cloudflare R2",
    description: "Zero egress fees, S3-compatible. Best for most users.",
    summary: "Zero egress fees. Globally distributed. Best choice for most users.",
    endpointHint: "https://<account_id>.r2.cloudflarestorage.com",
    showRegion: false,
  },
  {
    id: "s3",
    name: "Amazon S3",
    description: "Reliable, widely supported. Set endpoint per region.",
    summary: "Industry standard. Highly reliable with global availability.",
    endpointHint: "https://s3.<region>.amazonaws.com",
    showRegion: true,
  },
  {
    id: "b2",
    name: "Backblaze B2",
    description: "Low cost, S3-compatible. Good alternative to R2.",
    summary: "Low cost S3-compatible storage. Great value for large data volumes.",
    endpointHint: "https://s3.<region>.backblazeb2.com",
    showRegion: true,
  },
  {
    id: "oci",
    name: "Oracle Object Storage",
    description: "Oracle Cloud Infrastructure S3-compatible storage.",
    summary: "Oracle Cloud Infrastructure. Good fit for OCI-native workloads.",
    endpointHint: "https://<namespace>.compat.objectstorage.<region>.oraclecloud.com",
    showRegion: true,
  },
  {
    id: "minio",
    name: "MinIO",
    description: "Self-hosted, open-source S3-compatible storage.",
    summary: "Self-hosted open-source storage. Full control over your data.",
    endpointHint: "https://<your-minio-host>:9000",
    showRegion: false,
  },
] as const;

/**
 * One of the literal entries above, taken from the list itself, so a new provider needs no second
 * declaration. The wizard's toBucket passes the id on as the provider of a SharedBucketInput, so a
 * new id has to be allowed there as well.
 */
export type StorageProvider = (typeof STORAGE_PROVIDERS)[number];

/**
 * Has to equal the id of an entry in the list. It is a plain string that the compiler doesn't
 * compare with the list, so an id that is renamed has to be changed here too.
 */
export const RECOMMENDED_PROVIDER = "r2";
/**
 * Always eight dots, whatever the secret is, so that not even its length can be read from the
 * screen.
 */
export const HIDDEN_SECRET = "••••••••";
