/** The requests of the administrators' and operators' pages. */

import type { accessApi } from "#common/api/admin/access.ts";
import type {
  AuditChainReport,
  AuditEvent,
  AuditFilters,
  AuditPage,
  auditApi,
} from "#common/api/admin/audit.ts";
import type { bugReportsApi } from "#common/api/admin/bugReports.ts";
import type { ComplianceExportChoice, complianceApi } from "#common/api/admin/compliance.ts";
import type { dlpApi } from "#common/api/admin/dlp.ts";
import type { metricsApi } from "#common/api/admin/metrics.ts";
import type { moderationApi } from "#common/api/admin/moderation.ts";
import type { OperatorReports, operatorApi } from "#common/api/admin/operator.ts";
import type { BudgetEnvelope, EnvelopeFields, envelopesApi } from "#common/api/budgets.ts";
import type { InputOf } from "#common/api/contract.ts";
import { AUDIT_EXPORT_LIMIT } from "#common/usage.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { directJson, directRequest } from "../../lib/api/directRequest.ts";
import { sha256 } from "../../lib/crypto/recovery.ts";

/**
 * Each request here goes out in one of two ways. Most go through `call`, which takes the route and
 * its typed input; the others build only the address with `call.path` and pass it to `directJson`
 * or `directRequest`, for replies read as raw text, headers or a blob, or for failures worded
 * here. The audit log is read in two forms: pages by offset for the table, and an export fetched
 * backwards by entry id and joined into one text. No state is kept between calls, so callers hold
 * the offsets and results.
 */
const call = clientFor<
  typeof accessApi &
    typeof bugReportsApi &
    typeof auditApi &
    typeof complianceApi &
    typeof dlpApi &
    typeof metricsApi &
    typeof moderationApi &
    typeof operatorApi &
    typeof envelopesApi
>();

// The audit log

export const AUDIT_PAGE_SIZE = 50;
export type AuditListFilters = AuditFilters & { call_type?: string | undefined; status?: string | undefined };

/**
 * Builds the option that words a failed reply: with "Export failed" and status 503, the message is
 * "Export failed: 503".
 */
const failsAs = (text: string) => ({ describeFailure: ({ status }: Response) => `${text}: ${status}` });

export async function loadAuditPage(filters: AuditListFilters, offset: number) {
  // One row more than a page is requested, which tells whether another page follows without a
  // second request. With 51 rows back, 50 are kept, `hasMore` is true and the next offset is 50
  // higher; with 50 or fewer, this is the last page. An offset of 0 is left undefined.
  const query = { ...filters, limit: AUDIT_PAGE_SIZE + 1, offset: offset || undefined };
  const { events, ...counts } = await directJson<AuditPage>(
    call.path("GET /audit/events", { query }),
    failsAs("Request failed"),
  );
  const kept = events.slice(0, AUDIT_PAGE_SIZE);
  return {
    ...counts,
    events: kept,
    hasMore: events.length > kept.length,
    nextOffset: offset + kept.length,
  };
}

/**
 * Without `before_id` this asks for the newest part; with it, for the entries before that one.
 * `fetchAuditExport` passes the `firstId` of one part to get the next older part.
 */
async function fetchExportPart(filters: AuditFilters, before_id?: number) {
  const response = await directRequest(
    call.path("GET /audit/export", { query: { ...filters, limit: AUDIT_EXPORT_LIMIT, before_id } }),
    failsAs("Export failed"),
  );
  const text = await response.text();
  // The text is read as one JSON entry per line, each ended by a line break, with the part's
  // oldest entry first. An empty part gives an empty first line, which is not parsed and leaves
  // `firstId` falsy.
  const firstLine = text.slice(0, text.indexOf("\n"));
  return {
    text,
    hash: response.headers.get("x-audit-hash") ?? "",
    /** This part's entries and all older ones. */
    total: Number(response.headers.get("x-audit-total")),
    firstId: firstLine && (JSON.parse(firstLine) as AuditEvent).id,
  };
}

export interface AuditExport {
  text: string;
  hash: string;
  count: number;
}

/** The whole export, which the service sends in parts, the newest first. */
export async function fetchAuditExport(
  filters: AuditFilters,
  onProgress: (done: number, total: number) => void,
): Promise<AuditExport> {
  let part = await fetchExportPart(filters);
  // The first reply's total covers the whole export, so it is kept as the count. `part` is
  // replaced in the loop, and its total shrinks.
  const [{ hash, total: count }, texts] = [part, [part.text]];
  // A total above the limit means that older entries remain. An empty part has no `firstId` to go
  // on from, so it ends the loop too.
  while (part.total > AUDIT_EXPORT_LIMIT && part.firstId) {
    // If the limit were 100 and the export had 250 entries, the totals would be 250, 150 and 50,
    // and the progress 100 and then 200 of 250. The last part is not reported, nor is an export
    // that fits in one.
    onProgress(count - part.total + AUDIT_EXPORT_LIMIT, count);
    part = await fetchExportPart(filters, part.firstId);
    // Each later part is older, so it goes in front to keep the joined text in order.
    texts.unshift(part.text);
  }
  const text = texts.join("");
  // The service's hash covers one part only. Once parts are joined, the hash has to be computed
  // over the whole text, or it would not match what the caller receives.
  return { text, count, hash: texts.length > 1 ? await sha256(text) : hash };
}

export interface ChainResult {
  valid: boolean;
  checked: number | undefined;
  chainRoot: string | undefined;
}

/**
 * The result is put together from the reply's headers and its body, and either may lack the
 * chain's root. The body is typed as partial, hence the optional steps below.
 */
export async function verifyAuditChain(query: AuditFilters): Promise<ChainResult> {
  const response = await directRequest(
    call.path("GET /audit/eu-compliance-report", { query }),
    failsAs("Chain verification failed"),
  );
  const { manifest, summary }: Partial<AuditChainReport> = await response.json();
  // The header comes first, then the two manifest fields. `||` also passes over an empty string.
  const chainRoot =
    response.headers.get("x-audit-chain-root") || manifest?.chain_root_sha256 || manifest?.sha256;
  // A reply that says nothing about the chain proves nothing.
  if (!chainRoot && summary?.total_events === undefined) throw new Error("Chain verification failed");
  // Only an explicit false makes the chain invalid. `checked` stays undefined when the report has
  // no summary, which differs from a count of 0.
  return {
    valid: summary?.nis2_dora_resilience?.chain_integrity_verified !== false,
    checked: summary?.total_events,
    chainRoot,
  };
}

// Compliance

export const fetchComplianceExport = async (query: ComplianceExportChoice) =>
  (await directRequest(call.path("GET /admin/analytics/compliance-export", { query }))).blob();
export const loadPolicyCompliance = () => call("GET /v1/admin/analytics/policy-compliance");

export const loadDlpProfile = () => call("GET /v1/dlp");
export const saveDlpProfile = (body: InputOf<(typeof dlpApi)["PUT /v1/dlp"], "body">) =>
  call("PUT /v1/dlp", { body });
export const previewRedaction = (text: string) => call("POST /v1/dlp/preview", { body: { text } });

// Budget envelopes

export const loadEnvelopes = () => directJson<BudgetEnvelope[]>(call.path("GET /v1/budget"));
export const loadUsualBudget = () => call("GET /v1/budget/usual", {});
/**
 * `call.path` gives only the address, so the method has to be named again in the options, and the
 * body is turned into JSON here.
 */
export const saveEnvelope = (fields: EnvelopeFields) =>
  directRequest(call.path("PUT /v1/budget"), {
    method: "PUT",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(fields),
  });
export const deleteEnvelope = (id: string) =>
  directRequest(call.path("DELETE /v1/budget/:id", { params: { id } }), { method: "DELETE" });

// Access

export const loadAccessRequests = async () => (await call("GET /v1/admin/access-requests")).requests;
export const approveAccess = (email: string) =>
  call("POST /v1/admin/access-requests/:email/approve", { params: { email } });
export const declineAccess = (email: string) =>
  call("DELETE /v1/admin/access-requests/:email", { params: { email } });
export const declineAccessUntil = (until: string) =>
  call("DELETE /v1/admin/access-requests", { query: { until } });

export const acceptConsent = (code: string) => call("POST /v1/admin/parental-consents", { body: { code } });

export const loadBugReports = async () => (await call("GET /v1/admin/bug-reports")).reports;

// Moderation and metrics

export const loadModerationQueue = () => call("GET /v1/templates/admin/queue");
export const approveTemplate = (slug: string, content_hash: string) =>
  call("POST /v1/templates/admin/:slug/approve", { params: { slug }, body: { content_hash } });
/**
 * An empty reason is left out of the body instead of being sent as an empty string.
 */
export const rejectTemplate = (slug: string, reason: string) =>
  call("POST /v1/templates/admin/:slug/reject", { params: { slug }, body: reason ? { reason } : {} });

export const loadKpis = (window: number) => call("GET /v1/admin/metrics", { query: { window } });
export const loadAlphaCohort = () => call("GET /v1/admin/metrics/alpha-metrics");

/**
 * The generic `Name` ties the result to the report asked for. `call` sees only the union of all
 * names, so the cast restores the link between the name and its type.
 */
export const loadOperatorReport = <Name extends keyof OperatorReports>(name: Name) =>
  call(`GET /v1/admin/reports/${name as keyof OperatorReports}`) as Promise<OperatorReports[Name]>;
