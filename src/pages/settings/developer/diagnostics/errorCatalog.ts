/** The structured error codes, with what a person can do about each. */

export interface ErrorCatalogEntry {
  /**
   * The key in `WEB_ERROR_CATALOG`, so it must be unique: of two entries with the same code the
   * later one would replace the earlier, and the catalogue would count one less.
   */
  readonly code: string;
  /**
   * A second identifier for the same error. The catalogue is not keyed by it, so finding an entry
   * this way takes a search through the values.
   */
  readonly catalogCode: string;
  /**
   * Says nothing about retrying: the budget cap and the rate limit are both `warn`, but of the two
   * just the rate limit is retryable.
   */
  readonly level: "error" | "warn";
  readonly category: string;
  readonly retryable: boolean;
  readonly title: string;
  readonly message: string;
  readonly hint: string;
}

/**
 * The self-test turns unhealthy with fewer than six entries, and its test expects exactly six, so
 * adding or removing one touches both places.
 */
const ENTRIES: readonly ErrorCatalogEntry[] = [
  {
    code: "E_CRV_AUTH_REQUIRED",
    catalogCode: "DW-AUTH-2001",
    level: "error",
    category: "auth",
    retryable: false,
    title: "Authentication required",
    message: "Session expired or missing API credentials.",
    hint: "Sign in again or pass a valid dw_ API key.",
  },
  {
    code: "E_CRV_PRIVACY_FLOOR_VIOLATION",
    catalogCode: "DW-POL-5002",
    level: "error",
    category: "policy",
    retryable: false,
    title: "Privacy floor violation",
    message: "Selected AI vendor does not satisfy the configured EU/zero-retention privacy floor.",
    hint: "Switch to an EU-resident or zero-retention vendor in Settings > Privacy.",
  },
  {
    code: "E_CRV_BUDGET_CAP_EXCEEDED",
    catalogCode: "DW-BIL-4003",
    level: "warn",
    category: "finops",
    retryable: false,
    title: "FinOps budget circuit-breaker tripped",
    message: "Estimated token cost exceeds your configured project or team FinOps budget cap.",
    hint: "Downgrade to a more efficient model or raise the FinOps budget cap.",
  },
  {
    code: "E_CRV_TESK_ENVELOPE_INVALID",
    catalogCode: "DW-TESK-1001",
    level: "error",
    category: "protocol",
    retryable: false,
    title: "Invalid Tesk envelope",
    message: "Tesk conversation or memory envelope failed schema validation.",
    hint: "Inspect the envelope in the Protocol Inspector or run `dw validate <file>`.",
  },
  {
    code: "E_CRV_DWP_SIGNATURE_INVALID",
    catalogCode: "DW-DWP-2004",
    level: "error",
    category: "security",
    retryable: false,
    title: "DWP-SIG-V2 signature verification failed",
    message: "Signed extension or primitive bundle failed Ed25519 verification.",
    hint: "Re-verify publisher certificate chain before loading the extension.",
  },
  {
    code: "E_CRV_ADAPTER_RATE_LIMITED",
    catalogCode: "DW-ADP-6001",
    level: "warn",
    category: "adapter",
    retryable: true,
    title: "Upstream AI vendor rate-limited (HTTP 429)",
    message: "Vendor adapter encountered HTTP 429 rate limiting.",
    hint: "Automatic backoff or multi-vendor failover will retry the request.",
  },
];

/**
 * `Object.freeze` reaches one level deep, hence the second call for the entries. As their fields
 * are plain strings and booleans, two levels cover everything. It freezes the objects in place, so
 * the ones listed in `ENTRIES` are locked as well, and a write to a shared entry throws in module
 * code instead of changing it for other readers.
 */
export const WEB_ERROR_CATALOG: Readonly<Record<string, ErrorCatalogEntry>> = Object.freeze(
  Object.fromEntries(ENTRIES.map((entry) => [entry.code, Object.freeze(entry)])),
);
