/** The latest failures of this page, kept in memory for a bug report that the user may send. */

const KEPT_ERRORS = 10;
const LONGEST_TEXT = 500;

interface ClientErrorEntry {
  message: string;
  source: string;
  at: string;
}

interface FailedCall {
  method: string;
  path: string;
  /**
   * Null when the caller gave no finite number.
   */
  status: number | null;
  request_id: string | null;
  at: string;
}

export interface DiagnosticsSnapshot {
  client_errors: ClientErrorEntry[];
  last_failed_api_call: FailedCall | null;
}

/**
 * Null and undefined become an empty text, which callers drop or replace with a default.
 */
const clean = (value: unknown) =>
  String(value ?? "")
    .trim()
    .slice(0, LONGEST_TEXT);

/** A report may travel; the one-time tokens and the search words that some paths carry must not travel with it. */
const withoutSecrets = (path: string) =>
  path.replace(/([?&](?:token|q|text)=)[^&]*/g, "$1…").replace(/(\/invites\/)[^/?]+/, "$1…");

function createDiagnostics() {
  let errors: ClientErrorEntry[] = [];
  let lastFailedCall: FailedCall | null = null;
  return {
    recordClientError(error: unknown, source = "client"): void {
      // An empty message falls back to the value itself: `new Error("")` is kept as "Error", while
      // a rejection without a reason leaves an empty text and is not recorded.
      const message = clean((error as { message?: unknown } | null)?.message || error);
      if (!message) return;
      const entry = { message, source: clean(source) || "client", at: new Date().toISOString() };
      // An eleventh entry pushes out the oldest.
      errors = [...errors, entry].slice(-KEPT_ERRORS);
    },
    recordFailedApiCall(call: { method: string; path: string; status?: number; requestId?: string | null }) {
      if (!call.method || !call.path) return;
      // A later failure replaces this one. The path `/invites/abc?token=xyz&page=2` is kept as
      // `/invites/…?token=…&page=2`.
      lastFailedCall = {
        method: clean(call.method).toUpperCase(),
        path: clean(withoutSecrets(call.path)),
        status: Number.isFinite(call.status) ? (call.status as number) : null,
        request_id: clean(call.requestId) || null,
        at: new Date().toISOString(),
      };
    },
    // Entries hold only plain values, so shallow copies are enough to keep a caller from changing
    // what is stored.
    snapshot: (): DiagnosticsSnapshot => ({
      client_errors: errors.map((entry) => ({ ...entry })),
      last_failed_api_call: lastFailedCall && { ...lastFailedCall },
    }),
  };
}

export const clientDiagnostics = createDiagnostics();

/** Records what nobody caught, until the returned function is called. */
export function installErrorCapture(): () => void {
  if (typeof window === "undefined") return () => {};
  // Some error events carry no error object, only a message.
  const onError = (event: ErrorEvent) =>
    clientDiagnostics.recordClientError(event.error ?? event.message, "window.error");
  const onRejection = (event: PromiseRejectionEvent) =>
    clientDiagnostics.recordClientError(event.reason, "unhandledrejection");
  window.addEventListener("error", onError);
  window.addEventListener("unhandledrejection", onRejection);
  // Removal needs the same function objects that were added, hence the constants. A second install
  // before this is called would record each error twice.
  return () => {
    window.removeEventListener("error", onError);
    window.removeEventListener("unhandledrejection", onRejection);
  };
}
